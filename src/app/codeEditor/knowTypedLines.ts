import type { editor as Editor } from "monaco-editor";
import type { CodeEditor } from "./loadCodeEditor.ts";
import type { Typing } from "./typing.ts";

/** What knows which part of a line is code, text or comment; the widget's types leave it out. */
interface Tokenized extends Editor.ITextModel {
  tokenization: {
    isCheapToTokenize(line: number): boolean;
    forceTokenization(line: number): void;
  };
}

/** More than anybody types before the widget has caught up, and read in less than a millisecond. */
const LINES_BEHIND = 100;

/**
 * The widget closes brackets and indents only in lines that it has read, and it reads them in idle time. On a busy
 * computer the next key comes first: the text then lacks a bracket that whoever types counts on.
 */
export function knowTypedLines({ editor }: CodeEditor): void {
  editor.onDidCreateEditor((widget) => {
    (widget as typeof widget & Typing).onWillType(() => {
      const model = widget.getModel() as Tokenized | null;
      for (const { endLineNumber } of widget.getSelections() ?? [])
        if (model?.tokenization.isCheapToTokenize(Math.max(1, endLineNumber - LINES_BEHIND)))
          model.tokenization.forceTokenization(endLineNumber);
    });
  });
}

/** The first file of a language fetches its rules. Until then nothing closes or indents in it. */
export async function knowLanguage({ editor }: CodeEditor, model: Editor.ITextModel): Promise<void> {
  await editor.colorize("", model.getLanguageId(), {}).catch(() => {});
}
