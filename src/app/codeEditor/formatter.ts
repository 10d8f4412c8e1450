/** "Format document" for the code editor. The work is done beside the window, in a worker. */
import type { editor, languages } from "monaco-editor";
import { messageOf } from "../../lib/messageOf.ts";
import { isInConflict } from "../../services/git/conflicts.ts";
import { placeOfFile } from "../documents/filePlaces.ts";
import { keepUnfinished } from "../documents/keepUnfinished.ts";
import { fileOfUri } from "../documents/modelAddress.ts";
import { showToast } from "../notices/notices.ts";
import { createWorkerClient } from "../workerCalls.ts";
import type { FormatterOptions, FormatterRequest } from "./formatText.ts";
import type { CodeEditor } from "./loadCodeEditor.ts";
import { projectStyle, readTidiness } from "./projectStyle.ts";

/** For projects without settings of their own; where there are some, they say this too. */
const FORMATTER_PARSERS: Record<string, string> = {
  typescript: "typescript",
  javascript: "babel",
  json: "json",
  jsonc: "json",
  css: "css",
  scss: "scss",
  less: "less",
  html: "html",
  handlebars: "html",
  markdown: "markdown",
  yaml: "yaml",
};

export const canFormat = (language: string) => language in FORMATTER_PARSERS;

/** What comes with a language, where nothing here formats it. */
const TOOLS: Record<string, string> = { rust: "cargo fmt", go: "go fmt ./..." };

const FORMAT = "editor.action.formatDocument";
interface Saving {
  /** Where somebody is about to type. */
  carets: readonly number[];
  /** The whole text, and what the editor is to show of it. */
  formatted?: { whole: string; shown: string };
}
const beingSaved = new WeakMap<editor.ITextModel, Saving>();

/** As the user asks for it, who also hears why nothing happens. */
export function formatDocument(widget: editor.ICodeEditor): void {
  const language = widget.getModel()?.getLanguageId() ?? "";
  if (canFormat(language)) {
    widget.trigger("workbench", FORMAT, null);
    return;
  }
  const tool = TOOLS[language];
  const way = tool ? `Run “${tool}”` : "Run the project’s own formatter";
  showToast(`Files of this kind aren’t formatted here. ${way} in a terminal.`);
}

/** Answers the whole text where the editor leaves out a piece of it, as somebody is typing there. */
export async function formatForSaving(widget: editor.IStandaloneCodeEditor): Promise<string | undefined> {
  const model = widget.getModel();
  if (!model) return;
  if (!canFormat(model.getLanguageId())) {
    await tidy(model);
    return;
  }
  const saving: Saving = { carets: caretsIn(widget) };
  beingSaved.set(model, saving);
  await widget
    .getAction(FORMAT)
    ?.run()
    .catch(() => {});
  // The next save may have begun meanwhile.
  if (beingSaved.get(model) === saving) beingSaved.delete(model);
  // Whoever has typed on since has another text.
  const { whole, shown } = saving.formatted ?? {};
  return shown === model.getValue() ? whole : undefined;
}

const caretsIn = (widget: editor.ICodeEditor): number[] => {
  const model = widget.getModel();
  return (widget.getSelections() ?? []).map((selection) => model?.getOffsetAt(selection.getPosition()) ?? 0);
};

/**
 * The rest of a text that was formatted for saving, once nobody types there any more: all of it, but for what the user needs where
 * he is by now. null: nothing is to change.
 */
export async function formatRest(
  widget: editor.ICodeEditor,
  model: editor.ITextModel,
): Promise<string | null> {
  // Whoever looks at another text comes back to the line.
  if (model.isDisposed() || widget.getModel() !== model) return null;
  const version = model.getVersionId();
  const formatted = await formattedText(model).catch(() => null);
  if (formatted === null || widget.getModel() !== model || model.getVersionId() !== version) return null;
  const text = keepUnfinished(model.getValue(), formatted, caretsIn(widget));
  return text === model.getValue() ? null : text;
}

