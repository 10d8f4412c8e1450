/**
 * What the code editor doesn't keep of a file: each line's own end, where they are mixed or others have changed them, and
 * whether the file still begins with the mark that some programs write.
 */
import type { editor } from "monaco-editor";

const ENDS = /\r\n|\r|\n/g;

export class LineEnds {
  /** One for each line but the last; null while all are the model's. */
  #own: string[] | null = null;
  #mark = "";
  readonly #model: editor.ITextModel;

  constructor(model: editor.ITextModel, text: string) {
    this.#model = model;
    this.take(text);
    model.onDidChangeContent(({ changes, eol, isEolChange }) => {
      if (isEolChange) this.#own = null;
      if (!this.#own) return;
      // Changes come from the last to the first, each with its place in the text before.
      for (const { range, text: added } of changes) {
        const end: string = this.#own[range.startLineNumber - 1] ?? this.#own.at(-1) ?? eol;
        const ends = (added.match(ENDS) ?? []).map(() => end);
        this.#own = [
          ...this.#own.slice(0, range.startLineNumber - 1),
          ...ends,
          ...this.#own.slice(range.endLineNumber - 1),
        ];
      }
    });
  }

  /** The model has been given this text. It keeps its own end of lines: by that, its earlier steps know their places. */
  take(text: string): void {
    this.#mark = text.startsWith("\ufeff") ? "\ufeff" : "";
    this.takeEnds(text);
  }

  takeEnds(text: string): void {
    const ends = text.match(ENDS) ?? [];
    const usual = this.#model.getEOL();
    this.#own = ends.some((end) => end !== usual) ? ends : null;
  }

  /** The text as it belongs into the file. */
  get text(): string {
    const own = this.#own;
    if (!own) return this.#mark + this.#model.getValue();
    const lines = this.#model.getValue(1).split("\n");
    return this.#mark + lines.map((line, index) => line + (own[index] ?? "")).join("");
  }
}
