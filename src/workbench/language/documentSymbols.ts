/** What "Go to Symbol" lists of a script: the same as the window's outline. */
import type { languages } from "monaco-editor";
import type { CodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { extractSymbols, type SymbolKind } from "../../lib/codeSymbols.ts";

/**
 * Holds names of enum members, not their values: the import is for types only, and the enum itself
 * comes with the loaded editor. A new `SymbolKind` won't compile until it has an entry.
 */
const KINDS: Record<SymbolKind, keyof typeof languages.SymbolKind> = {
  function: "Function",
  class: "Class",
  interface: "Interface",
  type: "TypeParameter",
  const: "Constant",
  method: "Method",
};

export function registerDocumentSymbols({ languages }: CodeEditor): void {
  languages.registerDocumentSymbolProvider(["typescript", "javascript"], {
    provideDocumentSymbols: (model) =>
      extractSymbols({ path: model.uri.path, content: model.getValue() }).map(({ name, kind, lineNo }) => {
        // Only the line where the symbol is found, not its whole body. Monaco wants the selection
        // range inside the full one, which using the same range for both fulfils.
        const range = {
          startLineNumber: lineNo,
          startColumn: 1,
          endLineNumber: lineNo,
          endColumn: model.getLineMaxColumn(lineNo),
        };
        return {
          name,
          detail: "",
          kind: languages.SymbolKind[KINDS[kind]],
          tags: [],
          range,
          selectionRange: range,
        };
      }),
  });
}
