import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { branchRef, shortRef } from "./branchNames.ts";
import { listWrittenInMerges } from "./ownMerges.ts";
import { getHomeBranch, nameWithRemote, splitRemoteBranch } from "./remotes.ts";
import { type GitActionResult, readGit, runAction, runGit, runGitOnRef, runQuery } from "./run.ts";
import { getGitStatus } from "./status.ts";
import { unlessWaiting } from "./waiting.ts";

export interface BranchList {
  local: string[];
  remote: string[];
  current: string;
}

/** Without the prefix of `folder`, and without names that only point at another branch, as "origin/HEAD" does. */
async function readNames(folder: string, root?: string): Promise<string[]> {
  const format = "--format='%(if)%(symref)%(then)%(else)%(refname:lstrip=2)%(end)'";
  const output = await readGit(`for-each-ref ${format} ${folder}`, root);
  return (output ?? "").split("\n").filter(Boolean);
}

export const listLocalBranches = (root?: string): Promise<string[]> => readNames("refs/heads", root);
export const listRemoteBranches = (root?: string): Promise<string[]> => readNames("refs/remotes", root);

export async function listBranches(root?: string): Promise<BranchList> {
  const [local, remote, { branch }] = await Promise.all([
    listLocalBranches(root),
    listRemoteBranches(root),
    getGitStatus(root),
  ]);
  return { local, remote, current: branch };
}

export const createBranch = (name: string, root?: string): Promise<GitActionResult> =>
  unlessWaiting(root, () => runGitOnRef("checkout -b", name, root));

/** Where the work tree stands: a branch, perhaps without a commit yet, or the commit of a detached HEAD. */
const readHead = async (root?: string): Promise<string> =>
  ((await runQuery("git symbolic-ref -q HEAD || git rev-parse HEAD", root)) ?? "").trim();

/** Commits on a new branch. Where that fails, all is as it was before, so that another try begins there too. */
export async function onNewBranch<T extends { ok: boolean }>(
  name: string,
  root: string | undefined,
  commit: () => Promise<T>,
): Promise<T | GitActionResult> {
  const before = await readHead(root);
  // By the user's settings it might follow the branch it begins at, and be pushed into that.
  const created = await unlessWaiting(root, () => runGitOnRef("checkout --no-track -b", name, root));
  if (!created.ok) return created;
  const result = await commit();
  if (result.ok || !before) return result;
  const back = before.startsWith("refs/") ? "symbolic-ref HEAD" : "update-ref --no-deref HEAD";
  await runAction(
    `git ${back} ${quoteShellArg(before)} 2>&1 && git branch -D ${quoteShellArg(name)} 2>&1`,
    root,
  );
  return result;
}

/** The branch that pull requests go into, unless the user chooses another. */
export const chooseBaseBranch = (branches: readonly string[]): string | undefined =>
  ["main", "master"].find((name) => branches.includes(name)) ?? branches[0];
export const getBaseBranch = async (root?: string): Promise<string | undefined> =>
  (await getHomeBranch(root)) || chooseBaseBranch(await listLocalBranches(root));

/** Where the branch is gone by now, a folder of its name keeps its changes. */
export const checkoutBranch = (name: string, root?: string): Promise<GitActionResult> =>
  unlessWaiting(root, () => runGitOnRef("checkout", name, root, " --"));

/**
 * Switches to the local branch of a remote one, such as "origin/feature", and makes it when there is none. Where that
 * name follows another remote, the new branch is called after both.
 */
export async function checkoutRemoteBranch(remoteBranch: string, root?: string): Promise<GitActionResult> {
  const { remote, branch } = await splitRemoteBranch(remoteBranch, root);
  if (branch.startsWith("-") || remoteBranch.startsWith("-")) return runGitOnRef("checkout", branch, root);
  const script = `wanted=${quoteShellArg(`refs/remotes/${remoteBranch}`)}
name=${quoteShellArg(branch)}
followed=$(git rev-parse --symbolic-full-name "$name@{upstream}" 2>/dev/null)
if [ "$followed" ] && [ "$followed" != "$wanted" ]; then name=${quoteShellArg(nameWithRemote(remote, branch))}; fi
if git show-ref -q --verify "refs/heads/$name"; then git checkout "$name" -- 2>&1
else git checkout -b "$name" --track "$wanted" 2>&1; fi`;
  return unlessWaiting(root, () => runAction(script, root));
}

export const renameBranch = (newName: string, oldName = "", root?: string): Promise<GitActionResult> =>
  oldName
    ? runGitOnRef("branch -m", oldName, root, ` ${quoteShellArg(newName)}`)
    : runGitOnRef("branch -m", newName, root);
export const deleteBranch = (name: string, force = false, root?: string): Promise<GitActionResult> =>
  runGitOnRef(`branch ${force ? "-D" : "-d"}`, name, root);
/** A merge that brings nothing tells why, as where the branch itself lags behind the remote's. */
export async function mergeBranch(branch: string, root?: string): Promise<GitActionResult> {
  const merged = await unlessWaiting(root, () => runGit(`merge -- ${shortRef(branch)}`, root));
  if (!merged.ok || !/^Already up[- ]to[- ]date/m.test(merged.output)) return merged;
  const followed = await readGit(
    `for-each-ref --format='%(upstream:short) %(upstream:track,nobracket)' ${quoteShellArg(branchRef(branch))}`,
    root,
  );
  const [, upstream, behind] = /^(\S+) .*behind (\d+)/.exec(followed ?? "") ?? [];
  const lag = behind ? ` But ${branch} is ${behind} behind ${upstream}: pull there first.` : "";
  return { ...merged, remark: `Everything of ${branch} is in this branch already.${lag}` };
}
/** What would be lost by that: files as somebody has made them in a merge. */
export const listLostByRebase = (branch: string, root?: string): Promise<string[]> =>
  listWrittenInMerges(quoteShellArg(branchRef(branch)), root);
export const rebaseOnto = (branch: string, root?: string): Promise<GitActionResult> =>
  unlessWaiting(root, () => runGit(`rebase -- ${shortRef(branch)}`, root));
