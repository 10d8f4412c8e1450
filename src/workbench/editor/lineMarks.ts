import { diffArrays } from "diff";

export interface LineMark {
  kind: "added" | "modified" | "deleted";
  /** First and last line, from 1. */
  from: number;
  to: number;
}

/** More changes than that are shown as one. */
const MAX_EDITS = 4000;
const linesOf = (text: string) => text.split(/\r?\n/);

/** Where a text differs from an earlier one; without one all of it is new. */
export function lineMarks(baseline: string | null, text: string): LineMark[] {
  const lines = linesOf(text);
  if (baseline === null) return [{ kind: "added", from: 1, to: lines.length }];
  if (baseline === text) return [];
  const parts = diffArrays(linesOf(baseline), lines, { maxEditLength: MAX_EDITS });
  if (!parts) return [{ kind: "modified", from: 1, to: lines.length }];
  const marks: LineMark[] = [];
  let line = 1;
  parts.forEach((part, index) => {
    const { length } = part.value;
    if (part.removed) {
      if (!parts[index + 1]?.added)
        marks.push({ kind: "deleted", from: Math.max(1, line - 1), to: Math.max(1, line - 1) });
      return;
    }
    if (part.added) {
      const kind = parts[index - 1]?.removed ? "modified" : "added";
      marks.push({ kind, from: line, to: line + length - 1 });
    }
    line += length;
  });
  return marks;
}
