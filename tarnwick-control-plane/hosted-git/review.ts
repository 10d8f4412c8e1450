/** The life of a pull request: opened, kept up to date with its branches, merged, closed. */
import type { Account } from "../accounts/accounts.ts";
import { changeWhole, requireSender } from "../shared/answerOnce.ts";
import type { Database } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { commonCommit, compare, mergedTree } from "./comparison.ts";
import { findBranches, noteChanges, requireBranches } from "./contents.ts";
import { git, gitLine } from "./git.ts";
import {
  addPull,
  listPulls,
  type NewPull,
  type Pull,
  type PullState,
  requirePull,
  retargetPulls,
  saveComparison,
  saveMissingBranch,
  savePullState,
} from "./pulls.ts";
import { type Repository, requireRepository } from "./repositories.ts";

/** A repository with the place of its contents. */
export interface OpenRepository extends Repository {
  folder: string;
}

export async function openPull(
  db: Database,
  repository: OpenRepository,
  account: Account,
  fields: NewPull,
  onAdded?: (pull: Pull) => void,
): Promise<Pull> {
  const { folder } = repository;
  const { source_branch, target_branch } = fields;
  if (repository.archived) throw failure(409, "This repository is archived: it takes no pull requests.");
  const [source, target] = await requireBranches(folder, [source_branch, target_branch]);
  const base = await commonCommit(folder, target, source);
  if (!base) throw failure(422, "These branches have no commit in common, so they can't be merged.");
  if (base === source)
    throw failure(422, `“${target_branch}” already has every commit of “${source_branch}”.`);
  const pull = changeWhole(db, () => {
    requireRepository(db, account, repository.id);
    const added = addPull(db, repository, account, fields);
    onAdded?.(added);
    return added;
  });
  return bringUpToDate(db, repository, pull);
}

/** How many are compared beside each other. */
const AT_ONCE = 4;

export async function listCurrentPulls(
  db: Database,
  repository: OpenRepository,
  state: PullState | "all",
): Promise<Pull[]> {
  const open = listPulls(db, repository.id, "open");
  while (open.length > 0) {
    await Promise.all(open.splice(0, AT_ONCE).map((pull) => bringUpToDate(db, repository, pull)));
  }
  return listPulls(db, repository.id, state);
}

/** Compares again when a branch has moved since the last time. */
export async function bringUpToDate(db: Database, repository: OpenRepository, pull: Pull): Promise<Pull> {
  if (pull.state !== "open") return pull;
  const { folder } = repository;
  const [source, target] = await findBranches(folder, [pull.source_branch, pull.target_branch]);
  if (!target && (await isInDefault(repository, pull))) {
    retargetPulls(db, repository.id, pull.target_branch, repository.default_branch);
    return bringUpToDate(db, repository, requirePull(db, repository, pull.number));
  }
  const isSame = source === pull.source_commit && target === pull.target_commit;
  if (isSame && pull.mergeable !== null) return pull;
  const compared = pull.source_commit;
  const isUnmoved = !source || source === compared;
  if (compared && target && isUnmoved && (await commonCommit(folder, target, compared)) === compared) {
    // Somebody has merged it by hand.
    savePullState(db, pull.id, "merged", await firstCommitWith(folder, compared, target));
  } else if (!source || !target) saveMissingBranch(db, pull.id);
  else {
    // Without this name, git would forget the commits of a closed pull request with their branch.
    await git(folder, ["update-ref", `refs/pulls/${pull.number}`, source]);
    saveComparison(db, pull.id, await compare(folder, target, source));
  }
  return requirePull(db, repository, pull.number);
}

/** Whether the target was merged by hand before it was deleted, or is the default branch under its former name. */
async function isInDefault(
  { folder, default_branch }: OpenRepository,
  { source_branch, target_branch, target_commit }: Pull,
): Promise<boolean> {
  if (!target_commit || [source_branch, target_branch].includes(default_branch)) return false;
  const ancestry = ["merge-base", "--is-ancestor", target_commit, `refs/heads/${default_branch}`];
  // Git may have forgotten the commit, or never had one on the default branch.
  return (await git(folder, ancestry, { answers: [0, 1, 128] })).code === 0;
}

