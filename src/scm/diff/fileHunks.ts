/** The change of one file in its parts, each of which can be staged, unstaged or discarded alone. */
import { getFileDiff, getStagedFileDiff } from "../../services/git/diff.ts";
import type { GitActionResult } from "../../services/git/run.ts";
import { applyPatch } from "../../services/git/staging.ts";

export interface FileHunks {
  /** What stands before the first hunk. */
  header: string;
  /** The text of each, from its "@@" line on. */
  hunks: string[];
}

export function splitDiffHunks(diff: string): FileHunks {
  const [header = "", ...hunks] = diff.replace(/\n$/, "").split(/^(?=@@)/m);
  const withoutEnd = (text: string) => text.replace(/\n$/, "");
  return hunks.length ? { header: withoutEnd(header), hunks: hunks.map(withoutEnd) } : { header: "", hunks };
}

/** git writes a file in conflict with the signs of both sides, which no patch can hold. */
export const canApplyHunks = ({ header }: FileHunks): boolean => !/^diff --(?:cc|combined) /m.test(header);

export type HunkAction = "stage" | "unstage" | "discard";

const OPTIONS = {
  stage: { cached: true },
  unstage: { cached: true, reverse: true },
  discard: { reverse: true },
};

interface HunkPlace {
  /** Number and count of its lines in the old and the new text. */
  old: [start: number, count: number];
  next: [start: number, count: number];
  /** All behind the numbers. */
  body: string;
}

function placeOf(hunk: string): HunkPlace {
  const [line, oldStart, oldCount = 1, start, count = 1] =
    /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@.*/.exec(hunk) ?? [];
  return {
    old: [Number(oldStart), Number(oldCount)],
    next: [Number(start), Number(count)],
    body: hunk.slice(line?.length),
  };
}

/**
 * git looks for the lines from the number on that they will have, and takes the nearest that fit. So both sides get the
 * number that holds when no other hunk is applied. A side without lines is named by the line before it.
 */
function aloneAt(hunk: string, action: HunkAction): string {
  const { old, next, body } = placeOf(hunk);
  const [start, count] = action === "stage" ? old : next;
  const first = count === 0 ? start + 1 : start;
  const range = ([, lines]: [number, number]) => `${lines === 0 ? first - 1 : first},${lines}`;
  return `@@ -${range(old)} +${range(next)} @@${body}`;
}

/**
 * A patch of one hunk and nothing else: that a file was also renamed, or made executable, stays as it is.
 * A file that is created or deleted has one hunk only.
 */
function patchOfHunk(header: string, hunk: string, action: HunkAction): string {
  const newName = /^\+\+\+ (.+)$/m.exec(header)?.[1] ?? "";
  const isRenamed = /^rename from /m.test(header);
  const oldName = newName.replace(/^("?)b\//, "$1a/");
  const names = [oldName, newName].map((name) => name.replace(/\t$/, "")).join(" ");
  const kept = isRenamed
    ? [`diff --git ${names}`, `--- ${oldName}`, `+++ ${newName}`]
    : header.split("\n").filter((line) => !/^(?:old|new) mode /.test(line));
  return [...kept, aloneAt(hunk, action), ""].join("\n");
}

/** The hunk as it is now: where others were staged since, the side that stays tells which it is. */
function findAgain({ hunks }: FileHunks, shown: string, action: HunkAction): string | undefined {
  const side = action === "stage" ? "next" : "old";
  const wanted = placeOf(shown);
  return hunks.find((hunk) => {
    const place = placeOf(hunk);
    return place.body === wanted.body && place[side][0] === wanted[side][0];
  });
}

/** `shown`: the change of the file as the user has seen it. */
export async function applyHunk(
  path: string,
  shown: FileHunks,
  index: number,
  action: HunkAction,
  root: string,
): Promise<GitActionResult> {
  const read = action === "unstage" ? getStagedFileDiff : getFileDiff;
  const present = splitDiffHunks(await read(path, root));
  const hunk = findAgain(present, shown.hunks[index] ?? "", action);
  if (!hunk) return { ok: false, output: "This part has changed since it was shown. Look at it again." };
  const patch = patchOfHunk(present.header, hunk, action);
  // The bytes behind this sign are lost here, and would be lost in the file too.
  if (patch.includes("\ufffd")) {
    return {
      ok: false,
      output:
        "This part isn’t text in an encoding that is known here, so only the whole file can be changed at once.",
    };
  }
  return applyPatch(path, patch, OPTIONS[action], root);
}
