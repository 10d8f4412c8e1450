/** Somebody who has chosen or named a file types on at once. What comes before its text is there waits here. */
import type { editor } from "monaco-editor";
import { awaitSuccessor, isFocusLost } from "../../app/lostFocus.ts";
import { isVimMode } from "../../services/settings/vimMode.ts";
import { vimKeysOf } from "./vimKeys.ts";

/** Letters and pasted texts, and the widget's commands. */
let waiting: { command: string; text?: string }[] = [];
let isMaking = false;

/** Without them, what follows would stand elsewhere. */
const COMMANDS: Record<string, string> = {
  Tab: "tab",
  "Shift+Tab": "outdent",
  Backspace: "deleteLeft",
  Delete: "deleteRight",
  "Control+Backspace": "deleteWordLeft",
  "Control+Delete": "deleteWordRight",
  "Control+a": "editor.action.selectAll",
};
const MOVES: Record<string, string> = {
  ArrowUp: "cursorUp",
  ArrowDown: "cursorDown",
  ArrowLeft: "cursorLeft",
  ArrowRight: "cursorRight",
  Home: "cursorHome",
  End: "cursorEnd",
  "Control+ArrowLeft": "cursorWordLeft",
  "Control+ArrowRight": "cursorWordEndRight",
  "Control+Home": "cursorTop",
  "Control+End": "cursorBottom",
};

/** Vim's names of keys. */
const VIM_KEYS: Record<string, string> = {
  Enter: "<CR>",
  " ": "<Space>",
  Escape: "<Esc>",
  Backspace: "<BS>",
  Delete: "<Del>",
  ArrowUp: "<Up>",
  ArrowDown: "<Down>",
  ArrowLeft: "<Left>",
  ArrowRight: "<Right>",
};

/** A key of the text, or one that moves in it. */
export function keepEarlyKey(
  event: Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey" | "altKey" | "shiftKey" | "preventDefault">,
): void {
  const { key, ctrlKey, shiftKey } = event;
  if (event.metaKey || event.altKey) return;
  if (isVimMode()) {
    const vimKey = VIM_KEYS[key] ?? ([...key].length === 1 ? key : undefined);
    if (!vimKey || ctrlKey) return;
    waiting.push({ command: "vim", text: vimKey });
    event.preventDefault();
    return;
  }
  const name = ctrlKey ? `Control+${key}` : key;
  const move = MOVES[name];
  const command = move ? `${move}${shiftKey ? "Select" : ""}` : COMMANDS[shiftKey ? `Shift+${name}` : name];
  if (command) waiting.push({ command });
  else if (ctrlKey) return;
  else if (key === "Enter") waiting.push({ command: "type", text: "\n" });
  else if ([...key].length === 1) waiting.push({ command: "type", text: key });
  else return;
  event.preventDefault();
}

export function keepEarlyPaste(event: Pick<ClipboardEvent, "clipboardData" | "preventDefault">): void {
  const text = event.clipboardData?.getData("text/plain");
  if (!text) return;
  waiting.push({ command: "paste", text });
  event.preventDefault();
}

/** A file that is being made or has moved has no view yet: until then the keys must meet nothing. */
export function expectText(): void {
  dropEarlyKeys();
  isMaking = true;
  awaitSuccessor();
}
const isForText = ({ target }: Event) => isMaking && target === document.body;
globalThis.window?.addEventListener("keydown", (event) => isForText(event) && keepEarlyKey(event), true);
globalThis.window?.addEventListener("paste", (event) => isForText(event) && keepEarlyPaste(event), true);

export function dropEarlyKeys(): void {
  waiting = [];
  isMaking = false;
}

/** Gives the widget what waits for it, and then the focus. */
export async function enterText(widget: editor.ICodeEditor): Promise<void> {
  const { activeElement } = document;
  const vim = isVimMode() ? await vimKeysOf(widget) : undefined;
  const hasLeft = document.activeElement !== activeElement && !isFocusLost();
  const keys = waiting;
  dropEarlyKeys();
  for (const { command, text = "" } of keys)
    if (command === "vim") vim?.press(text);
    else widget.trigger("keyboard", command, { text });
  if (!hasLeft) widget.focus();
}
