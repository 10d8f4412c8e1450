import { type RefObject, useLayoutEffect, useRef } from "react";

/** For a bar that takes the focus while it is open: gives it back to where it was, unless it has moved on. */
export function useFindFocus<T extends HTMLElement>(): RefObject<T | null> {
  const bar = useRef<T>(null);
  useLayoutEffect(() => {
    const before = document.activeElement;
    const element = bar.current;
    return () => {
      if (before instanceof HTMLElement && element?.contains(document.activeElement))
        before.focus({ preventScroll: true });
    };
  }, []);
  return bar;
}
