import type { editor } from "monaco-editor";
import { formatRest } from "../../app/codeEditor/formatter.ts";
import type { TextDocument } from "../../app/documents/textDocument.ts";
import { loadEditorSettings } from "../../services/settings/editorSettings.ts";

const PAUSE_MS = 1000;

/**
 * In a text that is saved in the middle of a line the editor leaves that piece as it is. This shows it formatted as soon as the
 * user has gone to another one. Answers how to give it up.
 */
export function formatWhenLeft(widget: editor.IStandaloneCodeEditor, document: TextDocument): () => void {
  const { model } = document;
  const line = widget.getPosition()?.lineNumber;
  let pause: ReturnType<typeof setTimeout> | undefined;
  const finish = async () => {
    if (document.state.dirty && loadEditorSettings().autoSave === "off") return stop();
    // The file holds all of it, unless the user has gone on writing.
    await document.checkDisk();
    const rest = await formatRest(widget, model);
    const isSame = rest?.text === model.getValue();
    // In another line of the same list he hasn't left it yet.
    if (!isSame || rest.isWhole) stop();
    if (!rest || isSame) return;
    document.format(rest.text, { isStep: false });
    await document.save();
  };
  // Whoever turns to another window, or to another text, comes back to the line.
  const watching = widget.onDidChangeCursorPosition(({ position }) => {
    clearTimeout(pause);
    if (widget.getModel() === model && position.lineNumber !== line)
      pause = setTimeout(() => void finish(), PAUSE_MS);
  });
  const stop = () => {
    clearTimeout(pause);
    watching.dispose();
  };
  return stop;
}
