import type { editor } from "monaco-editor";
import { isVimMode, onVimModeChange } from "../../services/settings/vimMode.ts";

/** The library's types leave it out. */
interface VimLibrary {
  /** undefined for a letter of the text. */
  Vim: { findKey(vim: unknown, key: string, origin: "user"): (() => void) | undefined };
}
const TYPED: Record<string, string> = { "<CR>": "\n", "<Space>": " " };

interface VimKeys {
  press(key: string): void;
}

/** By widget, once its keys are there. */
const attached = new WeakMap<editor.ICodeEditor, Promise<VimKeys | undefined>>();

/** undefined while the user has them off. */
export const vimKeysOf = (widget: editor.ICodeEditor): Promise<VimKeys | undefined> =>
  attached.get(widget) ?? Promise.resolve(undefined);

/** Vim's keys in the widget for as long as the user has them on; its status is written into the element. */
export function attachVimKeys(widget: editor.IStandaloneCodeEditor, status: HTMLElement): () => void {
  let isOver = false;
  let mode: { dispose(): void } | undefined;
  const follow = async (): Promise<VimKeys | undefined> => {
    mode?.dispose();
    mode = undefined;
    status.textContent = "";
    status.hidden = !isVimMode();
    if (!isVimMode()) return;
    const { initVimMode, VimMode } = await import("monaco-vim");
    // The library adds a line below the cursor instead, so that a change of the first line ends up in the next one.
    VimMode.commands.newlineAndIndent = ({ editor }: { editor: editor.ICodeEditor }) =>
      editor.trigger("vim", "type", { text: "\n" });
    if (isOver || !isVimMode() || mode) return;
    const vim = initVimMode(widget, status);
    mode = vim;
    return {
      press(key) {
        const command = (VimMode as unknown as VimLibrary).Vim.findKey(vim, key, "user");
        if (command) command();
        else widget.trigger("keyboard", "type", { text: TYPED[key] ?? key });
      },
    };
  };
  const followQuietly = () => {
    const keys = follow();
    attached.set(widget, keys);
    keys.catch(console.error);
  };
  followQuietly();
  const stop = onVimModeChange(followQuietly);
  return () => {
    isOver = true;
    stop();
    mode?.dispose();
  };
}
