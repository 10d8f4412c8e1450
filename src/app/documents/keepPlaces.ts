import type { editor, IPosition, ISelection } from "monaco-editor";
import { KeptPlaces } from "../../lib/keptParts.ts";
import type { CodeEditor } from "../codeEditor/loadCodeEditor.ts";

/**
 * Where the user types and looks, with the text in which that was: after others have taken lines away and brought them back,
 * as git does with a stash, the user is where they were.
 */
export interface Places {
  text: string;
  /** Where each selection begins, and where its caret is. */
  selections: [start: number, caret: number][];
  /** `top`: how far below the top of the view. */
  lineInSight: { offset: number; top: number } | null;
}

interface View {
  version: number;
  selections: ISelection[];
  scrollTop: number;
}
const viewOf = (widget: editor.ICodeEditor, model: editor.ITextModel): View => ({
  version: model.getVersionId(),
  selections: (widget.getSelections() ?? []).map(
    ({ selectionStartLineNumber, selectionStartColumn, positionLineNumber, positionColumn }) => ({
      selectionStartLineNumber,
      selectionStartColumn,
      positionLineNumber,
      positionColumn,
    }),
  ),
  scrollTop: widget.getScrollTop(),
});

/** How others' writing has left the views. Where that is no longer so, the user has gone elsewhere himself. */
const left = new WeakMap<editor.ICodeEditor, { model: editor.ITextModel; view: string; places: Places }>();

/** The line to which the user's eyes come back: that of the caret, else the first in sight. */
function lineInSight(widget: editor.ICodeEditor): number | undefined {
  const visible = widget.getVisibleRanges();
  const caret = widget.hasTextFocus() && widget.getPosition()?.lineNumber;
  const isCaretVisible = visible.some(
    ({ startLineNumber, endLineNumber }) => caret && startLineNumber <= caret && caret <= endLineNumber,
  );
  if (caret && isCaretVisible) return caret;
  // What comes in at the top of a file is to be seen there.
  return widget.getScrollTop() > 0 ? visible[0]?.startLineNumber : undefined;
}

export function placesIn(widget: editor.ICodeEditor, model: editor.ITextModel): Places {
  const view = viewOf(widget, model);
  const last = left.get(widget);
  if (last?.model === model && last.view === JSON.stringify(view)) return last.places;
  const offsetOf = (lineNumber: number, column: number) => model.getOffsetAt({ lineNumber, column });
  const line = lineInSight(widget);
  return {
    text: model.getValue(),
    selections: view.selections.map((selection) => [
      offsetOf(selection.selectionStartLineNumber, selection.selectionStartColumn),
      offsetOf(selection.positionLineNumber, selection.positionColumn),
    ]),
    lineInSight: line
      ? { offset: offsetOf(line, 1), top: widget.getTopForLineNumber(line) - view.scrollTop }
      : null,
  };
}

/** Where they are in the text by now. */
export function goToPlaces(widget: editor.ICodeEditor, model: editor.ITextModel, places: Places): void {
  const { text, selections, lineInSight } = places;
  const kept = new KeptPlaces(text, model.getValue());
  const positionOf = (offset: number): IPosition => model.getPositionAt(kept.placeOf(offset));
  if (selections.length > 0)
    widget.setSelections(
      selections.map((places) => {
        const [start, caret] = places.map(positionOf) as [IPosition, IPosition];
        return {
          selectionStartLineNumber: start.lineNumber,
          selectionStartColumn: start.column,
          positionLineNumber: caret.lineNumber,
          positionColumn: caret.column,
        };
      }),
    );
  if (!lineInSight) return;
  const { lineNumber } = positionOf(lineInSight.offset);
  widget.setScrollTop(widget.getTopForLineNumber(lineNumber) - lineInSight.top);
}

/** The user's carets, and the lines in view, stay in their place while `write` changes the text around them. */
export function keepPlaces(
  { getEditors }: CodeEditor["editor"],
  model: editor.ITextModel,
  write: () => void,
): void {
  const version = model.getVersionId();
  const views = getEditors()
    .filter((widget) => widget.getModel() === model)
    .map((widget) => ({ widget, places: placesIn(widget, model) }));
  write();
  if (model.getVersionId() === version) return;
  for (const { widget, places } of views) {
    goToPlaces(widget, model, places);
    left.set(widget, { model, view: JSON.stringify(viewOf(widget, model)), places });
  }
}
