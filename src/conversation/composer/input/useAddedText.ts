import { type RefObject, useEffect } from "react";
import { useLatest } from "../../../app/popup/dismiss.ts";
import { projectOf } from "../../../lib/agentWorktrees.ts";
import { onAddToChat } from "../../../services/addToChat.ts";
import { getWorkspaceRoot } from "../../../services/workspace/root.ts";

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

/** Texts that other parts of the window offer go to one composer. `root`: what its conversation is about. */
export function useAddedText(
  field: RefObject<HTMLTextAreaElement | null>,
  currentText: () => string,
  write: (text: string) => void,
  root?: string,
): void {
  const latest = useLatest({ currentText, write, root });
  useEffect(() => {
    const element = field.current;
    const enter = () => {
      leave(field);
      composers.push(field);
    };
    enter();
    element?.addEventListener("focus", enter);
    const stop = onAddToChat((added) => {
      const { currentText, write, root = getWorkspaceRoot() } = latest.current;
      const isShown = ({ current }: typeof field) => current?.checkVisibility?.() ?? true;
      if (composers.findLast(isShown) !== field) return false;
      if (added.root && projectOf(added.root) !== projectOf(root)) return false;
      write(withAddedText(currentText(), added.text));
      return true;
    });
    return () => {
      leave(field);
      element?.removeEventListener("focus", enter);
      stop();
    };
  }, [field, latest]);
}
