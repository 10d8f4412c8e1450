/*
 * Shows the staged and the unstaged change of one file as two tables with buttons at their hunks.
 * `readChanges` reads both diffs, `table` draws one of them, and `button` passes the index of its
 * hunk on to `applyHunk`, by way of the repository's `run`.
 */
import type { ReactNode } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { DiffTable } from "../../app/diff/DiffTable.tsx";
import { useAnswer } from "../../app/useAnswer.ts";
import { NoteLine } from "../../app/work/NoteLine.tsx";
import { readHeadVersion } from "../../services/git/diff.ts";
import { changedPath } from "../../services/git/paths.ts";
import { applyHunk, canApplyHunks, type HunkAction } from "../diff/fileHunks.ts";
import { type FileChangeText, readFileChange, readNewFile } from "../diff/readFileChange.ts";
import { ask } from "../repository/ask.ts";
import { type RepositoryProps, useRepositoryState } from "../repository/useRepository.ts";

interface HunksTabProps extends RepositoryProps {
  path: string;
  staged: boolean;
}

interface Changes {
  staged: FileChangeText;
  unstaged: FileChangeText;
}

/**
 * The head version is asked for only when both diffs are empty. If there is one, the file is known
 * and the change just has no text to show. If not, the file is read as all added: three lines of
 * text give one hunk line and three added ones, while `hunks` stays empty.
 */
async function readChanges(path: string, root: string): Promise<Changes> {
  const [staged, unstaged] = await Promise.all([
    readFileChange(path, true, root),
    readFileChange(path, false, root),
  ]);
  if (staged.lines.length + unstaged.lines.length > 0 || (await readHeadVersion(path, root)) !== null)
    return { staged, unstaged };
  // git compares nothing that it doesn't know yet.
  return { staged, unstaged: { ...unstaged, lines: await readNewFile(changedPath(path), root) } };
}

/** What is staged of the file and what isn't, to be moved part by part. */
export function HunksTab({ repository, path, staged }: HunksTabProps) {
  const { busy, revision, note } = useRepositoryState(repository);
  const { root, run } = repository;
  const changes = useAnswer([path, root], [revision], () => readChanges(path, root));
  if (!changes) return null;

  const button = (change: FileChangeText, index: number, action: HunkAction, label: string): ReactNode => (
    <Button
      variant={action === "discard" ? "danger" : "secondary"}
      disabled={busy}
      data-tip={`${label} this hunk`}
      onClick={async () => {
        // Discarding overwrites the file on disk, while the other two actions change the index
        // only and can be taken back, so only this one asks.
        if (action === "discard" && !(await ask("Discard this hunk? Cannot be undone.", "Discard"))) return;
        // Hands over the hunks as they were drawn, not as they are now, so that `applyHunk` can
        // refuse one that has changed since.
        await run(() => applyHunk(path, change.hunks, index, action, root), { files: [changedPath(path)] });
      }}
    >
      {label}
    </Button>
  );
  // A file new to git has lines but no hunks, and one in conflict has hunks that no patch can
  // hold. Both are drawn without buttons.
  const table = (change: FileChangeText, tools: (index: number) => ReactNode) => (
    <DiffTable
      path={changedPath(path)}
      lines={change.lines}
      hunkTools={change.hunks.hunks.length > 0 && canApplyHunks(change.hunks) ? tools : undefined}
    />
  );
  // Without lines on either side the "Changes" section still appears, to hold the sentence that
  // says so; `staged` picks its wording and nothing else.
  const isEmpty = changes.staged.lines.length === 0 && changes.unstaged.lines.length === 0;
  return (
    <div className="fdiff-hunks">
      {note?.kind === "error" && <NoteLine note={note} onDismiss={() => repository.setNote(null)} />}
      {changes.staged.lines.length > 0 && (
        <section aria-label="Staged">
          <h3>Staged</h3>
          {table(changes.staged, (index) => button(changes.staged, index, "unstage", "Unstage"))}
        </section>
      )}
      {(isEmpty || changes.unstaged.lines.length > 0) && (
        <section aria-label="Changes">
          <h3>Changes</h3>
          {changes.unstaged.lines.length > 0 &&
            table(changes.unstaged, (index) => (
              <>
                {button(changes.unstaged, index, "stage", "Stage")}
                {button(changes.unstaged, index, "discard", "Discard")}
              </>
            ))}
          {isEmpty && (
            <p>
              {staged
                ? "No hunk-level changes (binary or whole-file change)."
                : "No textual changes to stage."}
            </p>
          )}
        </section>
      )}
    </div>
  );
}
