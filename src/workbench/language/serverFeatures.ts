/** Hovers, definitions and renames in the code editor, answered by language servers. */

import type { CodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { openDocument } from "../../app/documents/documents.ts";
import { placeOfFile } from "../../app/documents/filePlaces.ts";
import { fileOfUri, uriOfFile } from "../../app/documents/modelAddress.ts";
import { showToast } from "../../app/notices/notices.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { lspDefinition, lspHover, SERVED_LANGUAGES } from "../../services/orchestrator/languageServers.ts";
import { isTrustedRoot } from "../../services/workspace/folderTrust.ts";
import { openerOf } from "./openers.ts";
import { lspPlace } from "./places.ts";
import { nameAt, rename } from "./rename.ts";
import { withoutPictures } from "./strangersText.ts";
import { findSymbolDefinition } from "./symbolIndex.ts";

export function registerServerFeatures(monaco: CodeEditor): void {
  const { languages, Uri, editor } = monaco;

  languages.registerHoverProvider(SERVED_LANGUAGES, {
    async provideHover(model, position) {
      const place = await lspPlace(model, position);
      const contents = place && (await lspHover(place));
      if (!contents) return null;
      return { contents: [{ value: isTrustedRoot(place.root) ? contents : withoutPictures(contents) }] };
    },
  });

  languages.registerDefinitionProvider("*", {
    async provideDefinition(model, position) {
      const place = await lspPlace(model, position);
      if (!place) return null;
      const at = async (path: string, lineNumber: number, column = 1) => {
        const file = path ? placeOfFile(path, place.root) : null;
        const uri = file ? uriOfFile(Uri, file) : model.uri;
        // "Peek" shows only texts that are there already.
        if (file && !editor.getModel(uri)) await openDocument(file).catch(() => {});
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
    },
  });
  editor.registerEditorOpener({
    openCodeEditor(source, resource, at) {
      const [line, column] =
        at && "lineNumber" in at ? [at.lineNumber, at.column] : [at?.startLineNumber, at?.startColumn];
      const open = openerOf(source);
      open?.({ path: fileOfUri(resource), line, column });
      return open !== undefined;
    },
  });

  languages.registerRenameProvider(SERVED_LANGUAGES, {
    resolveRenameLocation(model, position) {
      const { lineNumber, column } = position;
      const word = nameAt(model, position);
      const { startColumn, endColumn } = word ?? { startColumn: column, endColumn: column };
      return {
        range: { startLineNumber: lineNumber, endLineNumber: lineNumber, startColumn, endColumn },
        text: word?.word ?? "",
        ...(!word && { rejectReason: "Put the cursor on a name to change it." }),
      };
    },
    async provideRenameEdits(model, position, newName) {
      await rename(monaco, model, position, newName).catch((error: unknown) => showToast(messageOf(error)));
      // The widget keeps a reason to itself. Of edits it would tell screen readers how many it has made itself: none.
      return { edits: [], rejectReason: "The edits are made." };
    },
  });
}
