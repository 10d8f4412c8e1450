/** From changed files to a commit, and as far beyond it as the user wants. */
import { slug } from "../../lib/slug.ts";
import { createBranch } from "../git/branches.ts";
import { commitAll, commitStaged } from "../git/commit.ts";
import { pushCurrentBranch } from "../git/remotes.ts";
import type { GitActionResult } from "../git/run.ts";
import { type GitStatus, parseStatusCode } from "../git/status.ts";
import { type CommitAction, loadSettings } from "../settings/appSettings.ts";
import { addCommitAttribution } from "./attribution.ts";

/**
 * Turns a chosen menu action into git calls that run strictly one after another: a branch if asked
 * for, then the commit, then the push. Each larger action is built on the smaller one, and the
 * first failing step ends the chain with its own result. Failures reported by git come back as
 * `ok: false` with a note rather than being thrown. Nothing here undoes the steps that had already
 * succeeded.
 */
export interface CommitActionResult {
  ok: boolean;
  /** What to tell the user. */
  note: string;
  /** The pull-request form comes next; creating the pull request pushes. */
  openPr?: boolean;
}

/** In menu order. */
export const COMMIT_ACTIONS: readonly { id: CommitAction; label: string; hint: string }[] = [
  {
    id: "branch-commit-push",
    label: "Create Branch, Commit & Push",
    hint: "New branch · commit · push to origin",
  },
  { id: "commit-push", label: "Commit & Push", hint: "Commit · push to origin" },
  { id: "commit", label: "Commit", hint: "Commit locally only" },
  { id: "commit-push-pr", label: "Commit & Create PR", hint: "Commit · push · open a pull request" },
];

const NOTE_LENGTH = 200;
/**
 * Keeps the end of the output: of 500 characters, the last 200 are shown.
 */
const failure = ({ output }: GitActionResult): CommitActionResult => ({
  ok: false,
  note: output.trim().slice(-NOTE_LENGTH),
});

/** What is staged or, when nothing is, everything. */
export async function commitChanges(
  message: string,
  status: GitStatus,
  root?: string,
): Promise<CommitActionResult> {
  // One staged change is enough to leave all unstaged ones out of the commit. The choice rests on
  // the status that the caller passes in, so a stale one can pick the wrong command.
  const hasStaged = status.changes.some((change) => parseStatusCode(change.status).staged);
  // Attribution is added here, the one place that every action passes through, so callers pass the
  // plain message.
  const result = await (hasStaged ? commitStaged : commitAll)(addCommitAttribution(message), root);
  return result.ok ? { ok: true, note: "Committed." } : failure(result);
}

export async function commitAndPush(
  message: string,
  status: GitStatus,
  root?: string,
): Promise<CommitActionResult> {
  const committed = await commitChanges(message, status, root);
  if (!committed.ok) return committed;
  const pushed = await pushCurrentBranch(root);
  // When only the push fails, the result is a failure although the commit already exists locally.
  return pushed.ok ? { ok: true, note: "Committed & pushed." } : failure(pushed);
}

export async function branchCommitPush(
  branch: string,
  message: string,
  status: GitStatus,
  root?: string,
): Promise<CommitActionResult> {
  // The same work may be committed in several steps.
  const created = status.branch === branch || (await createBranch(branch, root));
  // `true` stands for being on that branch already, where nothing has to be created. Otherwise a
  // failed creation stops here, before anything is committed to the branch that is still checked
  // out.
  if (created !== true && !created.ok) return failure(created);
  const result = await commitAndPush(message, status, root);
  // Only the success note is replaced, so a failed commit or push keeps its own explanation.
  return result.ok ? { ok: true, note: `On ${branch} · pushed.` } : result;
}

export async function commitForPullRequest(
  message: string,
  status: GitStatus,
  root?: string,
): Promise<CommitActionResult> {
  const committed = await commitChanges(message, status, root);
  // No push happens here, and `openPr` is set only after a successful commit, so the form never
  // follows a failed one.
  return committed.ok ? { ...committed, openPr: true } : committed;
}

export function branchNameForTitle(title: string): string {
  // Trailing slashes go because the next line adds one itself: "team//" becomes "team" and then
  // "team/…". An empty prefix stays empty and adds no slash, so the name doesn't begin with one.
  const prefix = loadSettings().branchPrefix.trim().replace(/\/+$/, "");
  return `${prefix && `${prefix}/`}${slug(title, "work")}`;
}

/** `title` names the branch where one is made. */
export function runCommitAction(
  action: CommitAction,
  message: string,
  status: GitStatus,
  root: string | undefined,
  title: string,
): Promise<CommitActionResult> {
  // There is no default branch, so an action added to `CommitAction` needs a case here as well as
  // an entry in `COMMIT_ACTIONS`. Only the branch action uses `title`.
  switch (action) {
    case "commit":
      return commitChanges(message, status, root);
    case "commit-push":
      return commitAndPush(message, status, root);
    case "branch-commit-push":
      return branchCommitPush(branchNameForTitle(title), message, status, root);
    case "commit-push-pr":
      return commitForPullRequest(message, status, root);
  }
}
