/*
 * Shows the checkpoints of one folder in a dialog and lets the user create, restore and delete
 * them. The three actions go through `run`, which hands the work to `useAction` for the busy mark
 * and the error text, and reads the list again afterwards whether the work succeeded or not. The
 * list is never edited in place: what is on the screen is what `allCheckpoints` last answered.
 * Restoring closes the dialog, while creating and deleting leave it open.
 */
import { useCallback, useEffect, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { Modal } from "../../app/controls/Modal.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { textsOf } from "../../app/documents/documents.ts";
import type { FilePlace } from "../../app/documents/textDocument.ts";
import { showToast, showUndo } from "../../app/notices/notices.ts";
import { useAction } from "../../app/useAction.ts";
import { isCodeFile } from "../../lib/fileKind.ts";
import { leftOutText } from "../../services/git/checkpoints.ts";
import {
  allCheckpoints,
  checkpointAge,
  removeWorkspaceCheckpoint,
  restoreWorkspaceCheckpoint,
  saveCheckpoint,
  type WorkspaceCheckpoint,
} from "./workspaceCheckpoints.ts";
import "./checkpointsDialog.css";

interface CheckpointsDialogProps {
  /** "" when no folder is open. */
  root: string;
  openFiles: readonly FilePlace[];
  onClose(): void;
}

/** Keeps the state of the folder, and brings an earlier one back. */
export function CheckpointsDialog({ root, openFiles, onClose }: CheckpointsDialogProps) {
  // Null until the first answer, so that the “No checkpoints yet” notice doesn't flash up while
  // the list is being read.
  const [checkpoints, setCheckpoints] = useState<WorkspaceCheckpoint[] | null>(null);
  const [name, setName] = useState("");
  const [fullTree, setFullTree] = useState(true);
  const { doing, error, run: attempt } = useAction();
  // Editors can hold files of several folders; only code files of this one are saved. Their number
  // also fills the placeholder and, without the full snapshot, decides whether Create can be
  // pressed.
  const files = openFiles.filter((file) => file.root === root && isCodeFile(file.path));

  // `void` makes this return nothing, which the effect below relies on: React would take a
  // returned value for a cleanup function. It changes only with `root`, so another folder causes a
  // new read.
  const readList = useCallback(() => void allCheckpoints(root).then(setCheckpoints), [root]);
  useEffect(readList, [readList]);

  // `what` comes back as `doing` and marks the busy button: “create” for the form, the
  // checkpoint's id for a row's Restore.
  const run = (what: string, work: () => Promise<void>) =>
    // A restore that failed has made one, too.
    attempt(() => work().finally(readList), what);
  const create = () =>
    run("create", async () => {
      // `made` is the name as stored, which differs from the typed one when that was blank or had
      // spaces around it. The texts are fetched when the user submits, so unsaved edits up to then
      // are in.
      const { leftOut, name: made } = await saveCheckpoint(name, root, await textsOf(files), fullTree);
      // Reached only after a successful save; after a failure the typed name stays for another
      // try.
      setName("");
      const missing = leftOutText(leftOut);
      if (missing)
        showToast({
          text: `“${made}” lacks ${missing}: too much for a checkpoint. Restoring it won’t bring them back.`,
          duration: 0,
        });
    });
  const restore = ({ id, name: restored, leftOut }: WorkspaceCheckpoint) =>
    run(id, async () => {
      // `textsOf` is handed over uncalled: the restore asks for the present texts itself, once its
      // turn has come, so edits made while it waits are kept too.
      await restoreWorkspaceCheckpoint(id, root, textsOf);
      const missing = leftOutText(leftOut);
      showToast({
        kind: missing ? "info" : "ok",
        text: `“${restored}” is back${missing && `, but for ${missing} that were too much for it`}. What it replaced is a checkpoint, too.`,
        ...(missing && { duration: 0 }),
      });
      // A failed restore throws before this line, so the dialog stays open and can show the error.
      onClose();
    });
  const remove = ({ id, name: removed }: WorkspaceCheckpoint) =>
    run("delete", async () => {
      const bringBack = await removeWorkspaceCheckpoint(id, root);
      // Undo goes through `run` as well, so that the list shows the returned checkpoint and a
      // failure is reported.
      showUndo(`“${removed}” deleted`, () => void run("bring back", bringBack));
    });
  return (
    <Modal title="Checkpoints" width={560} className="cps" onClose={onClose}>
      <form
        className="cps-new"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          void create();
        }}
      >
        <TextField
          aria-label="Name of the checkpoint"
          placeholder={`Snapshot ${files.length} open file${files.length === 1 ? "" : "s"}…`}
          value={name}
          onChange={(event) => setName(event.target.value)}
        />
        <Button
          variant="primary"
          type="submit"
          disabled={!fullTree && files.length === 0}
          data-tip={fullTree || files.length > 0 ? undefined : "No file of this folder is open"}
          busy={doing === "create"}
        >
          Create
        </Button>
        <label>
          <input type="checkbox" checked={fullTree} onChange={(event) => setFullTree(event.target.checked)} />
          Full project snapshot (git) — roll back every tracked file, not just open ones
        </label>
      </form>
      {error && (
        <p className="cps-problem" role="alert">
          {error}
        </p>
      )}
      {checkpoints?.length === 0 && (
        <EmptyState
          icon="history"
          title="No checkpoints yet. Create one before an agent run to enable rollback."
        />
      )}
      <ul className="cps-list">
        {checkpoints?.map((checkpoint) => (
          <li key={checkpoint.id}>
            <div>
              <strong>{checkpoint.name}</strong>
              {checkpoint.fullTree && (
                <span className="cps-badge" data-tip="Full project git snapshot">
                  full tree
                </span>
              )}
              <small>
                {checkpoint.files.length > 0 && `${checkpoint.files.length} files · `}
                {checkpointAge(checkpoint.createdAt)}
                {checkpoint.leftOut && ` · without ${leftOutText(checkpoint.leftOut)}`}
              </small>
            </div>
            <Button
              aria-label={`Restore ${checkpoint.name}`}
              busy={doing === checkpoint.id}
              onClick={() => void restore(checkpoint)}
            >
              Restore
            </Button>
            <Button
              variant="quiet"
              aria-label={`Delete ${checkpoint.name}`}
              onClick={() => void remove(checkpoint)}
            >
              Delete
            </Button>
          </li>
        ))}
      </ul>
    </Modal>
  );
}
