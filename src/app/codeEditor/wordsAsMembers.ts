import type { editor as Editor } from "monaco-editor";
import type { CodeEditor } from "./loadCodeEditor.ts";

/** What the widget itself knows of. In other languages words are all the help that there is. */
const KNOWN_MEMBERS = /^(typescript|javascript)$/;

function isMember(model: Editor.ITextModel, position: { lineNumber: number; column: number }): boolean {
  const { startColumn } = model.getWordUntilPosition(position);
  const before = model.getLineContent(position.lineNumber).slice(0, startColumn - 1);
  return before.endsWith(".") && KNOWN_MEMBERS.test(model.getLanguageId());
}

/** Where the widget finds nothing, it offers words of the open texts. Behind a dot they would pass for members. */
export function offerNoWordsAsMembers({ editor }: CodeEditor): void {
  editor.onDidCreateEditor((widget) => {
    let areOff = false;
    widget.onDidChangeCursorPosition(({ position }) => {
      const model = widget.getModel();
      if (!model || areOff === isMember(model, position)) return;
      areOff = !areOff;
      (widget as Editor.IStandaloneCodeEditor).updateOptions({
        wordBasedSuggestions: areOff ? "off" : "matchingDocuments",
      });
    });
  });
}
