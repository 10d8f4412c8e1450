/*
 * Shows what waits in the repository, a git operation or conflicts without one, and offers the
 * ways on and back. ConflictsSection decides whether there is anything to show; WaitingOperation
 * reads the details and passes them to one ConflictRow for each conflicted path. What the user
 * picks is confirmed where something would be lost, then handed to the repository's run. Continue
 * takes a longer way through continueWaiting, since unsaved text, unstaged files and an empty
 * commit each need their own answer first.
 */
import { useCallback } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { saveBeforeGit } from "../../app/documents/saveBeforeGit.ts";
import { Icon } from "../../app/icons/Icon.tsx";
import { abortStash, canAbortStash } from "../../services/git/applyStash.ts";
import {
  abortMerge,
  abortOperation,
  abortRebase,
  continueMerge,
  continueOperation,
  continueRebase,
  skipOperation,
} from "../../services/git/conflicts.ts";
import type { GitOperation, GitStatus } from "../../services/git/status.ts";
import { canSkip, getRebaseSides, listLeftOut, readEmptyPick } from "../../services/git/waiting.ts";
import { conflictedFiles } from "../changes/changeRows.ts";
import { ask } from "../repository/ask.ts";
import type { Repository } from "../repository/repository.ts";
import { type RepositoryProps, useRepositoryList, useRepositoryState } from "../repository/useRepository.ts";
import { ConflictRow } from "./ConflictRow.tsx";
import { listWithoutMarks } from "./resolvedByHand.ts";
import "./conflicts.css";

/**
 * Gives a list of one because useRepositoryList works with lists. It stands outside the component
 * so that it is the same function on every render, as useCallback ensures for the other readers.
 */
const readWayBack = async (root: string) => [await canAbortStash(root)];

/** Shown while a merge or the like waits for the user. */
export function ConflictsSection({ repository }: RepositoryProps) {
  const { status } = useRepositoryState(repository);
  // Without a status both tests hold, so nothing is shown. Conflicts alone are enough to go on, as
  // a stash can bring them with no operation under way.
  if (!status?.operation && !status?.hasConflicts) return null;
  return <WaitingOperation repository={repository} status={status} />;
}

const LOST =
  "What you have staged to resolve conflicts is lost, and all that you have written in files still in conflict. Other changes stay.";

/**
 * Rebase and merge have functions of their own; any other operation is passed on by name. goOn
 * splits the cases in the same way.
 */
const abort = (operation: GitOperation, root: string) => {
  if (operation === "rebase") return abortRebase(root);
  return operation === "merge" ? abortMerge(root) : abortOperation(operation, root);
};
const goOn = (operation: GitOperation, root: string) => {
  if (operation === "rebase") return continueRebase(root);
  return operation === "merge" ? continueMerge(root) : continueOperation(operation, root);
};

/**
 * The order matters: text is saved first, so that the list of what is left out is read from what
 * is on disk. A save that answers false or a refused question ends it before any git step is run.
 */
async function continueWaiting({ root, run }: Repository, operation: GitOperation): Promise<void> {
  // What is typed and not saved yet would be left out unseen. The run tells what can't be saved.
  if (!(await saveBeforeGit(root).catch(() => true))) return;
  const leftOut = await listLeftOut(operation, root);
  const question = `Continue without all changes? Not staged, and so left out of the ${operation}: ${leftOut.join(", ")}.`;
  if (leftOut.length > 0 && !(await ask(question, "Continue"))) return;
  // Null means that the commit being applied isn't empty. Otherwise the text names it in the
  // message shown when the step is done.
  const empty = await readEmptyPick(operation, root);
  const done = empty === null ? undefined : `Nothing was left of “${empty}”, so there is no commit for it.`;
  // An empty commit is skipped instead of continued, but only outside rebase and merge. These two
  // go through goOn in either case, and a rebase with an empty commit still gets the message.
  const step =
    empty !== null && operation !== "rebase" && operation !== "merge"
      ? () => skipOperation(operation, root)
      : () => goOn(operation, root);
  await run(step, done ? { done } : {});
}

