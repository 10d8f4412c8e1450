import { type ComponentType, lazy, Suspense } from "react";

/** A view whose code is loaded when it is first opened; what is around it stays meanwhile. */
export function whenOpened<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
): ComponentType<Props> {
  const Content = lazy(async () => ({ default: await load() }));
  return (props) => (
    <Suspense>
      <Content {...props} />
    </Suspense>
  );
}
