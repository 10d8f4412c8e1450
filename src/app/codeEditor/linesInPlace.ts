import type { editor } from "monaco-editor";
import type { CodeEditor } from "./loadCodeEditor.ts";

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

/** What the user looks at stays in its place on the screen while `write` changes lines above it. */
export function keepLinesInPlace<T>(
  { getEditors, TrackedRangeStickiness }: CodeEditor["editor"],
  model: editor.ITextModel,
  write: () => T,
): T {
  const stickiness = TrackedRangeStickiness.GrowsOnlyWhenTypingAfter;
  const views = getEditors().flatMap((widget) => {
    const line = widget.getModel() === model && lineInSight(widget);
    if (!line) return [];
    const range = {
      startLineNumber: line,
      startColumn: 1,
      endLineNumber: line,
      endColumn: model.getLineMaxColumn(line),
    };
    const top = widget.getTopForLineNumber(line);
    return [{ widget, top, place: widget.createDecorationsCollection([{ range, options: { stickiness } }]) }];
  });
  const written = write();
  for (const { widget, top, place } of views) {
    const [range] = place.getRanges();
    place.clear();
    const moved = range ? widget.getTopForLineNumber(range.startLineNumber) - top : 0;
    if (moved) widget.setScrollTop(widget.getScrollTop() + moved);
  }
  return written;
}
