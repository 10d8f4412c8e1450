/*
 * Draws one row for each changed file and, when reviewed files are to be collapsed, moves those
 * behind a line that opens and closes them. It holds neither files nor marks: the caller decides
 * through `isReviewed` what counts as reviewed, and clicks go back to it through the optional
 * callbacks. The only state kept here is whether the reviewed part is open.
 */
import { IconButton } from "../../app/controls/Button.tsx";
import { FileIcon } from "../../app/icons/FileIcon.tsx";
import { baseName, parentPath } from "../../lib/paths.ts";
import { useOpen } from "../state/keptState.tsx";
import { Disclosure } from "../steps/Disclosure.tsx";
import { LineCount } from "../steps/LineCount.tsx";
import type { ChangedFile } from "./changedFiles.ts";

interface Props {
  files: readonly ChangedFile[];
  /**
   * Decides both the part of the list that a file falls into and the look of its row, so it has to
   * give the same answer throughout a render.
   */
  isReviewed(file: ChangedFile): boolean;
  /** Reviewed files lie behind a line of their own. */
  collapsesReviewed: boolean;
  /** An undo is under way. */
  busy: boolean;
  /** Shows what has changed in it. */
  onOpenFile?: ((path: string) => void) | undefined;
  /**
   * Each of these callbacks brings its own button: left out, the button isn't drawn at all,
   * whereas `busy` only disables it.
   */
  onUndo?: ((file: ChangedFile) => void) | undefined;
  onMark?: ((file: ChangedFile) => void) | undefined;
}

export function ChangedFilesList(props: Props) {
  const { files, isReviewed, collapsesReviewed } = props;
  const [showsReviewed, toggleReviewed] = useOpen("reviewed files", false);
  // Without collapsing, this part stays empty and reviewed files keep their place among the
  // others. With it, five files of which two are reviewed give three rows and the line “2
  // reviewed”.
  const reviewed = collapsesReviewed ? files.filter(isReviewed) : [];
  const listed = collapsesReviewed ? files.filter((file) => !isReviewed(file)) : files;
  // The path is the key, so a path may occur only once in `files`; `mergeChangedFiles` sees to
  // that by summing duplicates.
  const line = (file: ChangedFile) => (
    <FileLine key={file.path} {...props} file={file} reviewed={isReviewed(file)} />
  );
  return (
    <div className="changed-files-list">
      {listed.map(line)}
      {reviewed.length > 0 && (
        <Disclosure open={showsReviewed} onClick={toggleReviewed} className="changed-files-reviewed">
          {reviewed.length} reviewed
        </Disclosure>
      )}
      {showsReviewed && reviewed.map(line)}
    </div>
  );
}

function FileLine({
  file,
  reviewed,
  busy,
  onOpenFile,
  onUndo,
  onMark,
}: Props & { file: ChangedFile; reviewed: boolean }) {
  const { path, add, del, isNew } = file;
  const folder = parentPath(path);
  return (
    <div className={`changed-file ${reviewed ? "is-reviewed" : ""}`}>
      <button
        type="button"
        className="changed-file-name"
        data-tip={`Open ${path}`}
        onClick={() => onOpenFile?.(path)}
      >
        <FileIcon name={baseName(path)} size={14} />
        <span>{baseName(path)}</span>
        {folder && <span className="changed-file-folder">{folder}</span>}
        {isNew && <span className="new-badge">New</span>}
      </button>
      <LineCount add={add} del={del} />
      {onOpenFile && (
        <IconButton
          icon="git-compare"
          size={14}
          label={`Open changes of ${baseName(path)}`}
          tip="Open changes in diff editor"
          onClick={() => onOpenFile(path)}
        />
      )}
      {onUndo && !reviewed && (
        <IconButton
          icon="undo"
          size={14}
          disabled={busy}
          label={`Undo changes of ${baseName(path)}`}
          tip="Undo — restore this file to how it was before the session"
          onClick={() => onUndo(file)}
        />
      )}
      {onMark && (
        <IconButton
          icon="check"
          size={14}
          disabled={busy}
          active={reviewed}
          aria-pressed={reviewed}
          label={`${baseName(path)} reviewed`}
          tip={reviewed ? "Mark as not reviewed" : "Mark as reviewed"}
          onClick={() => onMark(file)}
        />
      )}
    </div>
  );
}
