/** The change of one file in its parts, each of which can be staged, unstaged or discarded alone. */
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

/**
 * A patch of one hunk and nothing else: that a file was also renamed, or made executable, stays as it is.
 * A file that is created or deleted has one hunk only.
 */
function patchOfHunk({ header, hunks }: FileHunks, index: number): string {
  const newName = /^\+\+\+ (.+)$/m.exec(header)?.[1] ?? "";
  const isRenamed = /^rename from /m.test(header);
  const oldName = newName.replace(/^("?)b\//, "$1a/");
  const names = [oldName, newName].map((name) => name.replace(/\t$/, "")).join(" ");
  const kept = isRenamed
    ? [`diff --git ${names}`, `--- ${oldName}`, `+++ ${newName}`]
    : header.split("\n").filter((line) => !/^(?:old|new) mode /.test(line));
  return [...kept, hunks[index], ""].join("\n");
}

export type HunkAction = "stage" | "unstage" | "discard";

const OPTIONS = {
  stage: { cached: true },
  unstage: { cached: true, reverse: true },
  discard: { reverse: true },
};

export async function applyHunk(
  file: FileHunks,
  index: number,
  action: HunkAction,
  root: string,
): Promise<GitActionResult> {
  const patch = patchOfHunk(file, index);
  // The bytes behind this sign are lost here, and would be lost in the file too.
  if (patch.includes("\ufffd")) {
    return {
      ok: false,
      output: "This part isn’t UTF-8 text, so only the whole file can be changed at once.",
    };
  }
  return applyPatch(patch, OPTIONS[action], root);
}
