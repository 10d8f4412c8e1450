/** Shell text that lists a project's files with ripgrep, in few processes for the whole tree. */

import { OFFLINE_GIT } from "./offlineGit.ts";

export const SKIPPED_FOLDERS: ReadonlySet<string> = new Set([
  "node_modules",
  ".git",
  "dist",
  "build",
  "target",
  ".next",
  ".venv",
  "__pycache__",
]);
export const MAX_DEPTH = 12;

const SKIP_OPTIONS = [...SKIPPED_FOLDERS].map((name) => `-g '!${name}/'`).join(" ");

const LIST = `command -v rg >/dev/null || exit 127
export LC_ALL=C
list() {
  rg --files --hidden --no-messages --max-depth ${MAX_DEPTH + 1} -g '!.git' -g '!.tarnwick/worktrees/' ${SKIP_OPTIONS} "$@"
}`;

/** Without what git ignores. Shallow paths first, so that a list that is cut shows a large project's outline. */
export const LIST_OWN_FILES = `${LIST}
list | awk -F/ '{ print NF "\\t" $0 }' | sort -k1,1n -k2 | cut -f2-`;

/** Some projects keep a "build" or "target" of their own in git. */
const TRACKED_THERE = `GIT_ALLOW_PROTOCOL=${OFFLINE_GIT.GIT_ALLOW_PROTOCOL} git -c core.fsmonitor=false -c core.quotePath=false ls-files -- ${[
  ...SKIPPED_FOLDERS,
]
  .filter((name) => name !== "node_modules" && name !== ".git")
  .map((name) => `':(glob)**/${name}/**'`)
  .join(" ")} 2>/dev/null`;

/** Far more than anybody searches, and what one answer can hold. */
const MAX_ROWS = 1_000_000;

/**
 * Both lists are made at once, and each file is told once. Agents' own copies of the project aren't part of it.
 * For `readAllFiles`.
 */
export const LIST_ALL_FILES = `${LIST}
{ list; ${TRACKED_THERE}; } | sort -u | {
  list --no-ignore | sort | comm /dev/fd/3 -
} 3<&0 | head -n ${MAX_ROWS}`;

/** By name: the project's own files, and those that git ignores. "comm" sets the latter off by one tab. */
export function readAllFiles(output: string): { own: string[]; ignored: string[] } {
  const own: string[] = [];
  const ignored: string[] = [];
  for (const row of output.split("\n")) {
    if (/^\t(?!\t)/.test(row)) ignored.push(row.slice(1));
    else if (row) own.push(row.replace(/^\t\t/, ""));
  }
  return { own, ignored };
}
