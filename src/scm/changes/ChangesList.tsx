/*
 * Lists the repository's changes in a staged and an unstaged section and opens the full diff of a
 * chosen file. The status is split once, and both sections draw their part through Rows, which
 * draws a ChangeRow for each change. Rows report a wanted diff upwards, where one dialog serves
 * the whole list. Staging or unstaging everything goes through the repository's run, and the
 * sections follow from the state it leaves.
 */
import { useState } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { useGrowingCount } from "../../app/useGrowingCount.ts";
import { stageAll, unstageAll } from "../../services/git/staging.ts";
import type { FileChange } from "../../services/git/status.ts";
import { FileDiffDialog } from "../fileDiff/FileDiffDialog.tsx";
import { type RepositoryProps, useRepositoryState } from "../repository/useRepository.ts";
import { ChangeRow, type ChangeRowProps } from "./ChangeRow.tsx";
import { useSplitChanges } from "./useSplitChanges.ts";
import "./changes.css";

interface ChangesListProps extends RepositoryProps {
  onOpenFile(path: string): void;
}

export function ChangesList({ repository, onOpenFile }: ChangesListProps) {
  const { status, busy } = useRepositoryState(repository);
  // The whole list, staged changes included. "No changes." is judged by this one, so it doesn't
  // appear when everything is staged, nor before a status has been loaded.
  const changes = status?.changes ?? [];
  const { staged, unstaged } = useSplitChanges({ repository });
  const { root, run } = repository;
  // Null while the dialog is closed. It is held above the rows because staging or discarding can
  // remove the row from which the dialog was opened.
  const [shown, setShown] = useState<{ path: string; staged: boolean } | null>(null);
  // What both sections share; each adds its own changes, staged and isFirst.
  const rows = {
    repository,
    onOpenFile,
    onShowDiff: (path: string, staged: boolean) => setShown({ path, staged }),
  };
  return (
    <div className="changes">
      {staged.length > 0 && (
        <section aria-label="Staged">
          <header>
            <h3>Staged</h3>
            <small className="changes-count">{staged.length}</small>
            <IconButton
              icon="minus"
              size={14}
              label="Unstage all"
              disabled={busy}
              onClick={() => run(() => unstageAll(root), { files: [] })}
            />
          </header>
          <Rows {...rows} changes={staged} staged isFirst />
        </section>
      )}
      <section aria-label="Changes">
        <header>
          <h3>Changes</h3>
          <small className="changes-count">{unstaged.length}</small>
          {unstaged.length > 0 && (
            <IconButton
              icon="plus"
              size={14}
              label="Stage all"
              disabled={busy}
              onClick={() => run(() => stageAll(root), { files: [] })}
            />
          )}
        </header>
        <Rows {...rows} changes={unstaged} staged={false} isFirst={staged.length === 0} />
        {status && changes.length === 0 && <p className="changes-none">No changes.</p>}
      </section>
      {shown && <FileDiffDialog repository={repository} {...shown} onClose={() => setShown(null)} />}
    </div>
  );
}

/**
 * Leaves out busy on purpose of the type: Rows reads it from the repository state itself and
 * passes it to each row.
 */
interface RowsProps extends ChangesListProps, Pick<ChangeRowProps, "staged" | "onShowDiff"> {
  changes: readonly FileChange[];
  /** Nothing stands above it. */
  isFirst: boolean;
}

/**
 * At most one top row counts as first across both sections. With 2 staged and 3 unstaged changes
 * it is the first staged one; with nothing staged it is the first unstaged one. More than one
 * would let several rows answer a single wantsDiff request.
 */
function Rows({ changes, isFirst, ...props }: RowsProps) {
  const { busy } = useRepositoryState(props.repository);
  // Only part of a long list is drawn. With 450 changes and a count of 200, the "…" row follows
  // the 200th and stays until the count reaches 450.
  const [count, end] = useGrowingCount(changes.length, 200);
  return (
    <>
      {changes.slice(0, count).map((change, index) => (
        <ChangeRow
          key={change.path}
          {...props}
          change={change}
          busy={busy}
          isFirst={isFirst && index === 0}
        />
      ))}
      {count < changes.length && <div ref={end}>…</div>}
    </>
  );
}
