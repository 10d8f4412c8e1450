/*
 * Lists the files that a cloud run has changed, with their patches, by asking the service again
 * and again while the run is live. The whole list opens from its heading, and within it each row
 * opens the patch of its file. Which row is open is kept in the list and not in the rows, so that
 * opening one closes the other.
 */
import { useState } from "react";
import { UnifiedDiffView } from "../../app/diff/UnifiedDiffView.tsx";
import { FileIcon } from "../../app/icons/FileIcon.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import type { CloudChangedFile } from "../../lib/cloudRuns/records.ts";
import { baseName, parentPath } from "../../lib/paths.ts";
import { getCloudSessionChanges } from "../../services/cloudRuns/index.ts";
import { Disclosure } from "../steps/Disclosure.tsx";
import { LineCount } from "../steps/LineCount.tsx";
import "../changes/changedFiles.css";
import "./cloudRun.css";

/**
 * Applies only while the run is live; afterwards `live && REFRESH_MS` is false, and there is no
 * interval.
 */
const REFRESH_MS = 15_000;

interface Props {
  sessionId: string;
  live: boolean;
}

/** The files that a run has changed on its own machine. */
export function CloudSessionChanges({ sessionId, live }: Props) {
  // What the end has brought is another question: it is asked once more.
  const changes = useCloudQuery(
    ["runs", sessionId, "changes", live],
    () => getCloudSessionChanges(sessionId),
    {
      refreshEvery: live && REFRESH_MS,
      keepsAnswer: true,
    },
  );
  const [open, setOpen] = useState(false);
  // The name of the one file whose patch is open, or null. It outlasts a refresh and the closing
  // of the list, so the same patch is open when the list opens again.
  const [shown, setShown] = useState<string | null>(null);
  // The defaults cover the time before the first answer, which therefore looks like a run without
  // changes: nothing is drawn.
  const { files = [], additions = 0, deletions = 0, source, base } = changes.data ?? {};
  if (files.length === 0) return null;
  return (
    <section className="changed-files" aria-label="Changed files">
      <header className="changed-files-head">
        <Disclosure open={open} onClick={() => setOpen(!open)} className="changed-files-title">
          <span>
            {files.length} file{files.length === 1 ? "" : "s"} changed
            {source === "branch" && base && ` vs ${base}`}
          </span>
          <LineCount add={additions} del={deletions} />
        </Disclosure>
      </header>
      {open && (
        <div className="changed-files-list">
          {files.map((file) => (
            <FilePatch
              key={file.filename}
              file={file}
              open={file.filename === shown}
              onToggle={() => setShown(file.filename === shown ? null : file.filename)}
            />
          ))}
        </div>
      )}
    </section>
  );
}

/** The names that git puts above the changes stand in the row already. */
const withoutHead = (patch: string) => patch.slice(Math.max(0, patch.search(/^@@/m)));

interface FilePatchProps {
  file: CloudChangedFile;
  open: boolean;
  onToggle(): void;
}

/**
 * The patch is shown from its first line that starts with `@@`. If there is none, the search gives
 * -1, which is raised to 0 so that the whole text stays. A truncated patch shows both what there
 * is and the note; a missing one only the note.
 */
function FilePatch({
  file: { filename, additions, deletions, patch, truncated },
  open,
  onToggle,
}: FilePatchProps) {
  const folder = parentPath(filename);
  return (
    <>
      <Disclosure open={open} onClick={onToggle} className="changed-file cloud-file">
        <FileIcon name={baseName(filename)} size={14} />
        <span>{baseName(filename)}</span>
        <span className="changed-file-folder">{folder}</span>
        <LineCount add={additions} del={deletions} />
      </Disclosure>
      {open && (
        <div className="cloud-patch">
          {patch && <UnifiedDiffView unified={withoutHead(patch)} />}
          {(truncated || !patch) && <p>Too large or binary to show here — open the pull request.</p>}
        </div>
      )}
    </>
  );
}
