import type { editor as Editor } from "monaco-editor";
import type { CodeEditor } from "./loadCodeEditor.ts";

/** Where a name behind a dot is a member. In others it may be a class of styles, or a new sentence. */
const MEMBER_LANGUAGES = /^(typescript|javascript|python|go|rust|java|c|cpp|csharp|kotlin|php|ruby|swift)$/;

function isMember(model: Editor.ITextModel, position: { lineNumber: number; column: number }): boolean {
  const { startColumn } = model.getWordUntilPosition(position);
  const before = model.getLineContent(position.lineNumber).slice(0, startColumn - 1);
  return before.endsWith(".") && MEMBER_LANGUAGES.test(model.getLanguageId());
}

/** Where the widget knows no better, it offers words of the open texts. Behind a dot they would pass for members. */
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
