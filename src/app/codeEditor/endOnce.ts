import type { editor as Editor, IPosition, IRange, Range } from "monaco-editor";
import type { CodeEditor } from "./loadCodeEditor.ts";
import { openingOf, type Typing } from "./typing.ts";

/** How the widget marks the text from an opener to the end that it has added. Its types lack the name. */
const isAddedPair = ({ options }: Editor.IModelDecoration) =>
  (options as { description?: string }).description === "auto-closed-enclosing";

const COMMENT_END = "*/";

/**
 * Brackets and comments get their end at once. Whoever types the end as well means the same one, be it lines further
 * down: the widget types over single letters only, and right before them.
 */
export function endOnce({ editor, Range }: CodeEditor): void {
  /** Answers the added end and the blank before it, once what it ends has been ended by hand. */
  function addedEnd(model: Editor.ITextModel, end: IPosition, typed: string): IRange | undefined {
    const isEnded = (pair: Range) => {
      const start = pair.getStartPosition();
      if (typed === "/") {
        const text = model.getValueInRange(Range.fromPositions(start, end));
        return text.indexOf(COMMENT_END) === text.length - COMMENT_END.length;
      }
      const opening = openingOf(model, { lineNumber: end.lineNumber, column: end.column - 1 });
      return opening && start.equals(opening);
    };
    return model
      .getDecorationsInRange(Range.fromPositions(end))
      .filter(isAddedPair)
      .filter(({ range }) => isEnded(range))
      .map(({ range }) => Range.fromPositions(end, range.getEndPosition()))
      .find((rest) => model.getValueInRange(rest).trim() === (typed === "/" ? COMMENT_END : typed));
  }

  editor.onDidCreateEditor((widget) => {
    const { onWillType, onDidType } = widget as typeof widget & Typing;
    onWillType((typed) => {
      const model = widget.getModel();
      if (typed !== "\n" || !model) return;
      for (const selection of widget.getSelections() ?? []) {
        const marks = model.getDecorationsInRange(selection).filter(isAddedPair);
        // The widget forgets a pair that comes to stand on several lines, and the marks then stay with us. Where all of their
        // text is deleted they would go along with the cursor.
        const pairs = marks.filter(
          ({ range }) =>
            range.startLineNumber === range.endLineNumber && range.strictContainsRange(selection),
        );
        const emptied = marks.filter(({ range }) => range.isEmpty());
        model.deltaDecorations([], pairs);
        // Done together, a new mark would take over an old one's name, and go with it when the widget forgets that.
        model.deltaDecorations(
          [...pairs, ...emptied].map(({ id }) => id),
          [],
        );
      }
    });
    onDidType((typed) => {
      const model = widget.getModel();
      if (!model || !/^[\])}/]$/.test(typed)) return;
      const added = (widget.getSelections() ?? []).flatMap(
        (selection) => addedEnd(model, selection.getPosition(), typed) ?? [],
      );
      if (added.length === 0) return;
      // Undo takes back both at once.
      widget.popUndoStop();
      widget.executeEdits(
        "endOnce",
        added.map((range) => ({ range, text: null })),
      );
    });
  });
}
