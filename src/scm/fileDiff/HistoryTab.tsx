/*
 * Lists the commits of one file and shows the file as it was in the chosen one beside the working
 * text. The list is read by the effect, an old text only on selection. If reading the list fails,
 * the tab says "No history." as for an empty list.
 */
import { useEffect, useState } from "react";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { DiffEditor } from "../../conversation/diffEditor/DiffEditor.tsx";
import { showFileAtRef } from "../../services/git/diff.ts";
import { type CommitLogEntry, getFileHistory } from "../../services/git/log.ts";
import { changedPath } from "../../services/git/paths.ts";
import { CommitList } from "../history/CommitList.tsx";

interface HistoryTabProps {
  root: string;
  path: string;
  /** The file as it is now. */
  working: string;
}

/** The commits that changed the file, each to be compared with the file as it is. */
export function HistoryTab({ root, path, working }: HistoryTabProps) {
  const [commits, setCommits] = useState<CommitLogEntry[] | null>(null);
  // The sha is set together with its text, so the marked row changes only when the text to compare
  // has arrived.
  const [selected, setSelected] = useState<{ sha: string; text: string } | null>(null);
  useEffect(() => {
    let left = false;
    getFileHistory(path, root).then(
      (found) => !left && setCommits(found),
      () => !left && setCommits([]),
    );
    return () => {
      left = true;
    };
  }, [path, root]);
  // Where the file can't be read at a commit, as in one that deleted it, an empty text stands in
  // and the editor shows all of `working` as added.
  const select = async ({ sha }: CommitLogEntry) =>
    setSelected({ sha, text: await showFileAtRef(sha, path, root).catch(() => "") });
  if (!commits) return null;
  if (commits.length === 0) return <p>No history.</p>;
  return (
    <div className="history">
      <CommitList commits={commits} selected={selected?.sha} onSelect={(commit) => void select(commit)} />
      {selected ? (
        <DiffEditor path={changedPath(path)} before={selected.text} after={working} layout="split" />
      ) : (
        <EmptyState icon="history" title="Select a revision to compare with the working copy." />
      )}
    </div>
  );
}
