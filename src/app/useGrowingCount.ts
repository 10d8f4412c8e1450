import { type RefCallback, useCallback, useState } from "react";

/**
 * How many entries of a long list to draw: more each time the list's end, marked by an element with the ref,
 * comes near the screen, or as many as `reach` is told.
 */
export function useGrowingCount(
  total: number,
  step: number,
): [number, RefCallback<Element>, reach: (count: number) => void] {
  const [count, setCount] = useState(step);
  const end = useCallback(
    (element: Element | null) => {
      if (!element) return;
      const watcher = new IntersectionObserver(
        (entries) => {
          if (entries.some(({ isIntersecting }) => isIntersecting)) setCount((shown) => shown + step);
        },
        { rootMargin: "600px" },
      );
      watcher.observe(element);
      return () => watcher.disconnect();
    },
    [step],
  );
  const reach = (wanted: number) => setCount((shown) => Math.max(shown, wanted));
  return [Math.min(count, total), end, reach];
}
