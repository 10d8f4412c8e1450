/** Hovers, definitions and renames in the code editor, answered by language servers. */

import type { CodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { fileOfUri } from "../../app/documents/modelAddress.ts";
import { showToast } from "../../app/notices/notices.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { lspHover, SERVED_LANGUAGES } from "../../services/orchestrator/languageServers.ts";
import { isTrustedRoot } from "../../services/workspace/folderTrust.ts";
import { findDefinitions } from "./definitions.ts";
import { openerOf } from "./openers.ts";
import { lspPlaceInProject } from "./places.ts";
import { nameAt, rename } from "./rename.ts";
import { holdTextWhileNaming } from "./renameBox.ts";
import { withoutPictures } from "./strangersText.ts";

export function registerServerFeatures(monaco: CodeEditor): void {
  const { languages, editor } = monaco;

  languages.registerHoverProvider(SERVED_LANGUAGES, {
    async provideHover(model, position) {
      // Without a place or an answer the hover is null, and nothing is shown.
      const place = await lspPlaceInProject(model, position);
      const contents = place && (await lspHover(place));
      if (!contents) return null;
      // The folder decides, not the language: in one without trust, `![x](y)` gets a joiner
      // between its first two characters and reads as a link.
      return { contents: [{ value: isTrustedRoot(place.root) ? contents : withoutPictures(contents) }] };
    },
  });

  // Unlike hovers and renames, this is asked for in every language, also where no language server
  // answers.
  languages.registerDefinitionProvider("*", {
    provideDefinition: (model, position) => findDefinitions(monaco, model, position),
  });
  editor.registerEditorOpener({
    openCodeEditor(source, resource, at) {
      // The target may be a position, a range or missing. A range counts by its start; without a
      // target, line and column stay undefined and only the file is named.
      const [line, column] =
        at && "lineNumber" in at ? [at.lineNumber, at.column] : [at?.startLineNumber, at?.startColumn];
      const open = openerOf(source);
      open?.({ path: fileOfUri(resource), line, column });
      // False tells the code editor that nobody here took the file, so that it can go on to its
      // own way of opening.
      return open !== undefined;
    },
  });

  // This wraps the renaming only of editors created from now on, so it has to run before the first
  // one is.
  holdTextWhileNaming(monaco);
  languages.registerRenameProvider(SERVED_LANGUAGES, {
    resolveRenameLocation(model, position) {
      const { lineNumber, column } = position;
      const word = nameAt(model, position);
      // Off a name the range is empty at the cursor, and the reason given with it keeps the box
      // from opening.
      const { startColumn, endColumn } = word ?? { startColumn: column, endColumn: column };
      return {
        range: { startLineNumber: lineNumber, endLineNumber: lineNumber, startColumn, endColumn },
        text: word?.word ?? "",
        ...(!word && { rejectReason: "Put the cursor on a name to change it." }),
      };
    },
    async provideRenameEdits(model, position, newName) {
      // The rename changes the texts itself. A failure ends as a toast, so both outcomes reach the
      // same answer below.
      await rename(monaco, model, position, newName).catch((error: unknown) => showToast(messageOf(error)));
      // The widget keeps a reason to itself. Of edits it would tell screen readers how many it has made itself: none.
      return { edits: [], rejectReason: "The edits are made." };
    },
  });
}
