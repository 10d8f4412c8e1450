/*
 * Finds the places that a name at a position leads to. The language server is asked first; only
 * when it answers with nothing is the word under the cursor looked up in the symbol index. Both
 * answers pass through `at`, which makes an editor location of a path and a line, and loads the
 * file's text if need be.
 */
import type { editor, IPosition, languages } from "monaco-editor";
import type { CodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { openDocument } from "../../app/documents/documents.ts";
import { placeOfFile } from "../../app/documents/filePlaces.ts";
import { uriOfFile } from "../../app/documents/modelAddress.ts";
import { lspDefinition } from "../../services/orchestrator/languageServers.ts";
import { isTrustedRoot } from "../../services/workspace/folderTrust.ts";
import { lspPlaceInProject, noteUser } from "./places.ts";
import { findSymbolDefinition } from "./symbolIndex.ts";

/** Where a name is defined: as the language's server says, else where one of the project's symbols is called so. */
export async function findDefinitions(
  monaco: CodeEditor,
  model: editor.ITextModel,
  position: IPosition,
): Promise<languages.Location | languages.Location[] | null> {
  const place = await lspPlaceInProject(model, position);
  if (!place) return null;
  // Line and column count from 1 here. A file that fails to open still gives its location, as that
  // error is swallowed.
  const at = async (path: string, lineNumber: number, column = 1) => {
    // An empty path means the text that was asked about.
    const file = path ? placeOfFile(path, place.root) : null;
    const uri = file ? uriOfFile(monaco.Uri, file) : model.uri;
    // Notes which project led to a file outside it, before that file is opened.
    if (file && file.root !== place.root && !isTrustedRoot(file.root)) noteUser(uri, place.root);
    // "Peek" shows only texts that are there already.
    if (file && !monaco.editor.getModel(uri)) await openDocument(file).catch(() => {});
    return {
      uri,
      range: {
        startLineNumber: lineNumber,
        endLineNumber: lineNumber,
        startColumn: column,
        endColumn: column,
      },
    };
  };
  const found = await lspDefinition(place);
  if (found.length > 0)
    return Promise.all(found.map(({ path, line, character }) => at(path, line + 1, character + 1)));
  const word = model.getWordAtPosition(position)?.word;
  const symbol = word && (await findSymbolDefinition(word, place.path));
  return symbol ? at(symbol.path, symbol.lineNo) : null;
}