/** The formatter does this by itself, in the languages that it knows. */
async function tidy(model: editor.ITextModel): Promise<void> {
  const version = model.getVersionId();
  const { trimsLines, endsLastLine } = await readTidiness(placeOfFile(fileOfUri(model.uri)));
  if (model.getVersionId() !== version) return;
  const edits: editor.IIdentifiedSingleEditOperation[] = [];
  const last = model.getLineCount();
  const replace = (lineNumber: number, from: number, to: number, text: string) => {
    const range = {
      startLineNumber: lineNumber,
      startColumn: from,
      endLineNumber: lineNumber,
      endColumn: to,
    };
    edits.push({ range, text });
  };
  for (let line = 1; line <= last; line++) {
    const text = model.getLineContent(line);
    const kept = trimsLines ? text.trimEnd() : text;
    const end = line === last && kept && endsLastLine ? model.getEOL() : "";
    if (kept !== text || end) replace(line, kept.length + 1, text.length + 1, end);
  }
  if (edits.length === 0) return;
  model.pushStackElement();
  model.pushEditOperations([], edits, () => null);
  model.pushStackElement();
}

/** Files that have rules of their own within their language. */
const PARSERS_BY_NAME: [RegExp, string][] = [
  // Package managers write these anew, each list entry on a line of its own.
  [/(?:^|\/)(?:package|package-lock|composer)\.json$/, "json-stringify"],
  [/\.vue$/i, "vue"],
  [/\.component\.html$/i, "angular"],
];

/** As the project wants it. Rejects where a text must stay as it is; one that isn't whole yet does so without a word. */
async function formattedText(
  model: editor.ITextModel,
  indentation: languages.FormattingOptions = model.getOptions(),
): Promise<string> {
  const code = model.getValue();
  const place = placeOfFile(fileOfUri(model.uri));
  const usual = FORMATTER_PARSERS[model.getLanguageId()];
  const [, parser] = PARSERS_BY_NAME.find(([name]) => name.test(place.path)) ?? [null, usual];
  if (await isInConflict(place.path, place.root).catch(() => false))
    throw new Error("Solve the conflict first: formatting would break git’s marks.");
  // Somebody else's rules, which this one doesn't know, are better left alone than broken.
  const endOfLine = model.getEOL() === "\n" ? "lf" : "crlf";
  const style = await projectStyle(place, { ...formatterOptions(indentation), endOfLine });
  return formatInWorker({ code, options: { parser, ...style } }).catch(() => code);
}

export function registerDocumentFormatter(editor: CodeEditor): void {
  const { languages, editor: widgets } = editor;
  leaveFormattingToUs(editor);
  for (const language of Object.keys(FORMATTER_PARSERS))
    languages.registerDocumentFormattingEditProvider(language, {
      async provideDocumentFormattingEdits(model, indentation) {
        const code = model.getValue();
        const saving = beingSaved.get(model);
        try {
          const formatted = await formattedText(model, indentation);
          const text = keepUnfinished(code, formatted, saving?.carets ?? []);
          if (saving && text !== formatted) saving.formatted = { whole: formatted, shown: text };
          // The widget keeps the ends of lines apart from the text.
          const eol = widgets.EndOfLineSequence[text.includes("\r\n") ? "CRLF" : "LF"];
          return text === code ? [] : [{ range: model.getFullModelRange(), text, eol }];
        } catch (error) {
          if (!saving) showToast(messageOf(error));
          return [];
        }
      },
    });
}

/** The widget's own formatters come later, with the first file of their kind, and would be asked instead. */
function leaveFormattingToUs({ json, css, html }: CodeEditor): void {
  for (const defaults of [
    json.jsonDefaults,
    css.cssDefaults,
    css.scssDefaults,
    css.lessDefaults,
    html.htmlDefaults,
  ])
    defaults.setModeConfiguration({ ...defaults.modeConfiguration, documentFormattingEdits: false });
}

/** Where the project says nothing, a file keeps the indentation and the ends of lines that it has. */
const formatterOptions = ({ tabSize, insertSpaces }: languages.FormattingOptions): FormatterOptions => ({
  semi: true,
  singleQuote: false,
  trailingComma: "all",
  printWidth: 80,
  tabWidth: tabSize,
  useTabs: !insertSpaces,
});

const formatInWorker = createWorkerClient<FormatterRequest, string>(
  () => new Worker(new URL("./formatter.worker.ts", import.meta.url), { type: "module" }),
);
