import { type RefObject, useEffect } from "react";
import { isFocusLost } from "./lostFocus.ts";

/**
 * Whatever was pressed has gone, or been hidden, with the page before: keys and screen readers go on at this
 * part of the new one. A component that stays names its page, or says whether it is shown.
 */
export function useArrival(start: RefObject<HTMLElement | null>, page: string | boolean = true): void {
  useEffect(() => {
    if (page && hasLeft()) start.current?.focus({ preventScroll: true });
  }, [start, page]);
}

/** The focus is nowhere, or still on the page before. */
export const hasLeft = (): boolean => isFocusLost() || document.activeElement?.closest("[hidden]") != null;
