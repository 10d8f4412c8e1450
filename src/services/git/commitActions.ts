/** What a commit button does: commit, and perhaps push, on this branch or a new one. */

import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { slug } from "../../lib/slug.ts";
import { type CommitAction, loadSettings } from "../settings/appSettings.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";
import {
  getBaseBranch,
  listLocalBranches,
  listRemoteBranches,
  onNewBranch,
  renameBranch,
} from "./branches.ts";
import { branchRef, getCurrentBranch } from "./branchNames.ts";
import { withBranchPrefix } from "./branchPrefix.ts";
import { commitAll, commitFiles, commitStaged, type FileToCommit } from "./commit.ts";
import { addCommitAttribution } from "./commitMessage.ts";
import { changedPaths } from "./paths.ts";
import { fetchPrune, getHomeRemote, hasMoreThere, listRemotes, pushCurrentBranch } from "./remotes.ts";
import { type GitActionResult, readGit, runAction } from "./run.ts";
import { type FileChange, type GitStatus, getQuickStatus, parseStatusCode } from "./status.ts";
import { IN_CONFLICT } from "./waiting.ts";

export interface CommitActionResult {
  ok: boolean;
  /** What to tell the user. */
  note: string;
  /** All that git said, where a step failed; before it, what is done all the same. */
  output?: string;
  /** The caller opens its pull-request form. */
  openPr?: boolean;
}

const NOTE_LENGTH = 200;

const resultOf = ({ ok, output }: GitActionResult, note: string): CommitActionResult => ({
  ok,
  note: ok ? note : output.slice(-NOTE_LENGTH),
  ...(!ok && { output }),
});

async function commitOnNewBranch(
  branch: string,
  root: string | undefined,
  commit: () => Promise<CommitActionResult>,
): Promise<CommitActionResult> {
  const result = await onNewBranch(branch, root, commit);
  return "note" in result ? result : resultOf(result, "");
}

export const isStaged = ({ status }: FileChange) => parseStatusCode(status).staged;

/** Each file by its name, those in new folders and the old names of renamed ones too. A repository inside the folder is no part of it. */
export const filesOfChanges = async (changes: readonly FileChange[], root?: string): Promise<string[]> =>
  (await placesOfChanges(changes, root)).filter((path) => !path.endsWith("/"));

/** With the repositories within, which end in "/": git lists none of their files. */
export async function placesOfChanges(changes: readonly FileChange[], root?: string): Promise<string[]> {
  const paths = changes.flatMap(({ path }) => changedPaths(path));
  const folders = paths.filter((path) => path.endsWith("/")).map(quoteShellArg);
  const list = "--literal-pathspecs ls-files --others --exclude-standard -z --";
  const inFolders = folders.length > 0 ? await readGit(`${list} ${folders.join(" ")}`, root) : "";
  return [...paths.filter((path) => !path.endsWith("/")), ...(inFolders ?? "").split("\0")].filter(Boolean);
}

/** Whether a file lies in one of the changed `places` that has commits of its own: a submodule, or another repository. */
export const liesApart = (path: string, places: readonly string[]): boolean =>
  !places.includes(path) && places.some((place) => path.startsWith(`${place.replace(/\/$/, "")}/`));

/** An agent may have begun new work since the user saw the changes: it isn't what the user commits. */
async function listUnseen(status: GitStatus, root: string): Promise<string[]> {
  const now = await getQuickStatus(root, status);
  const namesOf = ({ changes }: GitStatus) => changes.flatMap(({ path }) => changedPaths(path));
  const seen = new Set(namesOf(status));
  const folders = [...seen].filter((path) => path.endsWith("/"));
  const isSeen = (path: string) => seen.has(path) || folders.some((folder) => path.startsWith(folder));
  return now ? namesOf(now).filter((path) => !isSeen(path)) : [];
}

/** `files`: only these, whatever else has changed or is staged. */
export async function commitChanges(
  message: string,
  status: GitStatus | null,
  root?: string,
  files?: readonly FileToCommit[],
): Promise<CommitActionResult> {
  if (status?.hasConflicts) return { ok: false, note: IN_CONFLICT };
  const text = addCommitAttribution(message);
  if (files) return resultOf(await commitFiles(text, files, root), "Committed.");
  // Something may have been staged in a terminal since the status was read.
  const hasStaged =
    status?.changes.some(isStaged) || Boolean(await readGit("diff --cached --name-only", root));
  if (hasStaged) return resultOf(await commitStaged(text, root), "Committed.");
  const unseen = status ? await listUnseen(status, root || getWorkspaceRoot()) : [];
  return resultOf(await commitAll(text, root, unseen), "Committed.");
}

