import type { editor } from "monaco-editor";
import { isVimMode, onVimModeChange } from "../../services/settings/vimMode.ts";

/** Vim's keys in the widget for as long as the user has them on; its status is written into the element. */
export function attachVimKeys(widget: editor.IStandaloneCodeEditor, status: HTMLElement): () => void {
  let isOver = false;
  let mode: { dispose(): void } | undefined;
  const follow = async () => {
    mode?.dispose();
    mode = undefined;
    status.textContent = "";
    status.hidden = !isVimMode();
    if (!isVimMode()) return;
    const { initVimMode, VimMode } = await import("monaco-vim");
    // The library adds a line below the cursor instead, so that a change of the first line ends up in the next one.
    VimMode.commands.newlineAndIndent = ({ editor }: { editor: editor.ICodeEditor }) =>
      editor.trigger("vim", "type", { text: "\n" });
    if (!isOver && isVimMode() && !mode) mode = initVimMode(widget, status);
  };
  const followQuietly = () => void follow().catch(console.error);
  followQuietly();
  const stop = onVimModeChange(followQuietly);
  return () => {
    isOver = true;
    stop();
    mode?.dispose();
  };
}
