import { baseName } from "../../lib/paths.ts";
import { shareRunning } from "../../lib/recentAnswers.ts";
import { onWorkspaceChanged } from "../workspace/changes.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";
import { changedPath, changedPaths, quotePath } from "./paths.ts";
import { onGitAction, readGit, runLook, runQuery } from "./run.ts";
import {
  type GitOperation,
  type GitStatus,
  type LineCounts,
  NOT_A_REPOSITORY,
  parseNumstat,
  parseOperation,
  parseStatus,
} from "./statusParser.ts";
import { NUMSTAT, QUICK_STATUS_SCRIPT, SECTION, STATUS_SCRIPT, withQuotedNames } from "./statusScript.ts";

export {
  type FileChange,
  type GitOperation,
  type GitStatus,
  type LineCounts,
  parseStatusCode,
} from "./statusParser.ts";

/** A later line for a file replaces its 0. */
function parseUntrackedCounts(output: string): LineCounts {
  const counts: LineCounts = {};
  for (const line of output.split("\n")) {
    const [, lines, path] = /^(\d+)\t\.\/(.+)$/.exec(line) ?? [];
    if (path) counts[path] = { additions: Number(lines), deletions: 0 };
  }
  return counts;
}

/** Several views ask at once after each change. */
const statuses = shareRunning(readStatus);
onGitAction(statuses.forget);
onWorkspaceChanged(statuses.forget);

export const getGitStatus = (root?: string): Promise<GitStatus> => statuses.get(root || getWorkspaceRoot());

/** What has changed since `before`, with the lines as they were counted then: counting takes most of the time. */
export async function getQuickStatus(root: string, before: GitStatus): Promise<GitStatus | null> {
  const output = await askStatus(QUICK_STATUS_SCRIPT, root);
  if (output === null) return null;
  const [place = "", lines = ""] = output.split(SECTION);
  const counts: LineCounts = {};
  for (const { path, additions, deletions = 0 } of before.changes)
    if (additions !== undefined) counts[changedPath(path)] = { additions, deletions };
  return parseStatus(lines, counts, ...readPlace(place));
}

function readPlace(place: string): [GitOperation | null, number | undefined] {
  const [, operation = "", unpushed] = place.split("\n");
  return [parseOperation(operation), unpushed ? Number(unpushed) : undefined];
}

async function askStatus(script: string, root: string): Promise<string | null> {
  const output = await runQuery(script, root);
  // A name that isn't UTF-8 has lost letters on its way.
  return output?.includes("\ufffd") ? runQuery(withQuotedNames(script), root) : output;
}

async function readStatus(root: string): Promise<GitStatus> {
  const output = await askStatus(STATUS_SCRIPT, root);
  if (output === null) return { ...NOT_A_REPOSITORY, changes: [] };
  const [place = "", lines = "", untracked = "", numstat = ""] = output.split(SECTION);
  const [prefix = ""] = place.split("\n", 1);
  const counts = { ...parseUntrackedCounts(untracked), ...parseNumstat(numstat, prefix) };
  return parseStatus(lines, counts, ...readPlace(place));
}

/** Changed lines against the last commit, by path relative to the root. */
export async function getNumstat(root?: string): Promise<LineCounts> {
  const output = await runQuery(
    `git rev-parse --show-prefix 2>/dev/null && git ${NUMSTAT} 2>/dev/null`,
    root,
  );
  if (output === null) return {};
  const end = output.indexOf("\n");
  return parseNumstat(output.slice(end + 1), output.slice(0, end));
}

/** Of files that are staged in part: what is staged of them, and what isn't. */
export async function getPartCounts(
  paths: readonly string[],
  root?: string,
): Promise<{ staged: LineCounts; unstaged: LineCounts }> {
  const numstat = "git --literal-pathspecs diff --numstat -z -M";
  // Without its old name, a renamed file counts as a new one.
  const names = paths.flatMap(changedPaths).map(quotePath).join(" ");
  const parts = ["git rev-parse --show-prefix", `${numstat} --cached -- ${names}`, `${numstat} -- ${names}`];
  const output = (await runQuery(parts.join(" && printf '\\036' && "), root)) ?? "";
  const [prefix = "", staged = "", unstaged = ""] = output.split(SECTION);
  return {
    staged: parseNumstat(staged, prefix.trimEnd()),
    unstaged: parseNumstat(unstaged, prefix.trimEnd()),
  };
}

export async function isInsideWorkTree(root?: string): Promise<boolean> {
  return (await readGit("rev-parse --is-inside-work-tree", root))?.trim() === "true";
}

export async function hasCommits(root?: string): Promise<boolean> {
  return Boolean((await readGit("rev-parse --verify HEAD", root))?.trim());
}

export async function getRepoName(root?: string): Promise<string> {
  return baseName((await readGit("rev-parse --show-toplevel", root))?.trim() ?? "") || "repo";
}

/** Null where there simply is no repository yet; else what git says, or "" when it says nothing. */
export async function whyNoRepository(root: string): Promise<string | null> {
  const { code, stderr } = await runLook("LC_ALL=C git status --short >/dev/null", root);
  if (/not a git repository/i.test(stderr)) return null;
  return code === 0 ? "" : stderr.trim();
}
