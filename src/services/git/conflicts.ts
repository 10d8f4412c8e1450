/** Merges, rebases and the like that stopped at a conflict. */
import { keepOwnChanges } from "./keepOwnChanges.ts";
import { changedPath, quotePath } from "./paths.ts";
import {
  type GitActionResult,
  readGit,
  runAction,
  runGit,
  runGitOnPaths,
  runGitOnTopPaths,
  runQuery,
} from "./run.ts";
import type { GitOperation } from "./statusParser.ts";
import { listUnstaged, sortWaitingFiles } from "./waiting.ts";

export interface ConflictVersions {
  base: string;
  ours: string;
  theirs: string;
}

export async function listConflictedFiles(root?: string): Promise<string[]> {
  const output = await readGit("diff --name-only --relative -z --diff-filter=U", root);
  return (output ?? "").split("\0").filter(Boolean);
}

export async function getConflictVersions(path: string, root?: string): Promise<ConflictVersions> {
  const [base = "", ours = "", theirs = ""] = await Promise.all(
    [1, 2, 3].map(async (stage) => {
      return (await readGit(`show :${stage}:./${quotePath(changedPath(path))}`, root)) ?? "";
    }),
  );
  return { base, ours, theirs };
}

/** Whether a file in conflict is as git left it; null where git hasn't noted that. */
export async function isAsMerged(path: string, root?: string): Promise<boolean | null> {
  const file = quotePath(changedPath(path));
  const output = await runQuery(
    `git rev-parse -q --verify AUTO_MERGE:./${file} && git hash-object -- ${file}`,
    root,
  );
  const [noted, present] = (output ?? "").split("\n");
  return noted && present ? noted === present : null;
}

export const markResolved = (path: string, root?: string): Promise<GitActionResult> =>
  runGitOnPaths("add", [changedPath(path)], root);

/** A side that has deleted the file is taken by deleting it. */
export async function resolveConflictWithSide(
  path: string,
  side: "ours" | "theirs",
  root?: string,
): Promise<GitActionResult> {
  const file = quotePath(changedPath(path));
  const versions = await readGit(`--literal-pathspecs ls-files --unmerged -- ${file}`, root);
  const hasVersion = new RegExp(`^\\d+ \\w+ ${side === "ours" ? 2 : 3}\t`, "m").test(versions ?? "");
  if (versions && !hasVersion) return runGitOnPaths("rm -qf", [changedPath(path)], root);
  const taken = await runGitOnPaths(`checkout --${side}`, [changedPath(path)], root);
  if (!taken.ok) return taken;
  const { ok, output } = await markResolved(path, root);
  return { ok, output: taken.output + output };
}

/** The messages are ready; no editor may ask for them. */
const continueWith = (args: string, root?: string) => runAction(`GIT_EDITOR=true git ${args} 2>&1`, root);

/**
 * git resets what is staged, whoever it is by, and keeps or stumbles over what isn't. So exactly the operation's
 * own files are staged first.
 */
async function leave(
  operation: GitOperation,
  way: "--abort" | "--skip",
  root?: string,
): Promise<GitActionResult> {
  const { leftOut, foreign } = await sortWaitingFiles(operation, root);
  const unstaged = await runGitOnTopPaths("reset -q", foreign, root);
  const staged = unstaged.ok ? await runGitOnTopPaths("add -A", leftOut, root) : unstaged;
  if (!staged.ok) return staged;
  const act = () => runGit(`${operation} ${way}`, root);
  // Only a rebase resets all other files as well.
  return operation === "rebase" ? keepOwnChanges(await listUnstaged(root), root, act) : act();
}

export const abortMerge = (root?: string): Promise<GitActionResult> => leave("merge", "--abort", root);
export const continueMerge = (root?: string): Promise<GitActionResult> =>
  continueWith("commit --no-edit", root);
export const abortRebase = (root?: string): Promise<GitActionResult> => leave("rebase", "--abort", root);
export const continueRebase = (root?: string): Promise<GitActionResult> =>
  continueWith("rebase --continue", root);

export type PickOperation = "cherry-pick" | "revert";
export const abortOperation = (operation: PickOperation, root?: string): Promise<GitActionResult> =>
  leave(operation, "--abort", root);
/** Goes on without the commit that is being applied, or of which nothing is left. */
export const skipOperation = (operation: PickOperation | "rebase", root?: string): Promise<GitActionResult> =>
  leave(operation, "--skip", root);
export const continueOperation = (operation: PickOperation, root?: string): Promise<GitActionResult> =>
  continueWith(`${operation} --continue`, root);
