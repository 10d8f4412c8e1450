import { type RefObject, useEffect } from "react";

/**
 * Whatever was pressed has gone, or been hidden, with the page before: keys and screen readers go on at this
 * part of the new one.
 */
export function useArrival(start: RefObject<HTMLElement | null>, shown = true): void {
  useEffect(() => {
    if (!shown) return;
    const { activeElement, body } = document;
    if (activeElement === body || activeElement?.closest("[hidden]"))
      start.current?.focus({ preventScroll: true });
  }, [start, shown]);
}
