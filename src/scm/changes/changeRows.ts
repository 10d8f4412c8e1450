import { changedPath, changedPaths } from "../../services/git/paths.ts";
import { type FileChange, parseStatusCode } from "../../services/git/status.ts";

/** A file in conflict stands with the conflicts until it is resolved: it is neither staged nor plainly changed. */
const isConflict = ({ status }: FileChange) => /U|AA|DD/.test(status);

/** A file can be in both lists, with the staged part of its changes and with the rest. */
export function splitChanges(changes: readonly FileChange[]): {
  staged: FileChange[];
  unstaged: FileChange[];
} {
  const settled = changes.filter((change) => !isConflict(change));
  return {
    staged: settled.filter(({ status }) => parseStatusCode(status).staged),
    unstaged: settled.filter(({ status }) => parseStatusCode(status).unstaged),
  };
}

export const conflictedFiles = (changes: readonly FileChange[]): string[] =>
  changes.filter(isConflict).map(({ path }) => changedPath(path));

/** A file in both lists may be changed in one and deleted in the other. */
export const scmStatusLetter = (status: string, staged: boolean): string =>
  status === "??" ? "U" : (status[staged ? 0 : 1] ?? "•");

const LETTER_NAMES: Record<string, string> = {
  M: "Modified",
  A: "Added",
  D: "Deleted",
  R: "Renamed",
  U: "Untracked",
};
export const statusName = (letter: string): string => LETTER_NAMES[letter] ?? letter;

/** The rule that ignores exactly this file: names may hold what rules understand as patterns. */
export const ignoreRuleFor = (path: string): string =>
  changedPath(path)
    .replace(/[\\*?[\]]/g, "\\$&")
    .replace(/^[#!]/, "\\$&")
    .replace(/ $/, "\\ ");

export const oldPathOf = (path: string): string | undefined => {
  const names = changedPaths(path);
  return names.length > 1 ? names[0] : undefined;
};
