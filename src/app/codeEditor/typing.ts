import type { editor as Editor, IPosition, Range } from "monaco-editor";

/** Events of the code editor that its own types leave out. */
export interface Typing {
  onWillType(listener: (text: string) => void): void;
  onDidType(listener: (text: string) => void): void;
}

/** What the widget knows of brackets; its types leave it out. */
interface Bracketed extends Editor.ITextModel {
  tokenization: { forceTokenization(line: number): void };
  bracketPairs: {
    matchBracket(position: IPosition): [Range, Range] | null;
  };
}

/** Where the bracket begins that is closed at the position. */
export function openingOf(model: Editor.ITextModel, closing: IPosition): IPosition | undefined {
  const { tokenization, bracketPairs } = model as Bracketed;
  // A script in a page has brackets of its own, which the widget would know a moment later.
  tokenization.forceTokenization(closing.lineNumber);
  return bracketPairs.matchBracket(closing)?.[0].getStartPosition();
}
