import { IconButton } from "../../app/controls/Button.tsx";
import { useGrowingCount } from "../../app/useGrowingCount.ts";
import { stageAll, unstageAll } from "../../services/git/staging.ts";
import type { FileChange } from "../../services/git/status.ts";
import { type RepositoryProps, useRepositoryState } from "../repository/useRepository.ts";
import { ChangeRow } from "./ChangeRow.tsx";
import { useSplitChanges } from "./useSplitChanges.ts";
import "./changes.css";

interface ChangesListProps extends RepositoryProps {
  onOpenFile(path: string): void;
}

export function ChangesList({ repository, onOpenFile }: ChangesListProps) {
  const { status, busy } = useRepositoryState(repository);
  const changes = status?.changes ?? [];
  const { staged, unstaged } = useSplitChanges({ repository });
  const { root, run } = repository;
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
          <Rows repository={repository} changes={staged} staged isFirst onOpenFile={onOpenFile} />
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
        <Rows
          repository={repository}
          changes={unstaged}
          staged={false}
          isFirst={staged.length === 0}
          onOpenFile={onOpenFile}
        />
        {status && changes.length === 0 && <p className="changes-none">No changes.</p>}
      </section>
    </div>
  );
}

interface RowsProps extends ChangesListProps {
  changes: readonly FileChange[];
  staged: boolean;
  /** Nothing stands above it. */
  isFirst: boolean;
}

function Rows({ repository, changes, staged, isFirst, onOpenFile }: RowsProps) {
  const { busy } = useRepositoryState(repository);
  const [count, end] = useGrowingCount(changes.length, 200);
  return (
    <>
      {changes.slice(0, count).map((change, index) => (
        <ChangeRow
          key={change.path}
          repository={repository}
          change={change}
          staged={staged}
          busy={busy}
          isFirst={isFirst && index === 0}
          onOpenFile={onOpenFile}
        />
      ))}
      {count < changes.length && <div ref={end}>…</div>}
    </>
  );
}
