import { createTwoFilesPatch, FILE_HEADERS_ONLY } from "diff";
import { sameEnds } from "../../src/lib/lineHunks.ts";

const TIME_LIMIT_MS = 500;

/** One hunk over everything between the common beginning and end, for texts that take too long to compare. */
function coarseHunk(before: readonly string[], after: readonly string[]): string {
  const [start, end] = sameEnds(before, after);
  const removed = before.slice(start, before.length - end);
  const added = after.slice(start, after.length - end);
  // A side without lines is named by the line before it.
  const place = ({ length }: readonly string[]) => `${length > 0 ? start + 1 : start},${length}`;
  const header = `@@ -${place(removed)} +${place(added)} @@`;
  return [header, ...removed.map((line) => `-${line}`), ...added.map((line) => `+${line}`), ""].join("\n");
}

/** A change as unified diff text; null stands for no file. */
export function fileDiff(shown: string, before: string | null, after: string | null): string {
  const from = before === null ? "/dev/null" : `a/${shown}`;
  const to = after === null ? "/dev/null" : `b/${shown}`;
  const options = { context: 3, timeout: TIME_LIMIT_MS, headerOptions: FILE_HEADERS_ONLY };
  return (
    createTwoFilesPatch(from, to, before ?? "", after ?? "", undefined, undefined, options) ??
    `--- ${from}\n+++ ${to}\n${coarseHunk((before ?? "").split("\n"), (after ?? "").split("\n"))}`
  );
}
