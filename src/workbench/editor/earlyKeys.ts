/** Somebody who has chosen or named a file types on at once. What comes before its text is there waits here. */
import type { editor } from "monaco-editor";
import { awaitSuccessor } from "../../app/lostFocus.ts";
import { isVimMode } from "../../services/settings/vimMode.ts";

/** Letters, and the widget's commands. */
let waiting: ({ text: string } | { command: string })[] = [];
let isMaking = false;

/** Without them, what follows would stand elsewhere. */
const COMMANDS: Record<string, string> = {
  Backspace: "deleteLeft",
  ArrowUp: "cursorUp",
  ArrowDown: "cursorDown",
  ArrowLeft: "cursorLeft",
  ArrowRight: "cursorRight",
  Home: "cursorHome",
  End: "cursorEnd",
  "Control+Home": "cursorTop",
  "Control+End": "cursorBottom",
};

/** A key of the text, or one that moves in it. */
export function keepEarlyKey(
  event: Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey" | "altKey" | "preventDefault">,
): void {
  const { key, ctrlKey } = event;
  if (event.metaKey || event.altKey || isVimMode()) return;
  const command = COMMANDS[ctrlKey ? `Control+${key}` : key];
  if (command) waiting.push({ command });
  else if (ctrlKey) return;
  else if (key === "Enter") waiting.push({ text: "\n" });
  else if ([...key].length === 1) waiting.push({ text: key });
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
  waiting = [];
  isMaking = false;
}

export function typeEarlyKeys(widget: editor.ICodeEditor): void {
  const keys = waiting;
  dropEarlyKeys();
  for (const key of keys) widget.trigger("keyboard", "command" in key ? key.command : "type", key);
}
