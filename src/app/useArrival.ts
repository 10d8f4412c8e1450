import { type RefObject, useEffect } from "react";

/** Whatever was pressed has gone with the page before: keys and screen readers go on at this part of the new one. */
export function useArrival(start: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    if (document.activeElement === document.body) start.current?.focus({ preventScroll: true });
  }, [start]);
}