/** The one line that says it: hints and the transfer's progress stand around it. */
function whyNotPushed(output: string): string {
  if (hasMoreThere(output)) return "the remote has commits that are missing here. Pull, then push.";
  const reason = /^(?:fatal|error|remote: error|ERROR): (.+)$/m.exec(output)?.[1];
  return (reason ?? output.trim()).slice(0, NOTE_LENGTH);
}

async function pushCommit(
  branch: string | undefined,
  note: string,
  root?: string,
): Promise<CommitActionResult> {
  const place = branch ? ` on ${branch}` : "";
  const notPushed = `Committed${place}. Not pushed:`;
  if ((await listRemotes(root)).length === 0)
    return { ok: true, note: `${notPushed} this repository has no remote.` };
  // Where none is checked out, git's status says "HEAD".
  const named = branch === "HEAD" ? undefined : branch;
  const { ok, output, remark } = await pushCurrentBranch(root, undefined, named);
  if (!ok) return { ok, note: `${notPushed} ${whyNotPushed(output)}`, output: `${notPushed}\n${output}` };
  return { ok, note: remark ? `${note} ${remark}` : note };
}

export async function commitAndPush(
  message: string,
  status: GitStatus | null,
  root?: string,
  files?: readonly FileToCommit[],
): Promise<CommitActionResult> {
  const committed = await commitChanges(message, status, root, files);
  return committed.ok ? pushCommit(status?.branch, "Committed & pushed.", root) : committed;
}

/** Other branches, and pull requests, can only begin where there is a commit. */
async function commitFirst(...commit: Parameters<typeof commitAndPush>): Promise<CommitActionResult> {
  const committed = await commitAndPush(...commit);
  const branch = commit[1]?.branch;
  return committed.ok
    ? { ...committed, note: `${committed.note} It is the first commit, so it went to ${branch}.` }
    : committed;
}

const branchOfRemote = (name: string) => name.slice(name.indexOf("/") + 1);

/** `wanted`, or the first of "wanted-2", "wanted-3" and so on that no branch has. */
async function freeBranchName(wanted: string, root?: string): Promise<string> {
  const remote = (await listRemoteBranches(root)).map(branchOfRemote);
  // Some disks don't tell "Fix" from "fix".
  const taken = [...(await listLocalBranches(root)), ...remote].map((name) => name.toLowerCase());
  // Git keeps branches like files: none can have the name of a folder.
  const isInside = taken.some((name) => wanted.toLowerCase().startsWith(`${name}/`));
  const name = isInside ? wanted.replaceAll("/", "-") : wanted;
  for (let count = 1; ; count++) {
    const next = count === 1 ? name : `${name}-${count}`;
    const isTaken = (other: string) => `${other}/`.startsWith(`${next.toLowerCase()}/`);
    if (!taken.some(isTaken)) return next;
  }
}

/** Whose commits a branch holds. Git moves this setting with the branch, and deletes it with the branch. */
const threadOf = (branch: string) => quoteShellArg(`branch.${branch}.tarnwick-thread`);

const threadOfBranch = async (branch: string, root?: string): Promise<string | undefined> =>
  (await readGit(`config ${threadOf(branch)}`, root))?.trim();

/**
 * Each task has its own branch, on which the later commits of its thread go as well. `thread`: the id of that; without one
 * the branch is always new.
 */
