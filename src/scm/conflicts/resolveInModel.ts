import type { editor } from "monaco-editor";
import { type ConflictChoice, linesToDrop } from "./conflictMarkers.ts";

/** Only takes lines away, all in one step for undo: what stays keeps its own line ends. `sides` have plain ones. */
export function resolveInModel(
  model: editor.ITextModel,
  choice: ConflictChoice,
  sides: { ours: string; theirs: string; markSize: number },
): void {
  const last = choice === "current" ? sides.ours : sides.theirs;
  const runs: { from: number; to: number }[] = [];
  for (const index of linesToDrop(model.getValue(1), choice, sides)) {
    const run = runs.at(-1);
    if (run?.to === index) run.to++;
    else runs.push({ from: index + 1, to: index + 1 });
  }
  const edits = runs.map(({ from, to }) => {
    // The last mark has brought a line end that the file may not have had.
    const isEnd = to + 1 === model.getLineCount() && model.getLineLength(to + 1) === 0;
    const takesEndBefore = isEnd && from > 1 && !last.endsWith("\n");
    const range = model.validateRange({
      startLineNumber: takesEndBefore ? from - 1 : from,
      startColumn: takesEndBefore ? Number.MAX_SAFE_INTEGER : 1,
      endLineNumber: to + 1,
      endColumn: 1,
    });
    return { range, text: "" };
  });
  model.pushStackElement();
  model.pushEditOperations([], edits, () => null);
  model.pushStackElement();
}
