import { type ComponentPropsWithoutRef, useRef } from "react";
import { useArrival } from "../useArrival.ts";

/** A list, or what was opened from it, when one takes the place of the other: the keys go on in it. */
export function SuiteView(props: ComponentPropsWithoutRef<"section">) {
  const view = useRef<HTMLElement>(null);
  useArrival(view);
  return <section ref={view} tabIndex={-1} {...props} />;
}
