import { type RefObject, useEffect, useRef } from "react";
import { standInAt } from "../app/lostFocus.ts";
import { isCoveredByDialog, useLatest } from "../app/popup/dismiss.ts";
import { hasLeft } from "../app/useArrival.ts";

/**
 * Whoever comes back to one of the window's two faces goes on writing where they did before. On a button, such as the
 * one that leads to the other face, letters would be lost and a blank would press it. `begin` hands the keys to where they
 * begin there, and answers whether there is such a place.
 */
export function useComeBack(face: RefObject<HTMLElement | null>, shown: boolean, begin: () => boolean): void {
  const latest = useLatest(begin);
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
    if (place.current?.checkVisibility()) place.current.focus({ preventScroll: true });
    else if (!latest.current() && hasLeft()) standInAt(face.current);
  }, [shown, face, latest]);
}
