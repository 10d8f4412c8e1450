import { type RefObject, useEffect, useRef } from "react";
import { standInAt } from "../app/lostFocus.ts";
import { isCoveredByDialog } from "../app/popup/dismiss.ts";
import { hasLeft } from "../app/useArrival.ts";

/**
 * Whoever comes back to one of the window's two faces goes on writing where they did before, else in `field`. On a
 * button, such as the one that leads to the other face, letters would be lost and a blank would press it.
 */
export function useComeBack(face: RefObject<HTMLElement | null>, shown: boolean, field?: string): void {
  const place = useRef<HTMLElement | null>(null);
  /** What comes with the view, such as a composer, may take the keys before the user is back. */
  const isBack = useRef(false);
  useEffect(() => {
    const element = face.current;
    const note = ({ target }: FocusEvent) => {
      const isField = target instanceof HTMLElement && target !== element && !target.closest("button, a");
      if (isBack.current && isField) place.current = target;
    };
    element?.addEventListener("focusin", note);
    return () => element?.removeEventListener("focusin", note);
  }, [face]);
  useEffect(() => {
    isBack.current = shown;
    if (!shown || isCoveredByDialog()) return;
    const before = place.current?.checkVisibility() ? place.current : null;
    if (!before && !hasLeft()) return;
    const next = before ?? (field ? face.current?.querySelector<HTMLElement>(field) : null);
    if (next) next.focus({ preventScroll: true });
    else standInAt(face.current);
  }, [shown, face, field]);
}
