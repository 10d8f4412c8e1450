import { type RefObject, useEffect } from "react";
import { useLatest } from "../../../app/popup/dismiss.ts";
import { onAddToChat } from "../../../services/addToChat.ts";

/** The composers on screen; the one that was used last stands at the end. */
const composers: RefObject<HTMLTextAreaElement | null>[] = [];

function leave(field: RefObject<HTMLTextAreaElement | null>): void {
  const place = composers.indexOf(field);
  if (place >= 0) composers.splice(place, 1);
}

/** Adds a mention to the line, and a longer text below it. */
function withAddedText(before: string, added: string): string {
  const start = before.trimEnd();
  if (added.includes("\n")) return start ? `${start}\n\n${added}` : added;
  return `${start}${start && " "}${added} `;
}

/** Texts that other parts of the window offer go to one composer. */
export function useAddedText(
  field: RefObject<HTMLTextAreaElement | null>,
  currentText: () => string,
  write: (text: string) => void,
): void {
  const latest = useLatest({ currentText, write });
  useEffect(() => {
    const element = field.current;
    const enter = () => {
      leave(field);
      composers.push(field);
    };
    enter();
    element?.addEventListener("focus", enter);
    const stop = onAddToChat((added) => {
      const { currentText, write } = latest.current;
      const isShown = ({ current }: typeof field) => current?.checkVisibility?.() ?? true;
      if (composers.findLast(isShown) === field) write(withAddedText(currentText(), added));
    });
    return () => {
      leave(field);
      element?.removeEventListener("focus", enter);
      stop();
    };
  }, [field, latest]);
}
