import type { editor, IPosition, languages } from "monaco-editor";
import type { CodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { openDocument, saveAllDocuments } from "../../app/documents/documents.ts";
import { placeOfFile } from "../../app/documents/filePlaces.ts";
import { uriOfFile } from "../../app/documents/modelAddress.ts";
import { lspRename } from "../../services/orchestrator/languageServers.ts";
import { editorRange, lspPlace } from "./places.ts";

/**
 * Renames a symbol in every file. Other files are changed and saved here; the edits of the asked text are the
 * answer. Throws, before anything is changed, when it can't be done.
 */
export async function rename(
  { Uri }: CodeEditor,
  model: editor.ITextModel,
  position: IPosition,
  newName: string,
): Promise<languages.IWorkspaceTextEdit[]> {
  const oldName = model.getWordAtPosition(position)?.word;
  // The language server sees other files as they are on disk.
  await saveAllDocuments();
  const place = await lspPlace(model, position);
  const files = place && (await lspRename(place, newName));
  if (!place || !files?.length) throw new Error("This name can’t be changed here.");

  const changes = await Promise.all(
    files.map(async ({ uri, edits }) => {
      const file = placeOfFile(Uri.parse(uri).path, place.root);
      const isOwn = uriOfFile(Uri, file).toString() === model.uri.toString();
      const document = isOwn ? null : await openDocument(file);
      return {
        document,
        edits: edits.map(({ range, newText }) => ({ range: editorRange(range), text: newText })),
      };
    }),
  );
  for (const { document, edits } of changes)
    if (edits.some(({ range }) => (document?.model ?? model).getValueInRange(range) !== oldName))
      throw new Error("The files have just changed. Try again in a moment.");

  for (const { document, edits } of changes) {
    document?.model.pushEditOperations([], edits, () => null);
    await document?.save();
  }
  return changes
    .filter(({ document }) => !document)
    .flatMap(({ edits }) => edits)
    .map((textEdit) => ({ resource: model.uri, versionId: undefined, textEdit }));
}
