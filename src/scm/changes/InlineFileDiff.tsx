/*
 * Loads and draws the diff of one file, with a button to stage each part where that is possible. A
 * new file is read whole, any other as a diff with its hunks. The loaded lines and hunks come from
 * one answer, so a button's index fits the hunks it is applied to.
 */
import { Button } from "../../app/controls/Button.tsx";
import { DiffTable } from "../../app/diff/DiffTable.tsx";
import { useAnswer } from "../../app/useAnswer.ts";
import { changedPath } from "../../services/git/paths.ts";
import { stageFile } from "../../services/git/staging.ts";
import type { FileChange } from "../../services/git/status.ts";
import type { DiffLine } from "../../services/git/unifiedDiff.ts";
import { applyHunk, canApplyHunks, type FileHunks } from "../diff/fileHunks.ts";
import { readFileChange, readNewFile } from "../diff/readFileChange.ts";
import { type RepositoryProps, useRepositoryState } from "../repository/useRepository.ts";

interface InlineFileDiffProps extends RepositoryProps {
  change: FileChange;
  staged: boolean;
}
interface Loaded {
  lines: readonly DiffLine[];
  /** Undefined for a new file, which is staged whole. */
  hunks?: FileHunks;
}

/** One file's change under its row. Parts that aren't staged yet can be staged one by one. */
export function InlineFileDiff({ repository, change, staged }: InlineFileDiffProps) {
  const { busy, revision } = useRepositoryState(repository);
  const { path, status, additions, deletions } = change;
  const { root, run } = repository;
  const isNew = status === "??";
  // Other counts tell that the file has changed again.
  const news = [status, additions, deletions, revision];
  // The first list says whose diff this is, the second when it should be read again.
  const loaded = useAnswer([path, root, staged, isNew], news, async (): Promise<Loaded> => {
    // A failed read counts as an empty diff, so the row shows "No textual diff." instead of
    // waiting on.
    try {
      return isNew
        ? { lines: await readNewFile(changedPath(path), root) }
        : await readFileChange(path, staged, root);
    } catch {
      return { lines: [] };
    }
  });

  if (!loaded) return <p className="change-hint">Loading diff…</p>;
  const { lines, hunks } = loaded;
  if (lines.length === 0) return <p className="change-hint">No textual diff.</p>;
  // Without hunks the file is new, so the index is ignored and the whole file is staged.
  const stage = (index: number) =>
    run(() => (hunks ? applyHunk(path, hunks, index, "stage", root) : stageFile(path, root)), { files: [] });
  // Staged rows get no buttons. A new file can be staged whenever it has lines, other files only
  // if canApplyHunks agrees.
  const canStage = !staged && (!hunks || canApplyHunks(hunks));
  return (
    <div className="change-diff">
      <DiffTable
        path={changedPath(path)}
        lines={lines}
        hunkTools={
          canStage
            ? (index) => (
                <Button disabled={busy} data-tip="Stage this change" onClick={() => void stage(index)}>
                  Stage
                </Button>
              )
            : undefined
        }
      />
    </div>
  );
}
