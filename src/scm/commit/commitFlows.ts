/** From the message in the commit box to a commit, and on to the remote. */

import { askText } from "../../app/controls/askText.ts";
import { ensureIdentity } from "../../conversation/commit/ensureIdentity.ts";
import { clearActiveIssue, getActiveIssue } from "../../services/git/activeIssue.ts";
import { getCurrentBranch } from "../../services/git/branchNames.ts";
import { commitWithOptions, inCommitTurn } from "../../services/git/commit.ts";
import {
  branchCommitPush,
  branchNameForTitle,
  type CommitActionResult,
  commitAndPush,
  commitChanges,
  commitForPullRequest,
  finishCommitted,
} from "../../services/git/commitActions.ts";
import { getLog } from "../../services/git/log.ts";
import { getPushRemote } from "../../services/git/remotes.ts";
import type { Repository } from "../repository/repository.ts";

/** A commit of work on an issue closes it, unless the message names it already. */
export function withIssueReference(message: string, root: string): string {
  const number = getActiveIssue(root)?.number;
  if (!number || new RegExp(`#${number}\\b`).test(message)) return message;
  return `${message.trimEnd()}\n\nCloses #${number}`;
}

async function runCommit(
  repository: Repository,
  working: string,
  commit: () => Promise<CommitActionResult>,
): Promise<boolean> {
  if (!(await ensureIdentity(repository.root))) return false;
  const action = async () => {
    const { ok, note, output } = await inCommitTurn(repository.root, commit);
    // Before the field takes the next message.
    if (ok) repository.setDraft({ message: "" });
    return { ok, output: output ?? note };
  };
  return (await repository.run(action, { working, done: (note) => note, files: [] })).ok;
}

/** Somebody may have switched it in a terminal since the user saw where the commit goes. */
async function onBranch(
  shown: string | undefined,
  root: string,
  commit: () => Promise<CommitActionResult>,
): Promise<CommitActionResult> {
  const branch = await getCurrentBranch(root);
  if (!shown || branch === null || shown === (branch || "HEAD")) return commit();
  const note = `“${branch || "No branch"}” is checked out by now, not “${shown}”. Look at the changes again, then commit.`;
  return { ok: false, note };
}

export async function commitHere(repository: Repository, push = false): Promise<void> {
  const { root } = repository;
  const { status, draft } = repository.get();
  const message = withIssueReference(draft.message, root);
  const commit = () => (push ? commitAndPush : commitChanges)(message, status, root);
  const working = push ? "Committing & pushing…" : "Committing…";
  const done = await runCommit(repository, working, () => onBranch(status?.branch, root, commit));
  if (done) clearActiveIssue(root);
}

const branchNameForMessage = (message: string) => branchNameForTitle(message.trim().split("\n", 1)[0] ?? "");

export async function commitOnNewBranch(repository: Repository): Promise<void> {
  const { status, draft } = repository.get();
  const suggested = branchNameForMessage(draft.message);
  // The button speaks of a commit only; nobody should publish work without knowing.
  const remote = await getPushRemote(repository.root, "");
  const question = remote ? `New branch, pushed to ${remote}:` : "New branch name:";
  const name = await askText(question, suggested);
  if (!name) return;
  await runCommit(repository, `Branch ${name}, committing & pushing…`, () =>
    branchCommitPush(name, draft.message, status, repository.root),
  );
}

/** The message of the commit; null when it failed. */
export async function commitBeforePullRequest(repository: Repository): Promise<string | null> {
  const { root } = repository;
  const { status, draft } = repository.get();
  const commit = async () => {
    const branch = branchNameForMessage(draft.message);
    // Nothing may have come of the pull request for an earlier commit.
    const left = status?.changes.length === 0 && (await finishCommitted("commit-push-pr", root, branch));
    return left || commitForPullRequest(branch, draft.message, status, root);
  };
  const done = await runCommit(repository, "Committing…", commit);
  return done ? draft.message : null;
}

const readLastCommit = async (root: string) => (await getLog({ limit: 1, branch: "HEAD" }, root)).at(0);

/** Amending is meant for the commit that is the last one now: agents may add others meanwhile. */
export async function setAmend({ root, setDraft }: Repository, amend: boolean): Promise<void> {
  setDraft({ amend, amended: undefined });
  if (amend) setDraft({ amended: (await readLastCommit(root).catch(() => undefined))?.sha });
}

/** Commits with the options that are ticked beside the message. */
export async function commitWithDraftOptions(repository: Repository): Promise<void> {
  if (!(await ensureIdentity(repository.root))) return;
  const { message, amend, amended, signoff } = repository.get().draft;
  const action = async () => {
    const last = amend && amended ? await readLastCommit(repository.root) : undefined;
    if (last && last.sha !== amended) {
      repository.setDraft({ amended: last.sha });
      const output = `The last commit is “${last.subject}” by ${last.author} now. To change that one, press “Amend” again.`;
      return { ok: false, output };
    }
    const commit = () => commitWithOptions(message.trim(), { amend, signoff }, repository.root);
    const result = await inCommitTurn(repository.root, commit);
    // Left ticked, "Amend" would put the next commit into this one.
    if (result.ok) repository.setDraft({ message: "", amend: false, amended: undefined });
    return result;
  };
  await repository.run(action, { files: [] });
}
