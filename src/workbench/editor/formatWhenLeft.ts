import type { editor } from "monaco-editor";
import { formatRest } from "../../app/codeEditor/formatter.ts";
import type { TextDocument } from "../../app/documents/textDocument.ts";
import { loadEditorSettings } from "../../services/settings/editorSettings.ts";

const PAUSE_MS = 1000;

/**
 * In a text that is saved in the middle of a line the editor leaves that piece as it is. This shows it formatted as soon as the
 * user has gone elsewhere. Answers how to give it up.
 */
export function formatWhenLeft(widget: editor.IStandaloneCodeEditor, document: TextDocument): () => void {
  const { model } = document;
  const line = widget.getPosition()?.lineNumber;
  let pause: ReturnType<typeof setTimeout> | undefined;
  const finish = async () => {
    stop();
    // The file holds all of it, unless the user has gone on writing.
    if (!document.state.dirty) return document.checkDisk();
    const text = loadEditorSettings().autoSave === "off" ? null : await formatRest(widget, model);
    if (text === null) return;
    document.tidy(text);
    await document.save();
  };
  const listeners = [
    widget.onDidBlurEditorText(() => void finish()),
    widget.onDidChangeCursorPosition(({ position }) => {
      clearTimeout(pause);
      if (position.lineNumber !== line) pause = setTimeout(() => void finish(), PAUSE_MS);
    }),
  ];
  const stop = () => {
    clearTimeout(pause);
    for (const listener of listeners) listener.dispose();
  };
  return stop;
}
