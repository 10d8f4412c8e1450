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

/** Shallow paths first, so that a list that is cut shows a large project's outline. */
const LIST = `command -v rg >/dev/null || exit 127
list() {
  rg --files --hidden --no-messages --max-depth ${MAX_DEPTH + 1} -g '!.git' -g '!.tarnwick/worktrees/' ${SKIP_OPTIONS} "$@" |
    awk -F/ '{ print NF "\\t" $0 }' | LC_ALL=C sort -k1,1n -k2 | cut -f2-
}`;

/** Without what git ignores. */
export const LIST_OWN_FILES = `${LIST}
list`;

/** Some projects keep a "build" or "target" of their own in git. */
const TRACKED_THERE = `GIT_ALLOW_PROTOCOL=${OFFLINE_GIT.GIT_ALLOW_PROTOCOL} git -c core.fsmonitor=false -c core.quotePath=false ls-files -- ${[
  ...SKIPPED_FOLDERS,
]
  .filter((name) => name !== "node_modules" && name !== ".git")
  .map((name) => `':(glob)**/${name}/**'`)
  .join(" ")} 2>/dev/null`;

/** What git ignores comes last. Agents' own copies of the project aren't part of it. */
export const listAllScript = (limit: number): string => `${LIST}
known=$({ list; ${TRACKED_THERE}; } | head -n ${limit})
printf '%s\\n' "$known"
[ "$(printf '%s\\n' "$known" | wc -l)" -ge ${limit} ] || list --no-ignore`;
