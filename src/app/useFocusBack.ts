import { type RefObject, useEffect, useRef } from "react";
import { isFocusLost } from "./lostFocus.ts";

/** When a part of the window is hidden with the focus in it, the focus goes back to where it came from. */
export function useFocusBack(part: RefObject<HTMLElement | null>, shown: boolean): void {
  const before = useRef<HTMLElement | null>(null);
  useEffect(() => {
    const isInside = (target: EventTarget | null) =>
      target instanceof Node && (part.current?.contains(target) ?? false);
    const note = ({ target, relatedTarget }: FocusEvent) => {
      if (isInside(target) && !isInside(relatedTarget) && relatedTarget instanceof HTMLElement)
        before.current = relatedTarget;
    };
    document.addEventListener("focusin", note);
    return () => document.removeEventListener("focusin", note);
  }, [part]);
  useEffect(() => {
    if (!shown && (isFocusLost() || part.current?.contains(document.activeElement))) before.current?.focus();
  }, [part, shown]);
}
