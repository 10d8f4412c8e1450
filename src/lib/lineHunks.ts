import { diffArrays } from "diff";
import { commonLines } from "./commonLines.ts";

/** Lines from `start` up to `end` of the text before, and what stands there afterwards. */
export interface Hunk {
  start: number;
  end: number;
  lines: readonly string[];
}

const TIME_LIMIT_MS = 1000;

function addHunks(hunks: Hunk[], before: readonly string[], after: readonly string[], offset: number): void {
  const parts = diffArrays([...before], [...after], { timeout: TIME_LIMIT_MS });
  if (!parts) {
    hunks.push({ start: offset, end: offset + before.length, lines: after });
    return;
  }
  let at = offset;
  let isOpen = false;
  for (const { added, removed, value } of parts) {
    if (added || removed) {
      if (!isOpen) hunks.push({ start: at, end: at, lines: [] });
      const hunk = hunks.at(-1) as Hunk;
      if (added) hunk.lines = [...hunk.lines, ...value];
      else hunk.end += value.length;
    }
    isOpen = Boolean(added || removed);
    if (!added) at += value.length;
  }
}

/** What differs. Lines that both texts have once, such as the names of blocks, tell which parts belong together. */
export function hunksBetween(before: readonly string[], after: readonly string[]): Hunk[] {
  const hunks: Hunk[] = [];
  let [from, to] = [0, 0];
  for (const [old, next] of [...commonLines(before, after), [before.length, after.length] as const]) {
    if (from < old || to < next) addHunks(hunks, before.slice(from, old), after.slice(to, next), from);
    [from, to] = [old + 1, next + 1];
  }
  return hunks;
}
