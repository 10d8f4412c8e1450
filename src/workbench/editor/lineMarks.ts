import { lineDiff } from "../diff/lineDiff.ts";

export interface LineMark {
  kind: "added" | "modified" | "deleted";
  /** First and last line, from 1. */
  from: number;
  to: number;
}

export interface LineMarksRequest {
  baseline: string | null;
  text: string;
}

/** Where a text differs from an earlier one; without one all of it is new. */
export function lineMarks(baseline: string | null, text: string): LineMark[] {
  if (baseline === null) return [{ kind: "added", from: 1, to: text.split("\n").length }];
  if (baseline === text) return [];
  const marks: LineMark[] = [];
  let line = 1;
  for (const run of lineDiff(baseline, text)) {
    if (run.kind === "equal") {
      line += run.lines.length;
      continue;
    }
    const { removed, added } = run;
    const before = Math.max(1, line - 1);
    if (added.length === 0) marks.push({ kind: "deleted", from: before, to: before });
    else
      marks.push({
        kind: removed.length > 0 ? "modified" : "added",
        from: line,
        to: line + added.length - 1,
      });
    line += added.length;
  }
  return marks;
}
