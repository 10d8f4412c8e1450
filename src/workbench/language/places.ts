/** From the code editor's texts and positions to files and the language servers' positions, and back. */
import type { editor, IPosition, IRange, Uri } from "monaco-editor";
import type { Range } from "vscode-languageserver-protocol";
import { documentOfModel } from "../../app/documents/documents.ts";
import { unsavedTextsIn } from "../../app/documents/unsavedTexts.ts";
import { pathOnHost } from "../../lib/folderAddress.ts";
import type { LspPlace } from "../../services/orchestrator/languageServers.ts";
import { absolutePathOf } from "../../services/workspace/index.ts";
import { wholeText } from "./sentTexts.ts";

/** null for a text that is no file. */
export function lspPlace(model: editor.ITextModel, position: IPosition): LspPlace | null {
  const document = documentOfModel(model);
  return (
    (document && {
      ...document.place,
      language: model.getLanguageId(),
      ...wholeText(model),
      line: position.lineNumber - 1,
      character: position.column - 1,
      unsaved: unsavedTextsIn(document.place.root),
    }) ??
    null
  );
}

/** By the address of a library's text outside the open folders: the project from which a definition has led there. */
const users = new Map<string, string>();
export const noteUser = (library: Uri, root: string): void => void users.set(library.toString(), root);
export const isLibrary = ({ uri }: editor.ITextModel): boolean => users.has(uri.toString());

/** Like `lspPlace`, but a library's text belongs to the project that uses it: no other server would look at it. */
export async function lspPlaceInProject(
  model: editor.ITextModel,
  position: IPosition,
): Promise<LspPlace | null> {
  const place = lspPlace(model, position);
  const root = users.get(model.uri.toString());
  if (!place || root === undefined) return place;
  const path = pathOnHost(absolutePathOf(place, place.root));
  return { ...place, root, path, unsaved: unsavedTextsIn(root) };
}

export const editorRange = ({ start, end }: Range): IRange => ({
  startLineNumber: start.line + 1,
  startColumn: start.character + 1,
  endLineNumber: end.line + 1,
  endColumn: end.character + 1,
});
