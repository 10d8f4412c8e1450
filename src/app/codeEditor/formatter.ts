/** "Format document" for the code editor. The work is done beside the window, in a worker. */
import { loadEditorSettings } from "../../services/settings/editorSettings.ts";
import type { FormatterAnswer, FormatterOptions, FormatterParser, FormatterRequest } from "./formatText.ts";
import type { CodeEditor } from "./loadCodeEditor.ts";

const FORMATTER_PARSERS: Record<string, FormatterParser> = {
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

export function registerDocumentFormatter({ languages }: CodeEditor): void {
  for (const [language, parser] of Object.entries(FORMATTER_PARSERS))
    languages.registerDocumentFormattingEditProvider(language, {
      async provideDocumentFormattingEdits(model) {
        const code = model.getValue();
        const text = await formatInWorker(code, parser, formatterOptions()).catch(() => code);
        return text === code ? [] : [{ range: model.getFullModelRange(), text }];
      },
    });
}

const formatterOptions = (): FormatterOptions => ({
  semi: true,
  singleQuote: false,
  trailingComma: "all",
  printWidth: 80,
  tabWidth: loadEditorSettings().tabSize || 2,
  useTabs: false,
  endOfLine: "lf",
});

let worker: Worker | undefined;
let lastId = 0;
const pending = new Map<number, { resolve(text: string): void; reject(error: Error): void }>();

export function formatInWorker(
  code: string,
  parser: FormatterParser,
  options: FormatterOptions,
): Promise<string> {
  worker ??= startWorker();
  lastId += 1;
  const request: FormatterRequest = { id: lastId, code, parser, options };
  return new Promise((resolve, reject) => {
    pending.set(request.id, { resolve, reject });
    worker?.postMessage(request);
  });
}

function startWorker(): Worker {
  const started = new Worker(new URL("./formatter.worker.ts", import.meta.url), { type: "module" });
  started.onmessage = ({ data }: MessageEvent<FormatterAnswer>) => {
    const request = pending.get(data.id);
    pending.delete(data.id);
    if (data.error !== undefined) request?.reject(new Error(data.error));
    else request?.resolve(data.result ?? "");
  };
  started.onerror = () => {
    for (const request of pending.values()) request.reject(new Error("The formatter worker crashed."));
    pending.clear();
  };
  return started;
}
