import { changedPath, changeLabel } from "./paths.ts";

export type GitOperation = "rebase" | "merge" | "cherry-pick" | "revert";
const OPERATIONS: readonly string[] = ["rebase", "merge", "cherry-pick", "revert"] satisfies GitOperation[];

export interface FileChange {
  /** Two letters: in the index, then in the work tree. */
  status: string;
  /** Relative to the root; "old -> new" for a rename. `changedPath` gives the file's name. */
  path: string;
  additions?: number;
  deletions?: number;
}
export interface GitStatus {
  branch: string;
  ahead: number;
  behind: number;
  changes: FileChange[];
  isRepo: boolean;
  additions: number;
  deletions: number;
  upstream: string;
  /** There is no commit yet. */
  isUnborn?: true;
  /** What the branch followed was deleted on the server. */
  isGone?: true;
  hasConflicts: boolean;
  operation: GitOperation | null;
}
export type LineCounts = Record<string, { additions: number; deletions: number }>;

export const NOT_A_REPOSITORY: Readonly<GitStatus> = {
  branch: "",
  ahead: 0,
  behind: 0,
  changes: [],
  isRepo: false,
  additions: 0,
  deletions: 0,
  upstream: "",
  hasConflicts: false,
  operation: null,
};

export function parseStatusCode(code: string): { untracked: boolean; staged: boolean; unstaged: boolean } {
  const untracked = code === "??";
  const isSet = (letter = " ") => letter !== " " && letter !== "?";
  return { untracked, staged: !untracked && isSet(code[0]), unstaged: untracked || isSet(code[1]) };
}

const isConflict = (code: string) => code === "AA" || code === "DD" || code.includes("U");

export function parseOperation(text: string): GitOperation | null {
  const word = text.trim();
  return OPERATIONS.includes(word) ? (word as GitOperation) : null;
}

/** "main...origin/main [ahead 2, behind 1]" */
function parseBranchHeader(header: string): Partial<GitStatus> {
  const [name = "", upstream = ""] = header.replace(/^No commits yet on /, "").split("...", 2);
  const count = (word: string) => Number(new RegExp(`${word} (\\d+)`).exec(header)?.[1] ?? 0);
  const isUnborn = header.startsWith("No commits yet");
  // Nothing tells what is pushed, as where nothing was.
  const isAway = header.endsWith(" [gone]");
  // git adds "remotes/" where a tag, or a branch here, has the same name.
  const [followed = ""] = upstream.replace(/^remotes\//, "").split(" ", 1);
  return {
    branch: name.split(" ", 1)[0] ?? "",
    upstream: isAway ? "" : followed,
    ...(isUnborn && { isUnborn }),
    ...(isAway && !isUnborn && { isGone: true }),
    ahead: count("ahead"),
    behind: count("behind"),
  };
}

/**
 * `lines`: what `git status --short --branch` prints. `unpushed`: commits that wait for a push, where the upstream
 * doesn't tell.
 */
export function parseStatus(
  lines: string,
  counts: LineCounts,
  operation: GitOperation | null,
  unpushed?: number,
): GitStatus {
  const status: GitStatus = { ...NOT_A_REPOSITORY, changes: [], isRepo: true, operation };
  for (const line of lines.split("\n")) {
    if (line.startsWith("## ")) Object.assign(status, parseBranchHeader(line.slice(3)));
    const [, code = "", printed] = /^([ MTADRCU?][ MTADRCUm?]) (.+)$/s.exec(line) ?? [];
    if (!printed || code === "  ") continue;
    const known = counts[changedPath(printed)];
    // "m" and "?" tell what kind of change a submodule has; elsewhere it is simply modified.
    const letters = code === "??" ? code : code.replace(/[m?]$/, "M");
    status.changes.push({ status: letters, path: changeLabel(printed), ...known });
    status.additions += known?.additions ?? 0;
    status.deletions += known?.deletions ?? 0;
    status.hasConflicts ||= isConflict(letters);
  }
  status.ahead = unpushed ?? status.ahead;
  return status;
}

/** Output of `git diff --numstat -z`, whose paths begin at the repository's top: `prefix` leads to the root. */
export function parseNumstat(output: string, prefix: string): LineCounts {
  const counts: LineCounts = {};
  const fields = output.split("\0");
  while (fields.length) {
    const [, added, deleted, plain] = /^(\d+|-)\t(\d+|-)\t(.*)$/s.exec(fields.shift() ?? "") ?? [];
    if (plain === undefined) continue;
    // A rename has an empty name here, and its old and new name as fields of their own.
    const path = plain || fields.splice(0, 2)[1];
    // Binary files have "-" for both numbers.
    if (path) {
      counts[relativeToPrefix(path, prefix)] = {
        additions: Number(added) || 0,
        deletions: Number(deleted) || 0,
      };
    }
  }
  return counts;
}

/** With `prefix` "packages/app/", "packages/app/a.ts" is "a.ts" and "packages/b.ts" is "../b.ts". */
function relativeToPrefix(path: string, prefix: string): string {
  const from = prefix.split("/").filter(Boolean);
  const to = path.split("/");
  const differs = from.findIndex((segment, index) => segment !== to[index]);
  const shared = differs === -1 ? from.length : differs;
  return "../".repeat(from.length - shared) + to.slice(shared).join("/");
}
