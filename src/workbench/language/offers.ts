/** What the code editor offers while somebody types, and its help on a function's parameters, from the language servers. */
import type { languages as EditorLanguages, editor, IPosition, IRange } from "monaco-editor";
import type { CompletionItem, MarkupContent, TextEdit } from "vscode-languageserver-protocol";
import type { CodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { documentOfModel } from "../../app/documents/documents.ts";
import { wait } from "../../lib/wait.ts";
import {
  type LspPlace,
  lspFormatRange,
  lspOffers,
  lspParameters,
  lspWholeOffer,
  SERVED_LANGUAGES,
} from "../../services/orchestrator/languageServers.ts";
import { isTrustedRoot } from "../../services/workspace/folderTrust.ts";
import { editorRange } from "./places.ts";
import { forgetSent, sentText } from "./sentTexts.ts";
import { withoutPictures } from "./strangersText.ts";

/**
 * Limits `KINDS` to names that the editor's enum has, so a misspelt one fails the type check.
 */
type Kind = keyof typeof EditorLanguages.CompletionItemKind;

/** The kinds in the protocol's order, from 1. */
const KINDS: readonly Kind[] = [
  "Text",
  "Method",
  "Function",
  "Constructor",
  "Field",
  "Variable",
  "Class",
  "Interface",
  "Module",
  "Property",
  "Unit",
  "Value",
  "Enum",
  "Keyword",
  "Snippet",
  "Color",
  "File",
  "Reference",
  "Folder",
  "EnumMember",
  "Constant",
  "Struct",
  "Event",
  "Operator",
  "TypeParameter",
];

/** What the widget gives back when it wants to know more of one. */
interface Offer extends EditorLanguages.CompletionItem {
  /**
   * `index` is the position in the server's own answer, before the widget sorts or filters.
   * Together with `list` it tells `lspWholeOffer` which item is meant.
   */
  named: { list: number; index: number };
  /**
   * Kept from the request for the list, because resolving is given no model or position.
   */
  place: LspPlace;
  /** The name may come from another file: its import is then needed as soon as the offer is taken. */
  mayImport: boolean;
}

/** Whoever types on looks at another one with each letter. */
const LOOKED_AT_MS = 150;

const toEdit = ({ range, newText }: TextEdit): editor.ISingleEditOperation & { text: string } => ({
  range: editorRange(range),
  text: newText,
});

/** These answers go by the text itself; what is typed elsewhere is known soon enough. */
function placeAlone(model: editor.ITextModel, { lineNumber, column }: IPosition): LspPlace | null {
  // A model without a document gives null, and each provider then answers with nothing.
  const document = documentOfModel(model);
  return (
    (document && {
      ...document.place,
      ...sentText(model),
      language: model.getLanguageId(),
      line: lineNumber - 1,
      character: column - 1,
      onLost: () => forgetSent(model),
    }) ??
    null
  );
}

/**
 * Pictures stay only if the folder is trusted. Empty text becomes undefined, so callers can leave
 * the field out or put "" in its place.
 */
function markdownOf(text: string | MarkupContent | undefined, { root }: LspPlace) {
  const value = typeof text === "string" ? text : text?.value;
  return value ? { value: isTrustedRoot(root) ? value : withoutPictures(value) } : undefined;
}

/**
 * Carries the editor's cancellation over to the requests, which take an `AbortSignal`.
 */
function signalOf(token: { onCancellationRequested(listener: () => void): unknown }): AbortSignal {
  const leaving = new AbortController();
  token.onCancellationRequested(() => leaving.abort());
  return leaving.signal;
}

/** Where each leads from, as to a module that has to be imported, stands beside its name. */
function toOffer(
  { CompletionItemKind, CompletionItemTag }: CodeEditor["languages"],
  source: CompletionItem,
  word: IRange,
): EditorLanguages.CompletionItem {
  const { label, labelDetails, kind = 1, detail, textEdit, additionalTextEdits } = source;
  // Servers mark outdated items by the older `deprecated` flag or by tag 1; either counts.
  const isOutdated = source.deprecated || source.tags?.includes(1);
  // Kinds are matched by name, as the editor numbers them differently: kind 3 reads `KINDS[2]`,
  // "Function", and an unknown number falls back to "Text". The server's `textEdit` decides both
  // text and range. An edit without `range` has an insert and a replace range, of which the insert
  // range is taken. With no edit at all, `word` is replaced.
  return {
    label: { label, detail: labelDetails?.detail, description: labelDetails?.description ?? detail },
    kind: CompletionItemKind[KINDS[kind - 1] ?? "Text"],
    insertText: textEdit?.newText ?? source.insertText ?? label,
    range: textEdit ? editorRange("range" in textEdit ? textEdit.range : textEdit.insert) : word,
    ...(source.sortText && { sortText: source.sortText }),
    ...(source.filterText && { filterText: source.filterText }),
    ...(source.preselect && { preselect: true }),
    ...(isOutdated && { tags: [CompletionItemTag.Deprecated] }),
    ...(additionalTextEdits && { additionalTextEdits: additionalTextEdits.map(toEdit) }),
  };
}

const SCRIPTS = ["typescript", "javascript"];

/** What is pasted is indented as it is around it. Other languages' servers format whole texts only. */
function registerRangeFormatter({ languages }: CodeEditor): void {
  languages.registerDocumentRangeFormattingEditProvider(SCRIPTS, {
    async provideDocumentRangeFormattingEdits(model, range, { tabSize, insertSpaces }) {
      // The start only fills the place that a request needs; the range to format goes separately
      // in `asked`.
      const place = placeAlone(model, { lineNumber: range.startLineNumber, column: range.startColumn });
      const asked = {
        start: { line: range.startLineNumber - 1, character: range.startColumn - 1 },
        end: { line: range.endLineNumber - 1, character: range.endColumn - 1 },
      };
      return place ? (await lspFormatRange(place, asked, { tabSize, insertSpaces })).map(toEdit) : [];
    },
  });
}

export function registerOffers(monaco: CodeEditor): void {
  const { languages, Range } = monaco;
  registerRangeFormatter(monaco);
  languages.registerCompletionItemProvider(SERVED_LANGUAGES, {
    triggerCharacters: ["."],
    async provideCompletionItems(model, position, { triggerCharacter }, token) {
      const place = placeAlone(model, position);
      const found = place && (await lspOffers(place, triggerCharacter, signalOf(token)));
      if (!found) return null;
      // Covers only the part of the word before the cursor. With the cursor after "foo.ba" in
      // "foo.bar", columns 5 to 7 are replaced and the "r" stays.
      const { startColumn } = model.getWordUntilPosition(position);
      const word = new Range(position.lineNumber, startColumn, position.lineNumber, position.column);
      // The fields added to each offer come back with it in `resolveCompletionItem`. Any detail
      // counts as a sign of a possible import, since it may name the module.
      const suggestions = found.items.map(
        (item, index): Offer => ({
          ...toOffer(languages, item, word),
          named: { list: found.list, index },
          place,
          mayImport: Boolean(item.labelDetails ?? item.detail),
        }),
      );
      // An incomplete list makes the editor ask again as typing goes on, instead of only filtering
      // what it has.
      return { suggestions, incomplete: found.isIncomplete };
    },
    async resolveCompletionItem(offer, token) {
      const { named, place, mayImport } = offer as Offer;
      // An offer without an import can wait, and is dropped if the user has moved on by then. One
      // that may import is asked for at once and even after cancellation, because taking it
      // without its additional edits would leave the import out.
      if (!mayImport) await wait(LOOKED_AT_MS);
      const whole = !mayImport && token.isCancellationRequested ? null : await lspWholeOffer(place, named);
      // The offer can still be inserted as it was listed.
      if (!whole) return offer;
      const documentation = markdownOf(whole.documentation, place);
      // Only what the server has filled in replaces the listed fields, so an answer without a
      // detail doesn't wipe out the one already shown.
      return {
        ...offer,
        ...(whole.detail && { detail: whole.detail }),
        ...(documentation && { documentation }),
        ...(whole.additionalTextEdits && { additionalTextEdits: whole.additionalTextEdits.map(toEdit) }),
      };
    },
  });

  languages.registerSignatureHelpProvider(SERVED_LANGUAGES, {
    signatureHelpTriggerCharacters: ["(", ","],
    signatureHelpRetriggerCharacters: [")"],
    async provideSignatureHelp(model, position, token) {
      const place = placeAlone(model, position);
      const found = place && (await lspParameters(place, signalOf(token)));
      // Null rather than an empty list, so that no empty box opens.
      if (!place || !found?.signatures.length) return null;
      const { activeSignature = 0, activeParameter } = found;
      // A signature's own `activeParameter` stays in `own`, apart from the one for the whole
      // answer. The check against null lets 0, the first parameter, through.
      const signatures = found.signatures.map(({ label, documentation, parameters = [], ...own }) => ({
        label,
        ...(own.activeParameter != null && { activeParameter: own.activeParameter }),
        ...(documentation && { documentation: markdownOf(documentation, place) ?? "" }),
        parameters: parameters.map((parameter) => ({
          label: parameter.label,
          documentation: markdownOf(parameter.documentation, place) ?? "",
        })),
      }));
      // The first signature and parameter are marked when the server names none.
      const value = { signatures, activeSignature, activeParameter: activeParameter ?? 0 };
      return { value, dispose() {} };
    },
  });
}
