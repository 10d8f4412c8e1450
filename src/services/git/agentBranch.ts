/*
 * Brings an agent's work from its git worktree into the user's checkout, and tells whether that
 * checkout has the agent's branch. Whether the worktree is still on a branch decides the path: if
 * it is, the branch is released there and checked out by the user; if it is detached, the branch
 * was handed over before and newer commits are merged into it. Both paths start only after the
 * user's checkout has been checked and the agent's open changes have been committed.
 */
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { branchRef, getCurrentBranch } from "./branchNames.ts";
import { readGit, runScript } from "./run.ts";
import { getWaitingOperation, REFUSE_IN_CONFLICT, REFUSE_WHILE_WAITING, waitingText } from "./waiting.ts";
import { ALL_SEEING_GIT, agentBranch, noteBranch } from "./worktrees.ts";

const MESSAGE_LENGTH = 120;
const NOTE_LENGTH = 200;

export interface BranchHandover {
  ok: boolean;
  /** What to tell the user. */
  note: string;
  branch?: string;
}

const tailOf = ({ stdout, stderr }: { stdout: string; stderr: string }) =>
  (stderr || stdout).slice(-NOTE_LENGTH);
const refuse = (note: string): BranchHandover => ({ ok: false, note });

/** Moves an agent's branch, with all its work, from its worktree into the user's own checkout. */
export async function checkoutAgentBranch(
  worktree: string,
  userRoot: string,
  title: string,
): Promise<BranchHandover> {
  // An empty string means a detached HEAD. Another falsy value is not taken for one and ends in
  // the refusal below.
  const current = await getCurrentBranch(worktree);
  const isDetached = current === "";
  const branch = isDetached ? await agentBranch(worktree) : current;
  if (!branch) return refuse("The agent's worktree is not on a branch.");
  // Comes before the checks of the user's checkout, so uncommitted changes there don't matter when
  // there is nothing to bring over.
  if (isDetached && (await hasAll(userRoot, branch, worktree)))
    return { ok: true, note: `You have all of ${branch} in your workspace already.`, branch };
  const waiting = await getWaitingOperation(userRoot);
  if (waiting) return refuse(waitingText(waiting));
  // Whatever is changed within a submodule stays there.
  if (await readGit("status --porcelain --untracked-files=no --ignore-submodules=dirty", userRoot)) {
    return refuse("Your checkout has uncommitted changes. Commit or stash them first.");
  }
  // Cut before quoting, as a cut afterwards could take the closing quote away. The limit includes
  // "WIP: ", which leaves 115 characters for the title.
  const message = quoteShellArg(`WIP: ${title}`.slice(0, MESSAGE_LENGTH));
  const committed = await runScript(
    `${isDetached ? REFUSE_WHILE_WAITING : REFUSE_IN_CONFLICT}
if [ -n "$(${ALL_SEEING_GIT} status --porcelain)" ]; then git add -A && git commit -qm ${message}; fi`,
    worktree,
    { isAction: true },
  );
  // A worktree with nothing to commit also ends with code 0, since a shell "if" without a match
  // succeeds.
  if (committed.code !== 0) return refuse(`Could not commit the agent's work: ${tailOf(committed)}`);
  const moved = await (isDetached ? mergeWork : moveBranch)(branch, worktree, userRoot);
  return moved.code === 0
    ? { ok: true, note: `Checked out ${branch} in your workspace.`, branch }
    : refuse(tailOf(moved));
}

/** The user's checkout, while it has the branch that came there from the agent's worktree. */
export async function checkoutWithWork(place: {
  worktree?: string;
  workspaceRoot?: string;
}): Promise<string | undefined> {
  const { worktree = "", workspaceRoot = "" } = place;
  if (!worktree || !workspaceRoot || worktree === workspaceRoot) return undefined;
  // While the worktree has a branch of its own, the work is still there and not with the user.
  if (await getCurrentBranch(worktree)) return undefined;
  const branch = await agentBranch(worktree);
  return branch && (await getCurrentBranch(workspaceRoot)) === branch ? workspaceRoot : undefined;
}

/** The agent may have gone on after its branch came to the user. */
async function hasAll(userRoot: string, branch: string, worktree: string): Promise<boolean> {
  if ((await getCurrentBranch(userRoot)) !== branch) return false;
  // Lists a commit that the worktree's HEAD has and the branch lacks; empty output means that the
  // branch contains them all.
  const unseen = await readGit(`log -1 --format=%h HEAD --not ${quoteShellArg(branchRef(branch))}`, worktree);
  return !unseen && !(await readGit("status --porcelain --untracked-files=normal", worktree));
}

/** The user may have left the branch since, and deleted it once it was merged. */
async function mergeWork(branch: string, worktree: string, userRoot: string) {
  // HEAD differs between worktrees, so it is resolved to a hash in the agent's. The user's
  // checkout can use that hash because worktrees share their objects.
  const head = quoteShellArg((await readGit("rev-parse HEAD", worktree))?.trim() ?? "");
  const name = quoteShellArg(branch);
  // Notes the user's branch, or the commit if detached, to return there when the merge fails. A
  // deleted branch is made again at the agent's commit. The conflicting names are read before the
  // abort, which clears them.
  return runScript(
    `before=$(git branch --show-current)
[ "$before" ] || before=$(git rev-parse HEAD)
git show-ref -q --verify ${quoteShellArg(branchRef(branch))} || git branch -q --no-track ${name} ${head} || exit 1
[ "$before" = ${name} ] || git checkout -q ${name} || exit 1
git merge -q --no-edit ${head} && exit
files=$(git diff --name-only --diff-filter=U | paste -sd ' ' -)
git merge --abort
git checkout -q "$before"
[ "$files" ] && echo "You and the agent have changed the same lines: $files. Nothing was merged. To do it by hand, run git merge $(git rev-parse --short ${head})" >&2
exit 1`,
    userRoot,
    { changesFiles: true, isAction: true },
  );
}

async function moveBranch(branch: string, worktree: string, userRoot: string) {
  // A branch can be checked out in one place only.
  const detached = await runScript(`${noteBranch(worktree)}\ngit checkout -q --detach`, worktree, {
    isAction: true,
  });
  // Nothing has been done in the user's checkout yet, so stopping here leaves it as it was.
  if (detached.code !== 0) return detached;
  const checkout = `git checkout -q ${quoteShellArg(branch)}`;
  const moved = await runScript(checkout, userRoot, { changesFiles: true, isAction: true });
  // Puts the worktree back on its branch when the user's checkout could not take it; the first
  // failure is still what gets returned.
  if (moved.code !== 0) await runScript(checkout, worktree, { isAction: true });
  return moved;
}
