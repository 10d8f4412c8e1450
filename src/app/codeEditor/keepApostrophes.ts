import type { editor as Editor } from "monaco-editor";
import type { CodeEditor } from "./loadCodeEditor.ts";

/** Languages that put letters before a string, as in f"…", and what they put there. */
const PREFIXING = ["python", "c", "cpp", "rust", "scala", "sql", "mysql", "pgsql"];
const PREFIX = /(?<!\w)(?:[bcflnrstuex]|br|rb|fr|rf|tr|rt|ur|u8)$/i;

function followsWord(model: Editor.ITextModel, before: string): boolean {
  return (
    /[\p{L}\p{N}_]$/u.test(before) && !(PREFIXING.includes(model.getLanguageId()) && PREFIX.test(before))
  );
}

/**
 * Quotes close as they are typed. After a word one is an apostrophe, as in "it's" in the text of a page, and a second one
 * would stay there.
 */
export function keepApostrophes({ editor }: CodeEditor): void {
  editor.onDidCreateEditor((widget) => {
    widget.onKeyDown(({ browserEvent }) => {
      const [model, position] = [widget.getModel(), widget.getPosition()];
      if (!model || !position || !["'", '"', "Dead"].includes(browserEvent.key)) return;
      const before = model.getLineContent(position.lineNumber).slice(0, position.column - 1);
      // The widget's own rule of the language knows words; "always" doesn't ask it.
      widget.updateOptions({ autoClosingQuotes: followsWord(model, before) ? "languageDefined" : "always" });
    });
  });
}
