import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import {
  abortMerge,
  abortOperation,
  abortRebase,
  continueMerge,
  continueOperation,
  continueRebase,
  resolveConflictWithSide,
} from "../../services/git/conflicts.ts";
import type { GitOperation, GitStatus } from "../../services/git/status.ts";
import { conflictedFiles } from "../changes/changeRows.ts";
import { ask } from "../repository/ask.ts";
import { type RepositoryProps, useRepositoryState } from "../repository/useRepository.ts";
import { MergeEditorDialog } from "./MergeEditorDialog.tsx";
import "./conflicts.css";

/** Shown while a merge or the like waits for the user. */
export function ConflictsSection({ repository }: RepositoryProps) {
  const { status } = useRepositoryState(repository);
  if (!status?.operation && !status?.hasConflicts) return null;
  return <WaitingOperation repository={repository} status={status} />;
}

const abort = (operation: GitOperation | null, root: string) => {
  if (operation === "rebase") return abortRebase(root);
  if (operation === "cherry-pick" || operation === "revert") return abortOperation(operation, root);
  return abortMerge(root);
};
const goOn = (operation: GitOperation | null, root: string) => {
  if (operation === "rebase") return continueRebase(root);
  if (operation === "cherry-pick" || operation === "revert") return continueOperation(operation, root);
  return continueMerge(root);
};

function WaitingOperation({ repository, status }: RepositoryProps & { status: GitStatus }) {
  const { busy } = useRepositoryState(repository);
  const files = conflictedFiles(status.changes);
  const [edited, setEdited] = useState<string | null>(null);
  const { operation } = status;
  const { root, run } = repository;
  const take = (path: string, side: "ours" | "theirs") => () =>
    run(() => resolveConflictWithSide(path, side, root));
  const giveUp = async () => {
    const question = `Abort the ${operation ?? "merge"}? What you have resolved and changed since it began is lost.`;
    if (await ask(question, "Abort")) await run(() => abort(operation, root));
  };
  return (
    <section className="conflicts" aria-label="Conflicts">
      <header>
        <Icon name="triangle-alert" size={15} />
        <strong>{operation ? `${operation} in progress` : "Merge conflicts"}</strong>
        {files.length > 0 && <span> · {files.length} conflicted</span>}
      </header>
      <ul>
        {files.map((path) => (
          <li key={path}>
            <button
              type="button"
              className="conflict-name"
              data-tip="Open merge editor"
              onClick={() => setEdited(path)}
            >
              <Icon name="git-merge" size={14} />
              <span>{path}</span>
            </button>
            <Button disabled={busy} data-tip="Accept current (ours)" onClick={take(path, "ours")}>
              Ours
            </Button>
            <Button disabled={busy} data-tip="Accept incoming (theirs)" onClick={take(path, "theirs")}>
              Theirs
            </Button>
          </li>
        ))}
      </ul>
      <footer>
        <Button disabled={busy} onClick={() => void giveUp()}>
          Abort
        </Button>
        <Button
          variant="primary"
          disabled={busy || files.length > 0}
          data-tip={files.length > 0 ? "Resolve all conflicts first" : "Continue the operation"}
          onClick={() => run(() => goOn(operation, root))}
        >
          Continue
        </Button>
      </footer>
      {edited !== null && (
        <MergeEditorDialog repository={repository} path={edited} onClose={() => setEdited(null)} />
      )}
    </section>
  );
}
