/** Somebody who has chosen or named a file types on at once. What comes before its text is there waits here. */
import type { editor } from "monaco-editor";
import { awaitSuccessor } from "../../app/lostFocus.ts";
import { isVimMode } from "../../services/settings/vimMode.ts";

let waiting = "";
let isMaking = false;

/** A key of the text. Others, such as arrows, have nothing yet to act on. */
export function keepEarlyKey(
  event: Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey" | "altKey" | "preventDefault">,
): void {
  const { key } = event;
  if (event.ctrlKey || event.metaKey || event.altKey || isVimMode()) return;
  if (key === "Backspace") waiting = waiting.slice(0, -1);
  else if (key === "Enter") waiting += "\n";
  else if ([...key].length === 1) waiting += key;
  else return;
  event.preventDefault();
}

/** A file that is being made or has moved has no view yet: until then the keys must meet nothing. */
export function expectText(): void {
  dropEarlyKeys();
  isMaking = true;
  awaitSuccessor();
}
globalThis.window?.addEventListener(
  "keydown",
  (event) => isMaking && event.target === document.body && keepEarlyKey(event),
  true,
);

export function dropEarlyKeys(): void {
  waiting = "";
  isMaking = false;
}

export function typeEarlyKeys(widget: editor.ICodeEditor): void {
  const keys = waiting;
  dropEarlyKeys();
  for (const text of keys) widget.trigger("keyboard", "type", { text });
}
