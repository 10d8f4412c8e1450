/** What a commit button does: commit, and perhaps push, on this branch or a new one. */
import { slug } from "../../lib/slug.ts";
import { type CommitAction, loadSettings } from "../settings/appSettings.ts";
import { createBranch } from "./branches.ts";
import { commitAll, commitStaged } from "./commit.ts";
import { addCommitAttribution } from "./commitMessage.ts";
import { pushCurrentBranch } from "./remotes.ts";
import type { GitActionResult } from "./run.ts";
import { type GitStatus, parseStatusCode } from "./statusParser.ts";

export interface CommitActionResult {
  ok: boolean;
  /** What to tell the user. */
  note: string;
  /** All that git said, where a step failed. */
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

/** Only what is staged, when anything is; else everything. */
export async function commitChanges(
  message: string,
  status: GitStatus | null,
  root?: string,
): Promise<CommitActionResult> {
  const hasStaged = status?.changes.some((change) => parseStatusCode(change.status).staged);
  const commit = hasStaged ? commitStaged : commitAll;
  return resultOf(await commit(addCommitAttribution(message), root), "Committed.");
}

export async function commitAndPush(
  message: string,
  status: GitStatus | null,
  root?: string,
): Promise<CommitActionResult> {
  const committed = await commitChanges(message, status, root);
  return committed.ok ? resultOf(await pushCurrentBranch(root), "Committed & pushed.") : committed;
}

export async function branchCommitPush(
  branch: string,
  message: string,
  status: GitStatus | null,
  root?: string,
): Promise<CommitActionResult> {
  // The second commit of a thread finds itself on the branch of the first.
  if (status?.branch !== branch) {
    const created = await createBranch(branch, root);
    if (!created.ok) return resultOf(created, "");
  }
  const pushed = await commitAndPush(message, status, root);
  return pushed.ok ? { ok: true, note: `On ${branch} · pushed.` } : pushed;
}

/** The push happens when the pull request is created. */
export async function commitForPullRequest(
  message: string,
  status: GitStatus | null,
  root?: string,
): Promise<CommitActionResult> {
  const committed = await commitChanges(message, status, root);
  return committed.ok ? { ...committed, openPr: true } : committed;
}

export function branchNameForTitle(title: string): string {
  const prefix = loadSettings().branchPrefix.trim().replace(/\/+$/, "");
  const name = slug(title, "work");
  return prefix ? `${prefix}/${name}` : name;
}

export function runCommitAction(
  action: CommitAction,
  message: string,
  status: GitStatus | null,
  root: string,
  title: string,
): Promise<CommitActionResult> {
  switch (action) {
    case "commit":
      return commitChanges(message, status, root);
    case "commit-push":
      return commitAndPush(message, status, root);
    case "commit-push-pr":
      return commitForPullRequest(message, status, root);
    case "branch-commit-push":
      return branchCommitPush(branchNameForTitle(title), message, status, root);
  }
}
