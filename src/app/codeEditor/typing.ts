import type { editor as Editor, IPosition, Range } from "monaco-editor";

/** The widget's types leave it out. */
export interface Typing {
  onWillType(listener: (text: string) => void): void;
  onDidType(listener: (text: string) => void): void;
}

/** What the widget knows of brackets; its types leave it out. */
interface Bracketed extends Editor.ITextModel {
  tokenization: { forceTokenization(line: number): void };
  bracketPairs: {
    matchBracket(position: IPosition): [Range, Range] | null;
    hasUnmatchedClosingBracketAfter(position: IPosition, opening: string): boolean;
    getBracketPairsInRange(range: Range): {
      toArray(): { openingBracketRange: Range; closingBracketRange?: Range }[];
    };
  };
}

/** Where the bracket begins that is closed at the position. */
export function openingOf(model: Editor.ITextModel, closing: IPosition): IPosition | undefined {
  const { tokenization, bracketPairs } = model as Bracketed;
  // A script in a page has brackets of its own, which the widget would know a moment later.
  tokenization.forceTokenization(closing.lineNumber);
  return bracketPairs.matchBracket(closing)?.[0].getStartPosition();
}

/** Whether a closing bracket further down still waits for this one. */
export const isAwaited = (model: Editor.ITextModel, position: IPosition, opening: string) =>
  (model as Bracketed).bracketPairs.hasUnmatchedClosingBracketAfter(position, opening);

const OPENER: Record<string, string> = { ")": "(", "]": "[", "}": "{" };

/** Whether a bracket around the position has no end yet, and this would be one. */
export function lacksEnd(
  model: Editor.ITextModel,
  { lineNumber, column }: IPosition,
  closing: string,
): boolean {
  const { bracketPairs } = model as Bracketed;
  const place = model.validateRange({
    startLineNumber: lineNumber,
    startColumn: column,
    endLineNumber: lineNumber,
    endColumn: column,
  });
  return bracketPairs
    .getBracketPairsInRange(place)
    .toArray()
    .some(
      ({ openingBracketRange, closingBracketRange }) =>
        !closingBracketRange && model.getValueInRange(openingBracketRange) === OPENER[closing],
    );
}
