import type { editor } from "monaco-editor";
import { type ConflictChoice, conflictPlaces, resolveConflictMarkers } from "./conflictMarkers.ts";

/** Changes only the marked places, all in one step for undo. `sides` have plain line ends. */
export function resolveInModel(
  model: editor.ITextModel,
  choice: ConflictChoice,
  sides: { ours: string; theirs: string; markSize: number },
): void {
  const last = choice === "current" ? sides.ours : sides.theirs;
  const edits = conflictPlaces(model.getValue(1), sides.markSize).map(([from, to]) => {
    // With the end of its last line, so that a place can vanish without an empty line.
    const range = model.validateRange({
      startLineNumber: from,
      startColumn: 1,
      endLineNumber: to + 1,
      endColumn: 1,
    });
    const text = resolveConflictMarkers(model.getValueInRange(range, 1), choice, sides);
    // The last mark has brought a line end that the file may not have had.
    const isEnd = to + 1 === model.getLineCount() && model.getLineLength(to + 1) === 0;
    return { range, text: isEnd && !last.endsWith("\n") ? text.replace(/\n$/, "") : text };
  });
  model.pushStackElement();
  model.pushEditOperations([], edits, () => null);
  model.pushStackElement();
}
