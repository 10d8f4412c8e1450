/** From the code editor's texts and positions to files and the language servers' positions, and back. */
import type { editor, IPosition, IRange } from "monaco-editor";
import type { Range } from "vscode-languageserver-protocol";
import { findDocumentOfModel } from "../../app/documents/documents.ts";
import { unsavedTextsIn } from "../../app/documents/unsavedTexts.ts";
import type { LspPlace } from "../../services/orchestrator/languageServers.ts";

/** null for a text that is no file. */
export async function lspPlace(model: editor.ITextModel, position: IPosition): Promise<LspPlace | null> {
  const document = await findDocumentOfModel(model.uri.toString());
  return (
    (document && {
      ...document.place,
      language: model.getLanguageId(),
      text: model.getValue(),
      line: position.lineNumber - 1,
      character: position.column - 1,
      unsaved: unsavedTextsIn(document.place.root),
    }) ??
    null
  );
}

export const editorRange = ({ start, end }: Range): IRange => ({
  startLineNumber: start.line + 1,
  startColumn: start.character + 1,
  endLineNumber: end.line + 1,
  endColumn: end.character + 1,
});