function WaitingOperation({ repository, status }: RepositoryProps & { status: GitStatus }) {
  const { busy, revision } = useRepositoryState(repository);
  const files = conflictedFiles(status.changes);
  // One string compares equal between renders when the paths are the same, which a new array would
  // not. So readClean changes only with the paths. A path can't hold a NUL character, which makes
  // the split exact; with no files the split gives one empty string, and the filter drops it.
  const names = files.join("\0");
  const readClean = useCallback(
    (root: string) => listWithoutMarks(names.split("\0").filter(Boolean), root),
    [names],
  );
  const clean = useRepositoryList(repository, revision, readClean);
  const { operation } = status;
  // Null says that the plain names will do, while undefined, before the first answer, makes the
  // rows hold back their side buttons. Hence a list with null in it and not an empty one.
  const readSides = useCallback(
    async (root: string) => [operation === "rebase" ? await getRebaseSides(root) : null],
    [operation],
  );
  const [sides] = useRepositoryList(repository, revision, readSides);
  const readSkip = useCallback(
    async (root: string) => [operation !== null && (await canSkip(operation, root))],
    [operation],
  );
  // Keeps Skip on offer when no file is in conflict any more but the operation still has a commit
  // to leave out. Until that is read it counts as false.
  const [isApplying = false] = useRepositoryList(repository, revision, readSkip);
  const giveUp = async (waiting: GitOperation) => {
    // A merge makes its commit only at the end, so the sentence about commits already made is left
    // out for it.
    const made = waiting === "merge" ? "" : "The commits that it has made go, with all that is in them. ";
    if (await ask(`Abort the ${waiting}? ${made}${LOST}`, "Abort"))
      await repository.run(() => abort(waiting, repository.root));
  };
  const leaveOut = async (waiting: Exclude<GitOperation, "merge">) => {
    if (await ask(`Leave this commit out? ${LOST}`, "Skip"))
      await repository.run(() => skipOperation(waiting, repository.root));
  };
  // Used only when no operation waits; then Abort takes back the stash and not an operation.
  const [canTakeBack = false] = useRepositoryList(repository, revision, readWayBack);
  const takeBack = async () => {
    const question =
      "Take the stash back? Its files become what they were before, without what you have resolved. The stash is kept.";
    if (await ask(question, "Abort")) await repository.run(() => abortStash(repository.root));
  };
  return (
    <section className="conflicts" aria-label="Conflicts">
      <header>
        <Icon name="triangle-alert" size={15} />
        <span>
          <strong>{operation ? `${operation} in progress` : "Merge conflicts"}</strong>
          {files.length > 0 && ` · ${files.length} conflicted`}
        </span>
      </header>
      <ul>
        {files.map((path) => (
          <ConflictRow
            key={path}
            repository={repository}
            path={path}
            isClean={clean.includes(path)}
            sides={sides}
          />
        ))}
      </ul>
      {operation ? (
        <footer>
          <Button disabled={busy} onClick={() => void giveUp(operation)}>
            Abort
          </Button>
          {operation !== "merge" && (files.length > 0 || isApplying) && (
            <Button
              disabled={busy}
              data-tip="Go on without the commit that is being applied"
              onClick={() => void leaveOut(operation)}
            >
              Skip
            </Button>
          )}
          <Button
            variant="primary"
            disabled={busy || files.length > 0}
            data-tip={files.length > 0 ? "Resolve all conflicts first" : "Continue the operation"}
            onClick={() => void continueWaiting(repository, operation)}
          >
            Continue
          </Button>
        </footer>
      ) : (
        <>
          <p className="conflicts-hint">
            Resolve each file, and you are done. A stash that brought them is kept under Stashes.
          </p>
          {canTakeBack && (
            <footer>
              <Button disabled={busy} onClick={() => void takeBack()}>
                Abort
              </Button>
            </footer>
          )}
        </>
      )}
    </section>
  );
}
