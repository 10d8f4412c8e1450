import type { LineDiffOp } from "../diff/lineDiff.ts";

export type HunkState = "pending" | "accepted" | "rejected";

export interface ReviewHunk {
  /** Place among the changes. */
  index: number;
  state: HunkState;
  /** First of its lines in the review's text, from 1. */
  startLine: number;
  /** Lines that it shows there: the old ones when it is rejected. */
  lineCount: number;
  removed: readonly string[];
}

interface ReviewText {
  text: string;
  hunks: ReviewHunk[];
}

/** What a file becomes with what was decided so far; open decisions show the proposal. */
export function composeReview(runs: readonly LineDiffOp[], states: readonly HunkState[]): ReviewText {
  const lines: string[] = [];
  const hunks: ReviewHunk[] = [];
  const add = (more: readonly string[]) => {
    for (const line of more) lines.push(line);
  };
  for (const run of runs) {
    if (run.kind === "equal") {
      add(run.lines);
      continue;
    }
    const index = hunks.length;
    const state = states[index] ?? "pending";
    const shown = state === "rejected" ? run.removed : run.added;
    hunks.push({
      index,
      state,
      startLine: lines.length + 1,
      lineCount: shown.length,
      removed: run.removed,
    });
    add(shown);
  }
  return { text: lines.join("\n"), hunks };
}
