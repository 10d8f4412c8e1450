/** "Format document" for the code editor. The work is done beside the window, in a worker. */
import type { editor, languages } from "monaco-editor";
import { messageOf } from "../../lib/messageOf.ts";
import { answerWithin } from "../../lib/wait.ts";
import { isInConflict } from "../../services/git/conflicts.ts";
import { placeOfFile } from "../documents/filePlaces.ts";
import { fileOfUri } from "../documents/modelAddress.ts";
import { withBlanks } from "../documents/saveBlanks.ts";
import type { TextDocument } from "../documents/textDocument.ts";
import { showToast } from "../notices/notices.ts";
import { createWorkerClient } from "../workerCalls.ts";
import type { FormatterOptions, FormatterRequest } from "./formatText.ts";
import type { CodeEditor } from "./loadCodeEditor.ts";
import { projectStyle, readTidiness } from "./projectStyle.ts";

const FORMATTED = [
  "typescript",
  "javascript",
  "json",
  "jsonc",
  "css",
  "scss",
  "less",
  "html",
  "handlebars",
  "markdown",
  "yaml",
];

export const canFormat = (language: string) => FORMATTED.includes(language);

/** What comes with a language, where nothing here formats it. */
const TOOLS: Record<string, string> = { rust: "cargo fmt", go: "go fmt ./..." };

/** Formats the text at the user's wish, and says why when nothing happens. */
export function formatDocument(widget: editor.ICodeEditor): void {
  const language = widget.getModel()?.getLanguageId() ?? "";
  if (canFormat(language)) {
    widget.trigger("workbench", "editor.action.formatDocument", null);
    return;
  }
  const tool = TOOLS[language];
  const way = tool ? `Run “${tool}”` : "Run the project’s own formatter";
  showToast(`Files of this kind aren’t formatted here. ${way} in a terminal.`);
}

/**
 * Formats a text before it is saved, also where its editor shows another one by now. Answers what the file is to hold;
 * undefined where the user has typed on, or the text must stay as it is.
 */
export async function formatForSaving(
  document: TextDocument,
  widget: editor.ICodeEditor,
): Promise<string | undefined> {
  const { model } = document;
  const version = model.getVersionId();
  const formatted = await formattedText(model).catch(() => undefined);
  if (formatted === undefined || model.isDisposed() || model.getVersionId() !== version) return;
  const caret = widget.getModel() === model ? widget.getPosition() : null;
  const shown = caret ? withBlanks(model.getValue(), formatted, model.getOffsetAt(caret)) : formatted;
  if (shown === null) return;
  document.format(shown);
  return formatted;
}

/** What the formatter does by itself, for the languages that it doesn't know. */
async function tidiedText(model: editor.ITextModel): Promise<string> {
  const text = model.getValue();
  const { trimsLines, endsLastLine } = await readTidiness(placeOfFile(fileOfUri(model.uri)));
  const tidied = trimsLines ? text.replace(/^.+$/gm, (line) => line.trimEnd()) : text;
  return endsLastLine && /[^\n]$/.test(tidied) ? tidied + model.getEOL() : tidied;
}

/** The text as the project wants it. Rejects where it must stay as it is, without a message where it isn't whole yet. */
async function formattedText(
  model: editor.ITextModel,
  indentation: languages.FormattingOptions = model.getOptions(),
): Promise<string> {
  if (!canFormat(model.getLanguageId())) return tidiedText(model);
  const code = model.getValue();
  const place = placeOfFile(fileOfUri(model.uri));
  if (await isInConflict(place.path, place.root).catch(() => false))
    throw new Error("Solve the conflict first: formatting would break git’s marks.");
  // Somebody else's rules, which this one doesn't know, are better left alone than broken.
  const endOfLine = model.getEOL() === "\n" ? "lf" : "crlf";
  const style = await projectStyle(place, { ...formatterOptions(indentation), endOfLine });
  return formatInWorker({ code, options: { filepath: place.path, ...style } }).catch(() => code);
}

const ALIKE_MS = 3000;
/** As far as possible, the same comes out however a text was formatted before. */
const COMPARED: FormatterOptions = {
  tabWidth: 2,
  useTabs: false,
  printWidth: 80,
  proseWrap: "never",
  objectWrap: "collapse",
  endOfLine: "lf",
};

/** Whether two versions of a text differ only in what a formatter changes. false where none of ours can tell. */
export async function areFormattedAlike(
  model: editor.ITextModel,
  text: string,
  other: string,
): Promise<boolean> {
  const { path: filepath } = placeOfFile(fileOfUri(model.uri));
  const format = (code: string) =>
    formatInWorker({ code, options: { ...COMPARED, filepath } }).catch(() => code);
  const isAlike = Promise.all([text, other].map(format)).then(([one, two]) => one === two);
  // Texts wait for the answer before they are saved.
  return answerWithin(ALIKE_MS, isAlike, false);
}

export function registerDocumentFormatter(editor: CodeEditor): void {
  const { languages, editor: widgets } = editor;
  leaveFormattingToUs(editor);
  for (const language of FORMATTED)
    languages.registerDocumentFormattingEditProvider(language, {
      async provideDocumentFormattingEdits(model, indentation) {
        const code = model.getValue();
        try {
          const text = await formattedText(model, indentation);
          // The widget keeps the ends of lines apart from the text.
          const eol = widgets.EndOfLineSequence[text.includes("\r\n") ? "CRLF" : "LF"];
          return text === code ? [] : [{ range: model.getFullModelRange(), text, eol }];
        } catch (error) {
          showToast(messageOf(error));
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