async function firstCommitWith(folder: string, commit: string, branch: string): Promise<string> {
  const later = await gitLine(folder, ["rev-list", "--ancestry-path", "--reverse", `${commit}..${branch}`]);
  return later.split("\n")[0] || commit;
}

export interface MergeChoices {
  /** The commit that was looked at. Windows of earlier versions name none. */
  source_commit: string | null;
  message: string | null;
  delete_source: boolean;
}

export async function mergePull(
  db: Database,
  repository: OpenRepository,
  number: number,
  account: Account,
  { message, delete_source, ...seen }: MergeChoices,
): Promise<Pull> {
  const { folder } = repository;
  if (repository.archived) throw failure(409, "This repository is archived: nothing can be merged into it.");
  const pull = await bringUpToDate(db, repository, requirePull(db, repository, number));
  const { source_commit: source, target_commit: target, source_branch, target_branch } = pull;
  if (pull.state !== "open") throw failure(409, `This pull request is already ${pull.state}.`);
  if (seen.source_commit && seen.source_commit !== source) {
    throw failure(409, "This pull request has changed. Look at it again.");
  }
  const tree = pull.mergeable && source && target && (await mergedTree(folder, target, source));
  if (!tree) throw failure(409, `These branches can't be merged: they conflict, or one of them is gone.`);
  const text = message ?? `Merge #${number}: ${pull.title}\n\nFrom the branch ${source_branch}.`;
  const commit = await gitLine(folder, ["commit-tree", tree, "-p", target, "-p", source], {
    input: text,
    environment: identityOf(account),
  });
  requireSender();
  requireRepository(db, account, repository.id);
  // Fails when somebody has pushed to one of the branches meanwhile: what a merge leaves out, nobody would see again.
  const change = [
    `verify refs/heads/${source_branch} ${source}`,
    `update refs/heads/${target_branch} ${commit} ${target}`,
  ];
  const moved = await git(folder, ["update-ref", "--stdin"], {
    input: `${change.join("\n")}\n`,
    answers: [0, 128],
  });
  if (moved.code !== 0)
    throw failure(409, "A branch has just changed. Look at the changes again, then merge.");
  savePullState(db, pull.id, "merged", commit);
  if (delete_source && source_branch !== repository.default_branch) {
    await removeMergedBranch(db, repository, pull);
  }
  await noteChanges(db, folder, repository);
  return requirePull(db, repository, number);
}

export const identityOf = ({ name, email }: Account) => ({
  GIT_AUTHOR_NAME: name,
  GIT_AUTHOR_EMAIL: email,
  GIT_COMMITTER_NAME: name,
  GIT_COMMITTER_EMAIL: email,
});

async function removeMergedBranch(
  db: Database,
  { id, folder }: OpenRepository,
  { source_branch, source_commit, target_branch }: Pull,
): Promise<void> {
  const removal = ["update-ref", "-d", `refs/heads/${source_branch}`, source_commit ?? ""];
  // A commit that came since the merge keeps its branch.
  const { code } = await git(folder, removal, { answers: [0, 1, 128] });
  if (code !== 0) return;
  // What was to be merged into the branch goes where its commits went.
  retargetPulls(db, id, source_branch, target_branch);
}

export async function setPullState(
  db: Database,
  repository: OpenRepository,
  number: number,
  account: Account,
  state: "open" | "closed",
): Promise<Pull> {
  const pull = await bringUpToDate(db, repository, requirePull(db, repository, number));
  if (pull.state === "merged") throw failure(409, "This pull request is already merged.");
  changeWhole(db, () => {
    requireRepository(db, account, repository.id);
    savePullState(db, pull.id, state);
  });
  return bringUpToDate(db, repository, requirePull(db, repository, number));
}