export async function branchCommitPush(
  wanted: string,
  message: string,
  status: GitStatus | null,
  root?: string,
  files?: readonly FileToCommit[],
  thread?: string,
): Promise<CommitActionResult> {
  if (status?.isUnborn) return commitFirst(message, status, root, files);
  const current = status?.branch ?? "";
  const isOwn = thread !== undefined && (await threadOfBranch(current, root)) === thread;
  const branch = isOwn ? current : await freeBranchName(wanted, root);
  const commit = () => commitChanges(message, status, root, files);
  const committed = isOwn ? await commit() : await commitOnNewBranch(branch, root, commit);
  if (!committed.ok) return committed;
  if (thread && !isOwn) {
    const note = `git config ${threadOf(branch)} ${quoteShellArg(thread)} 2>&1`;
    await runAction(note, root, { changesFiles: false, runsHooks: false });
  }
  const push = (name: string) => pushCommit(name, `On ${name} · pushed.`, root);
  const pushed = await push(branch);
  if (isOwn || !hasMoreThere(pushed.output ?? "")) return pushed;
  // Somebody else has pushed a branch of this name, which wasn't known here.
  await fetchPrune(root);
  const next = await freeBranchName(wanted, root);
  return (await renameBranch(next, branch, root)).ok ? push(next) : pushed;
}

/** The base as the remote has it, if that is known: the user's own branch may hold commits that were refused there. */
async function refOfBase(base: string, root: string): Promise<string> {
  const there = `refs/remotes/${await getHomeRemote(root)}/${base}`;
  return (await readGit(`rev-parse -q --verify ${quoteShellArg(there)}`, root)) ? there : branchRef(base);
}

/**
 * The push happens when the pull request is created. From the branch that it goes into there can be none, and the push
 * would publish what nobody has reviewed: then the commits get a branch of their own, called `wanted`.
 */
async function onBranchToPropose(
  wanted: string,
  root: string | undefined,
  commit: () => Promise<CommitActionResult>,
): Promise<CommitActionResult> {
  const current = await getCurrentBranch(root);
  if (current && current !== (await getBaseBranch(root))) {
    const committed = await commit();
    return committed.ok ? { ...committed, openPr: true } : committed;
  }
  const branch = await freeBranchName(wanted, root);
  const committed = await commitOnNewBranch(branch, root, commit);
  return committed.ok ? { ...committed, note: `Committed on ${branch}.`, openPr: true } : committed;
}

/**
 * For when all is committed, but the action hasn't come to its end. Null where nothing of it is left. `wanted`: as for
 * `onBranchToPropose`. `thread`: the one whose work it finishes; without one it is the user's.
 */
export async function finishCommitted(
  action: CommitAction,
  root: string,
  wanted: string,
  thread?: string,
): Promise<CommitActionResult | null> {
  const branch = await getCurrentBranch(root);
  if (!branch || action === "commit" || (await listRemotes(root)).length === 0) return null;
  const owner = await threadOfBranch(branch, root);
  if (action === "commit-push-pr") {
    const base = await getBaseBranch(root);
    if (!base || (thread && owner && owner !== thread)) return null;
    const held = quoteShellArg(await refOfBase(base, root));
    const isAhead = await readGit(`log -1 --format=%h HEAD --not ${held} --`, root);
    return isAhead?.trim() ? onBranchToPropose(wanted, root, async () => ({ ok: true, note: "" })) : null;
  }
  if (action === "branch-commit-push" && owner !== thread) return null;
  const isWaiting = await readGit("log -1 --format=%h HEAD --not --remotes", root);
  return isWaiting?.trim() ? pushCommit(branch, `On ${branch} · pushed.`, root) : null;
}

export const commitForPullRequest = (
  wanted: string,
  message: string,
  status: GitStatus | null,
  root?: string,
  files?: readonly FileToCommit[],
): Promise<CommitActionResult> =>
  status?.isUnborn
    ? commitFirst(message, status, root, files)
    : onBranchToPropose(wanted, root, () => commitChanges(message, status, root, files));

export const branchNameForTitle = (title: string): string =>
  withBranchPrefix(loadSettings().branchPrefix, slug(title, "work"));

export function runCommitAction(
  action: CommitAction,
  message: string,
  status: GitStatus,
  root: string,
  thread: { id: string; title: string },
  files?: readonly FileToCommit[],
): Promise<CommitActionResult> {
  const branch = branchNameForTitle(thread.title);
  switch (action) {
    case "commit":
      return commitChanges(message, status, root, files);
    case "commit-push":
      return commitAndPush(message, status, root, files);
    case "commit-push-pr":
      return commitForPullRequest(branch, message, status, root, files);
    case "branch-commit-push":
      return branchCommitPush(branch, message, status, root, files, thread.id);
  }
}
