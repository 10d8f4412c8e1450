/*
 * Draws one changed file or new folder with its facts, its tools and, when expanded, its content.
 * A file expands to an inline diff, while a folder expands to further rows of the same kind, so
 * ChangeRow and NewFolder call each other. The props are handed down whole, and the staged flag
 * decides which side of the change is shown and which tools fit. The tools work through the
 * repository's run, and destructive ones ask first.
 */
import { useEffect, useState } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { FileIcon } from "../../app/icons/FileIcon.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { useAnswer } from "../../app/useAnswer.ts";
import { useGrowingCount } from "../../app/useGrowingCount.ts";
import { useStored } from "../../app/useStored.ts";
import { LineCount } from "../../conversation/steps/LineCount.tsx";
import { baseName, parentPath } from "../../lib/paths.ts";
import { filesOfChanges } from "../../services/git/commitActions.ts";
import { appendToGitignore } from "../../services/git/gitignore.ts";
import { changedPath } from "../../services/git/paths.ts";
import { deleteUntracked, discardFileChanges, stageFile, unstageFile } from "../../services/git/staging.ts";
import type { FileChange } from "../../services/git/status.ts";
import { shownWorktree } from "../panel/shownWorktree.ts";
import { askBeforeLoss } from "../repository/ask.ts";
import { type RepositoryProps, useRepositoryState } from "../repository/useRepository.ts";
import { ignoreRuleFor, oldPathOf, scmStatusLetter, statusName } from "./changeRows.ts";
import { InlineFileDiff } from "./InlineFileDiff.tsx";

/**
 * Shared by the row, its tools and NewFolder, which passes the props on to its own rows and
 * replaces only change and isFirst.
 */
export interface ChangeRowProps extends RepositoryProps {
  change: FileChange;
  /** The row shows the staged part of the change. */
  staged: boolean;
  busy: boolean;
  /** Of the whole list. */
  isFirst: boolean;
  onOpenFile(path: string): void;
  /** The whole file, also when this row is gone. */
  onShowDiff(path: string, staged: boolean): void;
}

export function ChangeRow(props: ChangeRowProps) {
  const { repository, change, staged, isFirst } = props;
  const [expanded, setExpanded] = useState(false);
  const { wantsDiff } = useStored(shownWorktree.subscribe, shownWorktree.get);
  // wantsDiff is a request in a shared store that the first row fulfils once. It is cleared before
  // expanding, since otherwise the next row to become first would open as well, and a row the user
  // had collapsed would open again on remount.
  useEffect(() => {
    if (!isFirst || !wantsDiff) return;
    shownWorktree.set({ wantsDiff: false });
    setExpanded(true);
  }, [isFirst, wantsDiff]);
  const { path, status, additions = 0, deletions = 0 } = change;
  // A new folder's path ends in a slash, which is cut so that baseName finds a name: "docs/"
  // becomes "docs". The drawing below compares this with the uncut path to choose between a file
  // and a folder icon.
  const file = changedPath(path).replace(/\/$/, "");
  const oldPath = oldPathOf(path);
  // An old path takes precedence over the parent folder, so a moved file shows where it came from.
  const place = oldPath ? `← ${oldPath}` : parentPath(file);
  // The same status can mean different things on each side, so the letter needs staged too.
  const letter = scmStatusLetter(status, staged);
  return (
    <>
      <div className="change">
        <div className="change-facts">
          <button
            type="button"
            className="change-name"
            aria-expanded={expanded}
            data-tip={`${path} — ${expanded ? "collapse" : "expand"} diff`}
            onClick={() => setExpanded(!expanded)}
          >
            <Icon name={expanded ? "chevron-down" : "chevron-right"} size={12} />
            {file === changedPath(path) ? (
              <FileIcon name={baseName(file)} size={15} />
            ) : (
              <Icon name="folder" size={15} />
            )}
            <span className={`change-file ${letter === "D" ? "is-deleted" : ""}`}>{baseName(file)}</span>
            {place && <small className="change-place">{place}</small>}
            {status === "??" && <span className="new-badge">New</span>}
          </button>
          <LineCount add={additions} del={deletions} />
        </div>
        <abbr className={`change-letter is-${letter}`} title={statusName(letter)}>
          {letter}
        </abbr>
        <ChangeTools {...props} />
      </div>
      {expanded &&
        (changedPath(path).endsWith("/") ? (
          <NewFolder {...props} />
        ) : (
          <InlineFileDiff repository={repository} change={change} staged={staged} />
        ))}
    </>
  );
}

/** git names a folder that is all new in one line; its files can be looked at and staged like others. */
function NewFolder(props: ChangeRowProps) {
  const { repository, change } = props;
  const { revision } = useRepositoryState(repository);
  const { root } = repository;
  // The folder's path and the root say which files are wanted; the revision says when the answer
  // may be out of date. Until the first answer files is undefined, which differs from an empty
  // list.
  const files = useAnswer([change.path, root], [revision], () => filesOfChanges([change], root));
  const [count, end] = useGrowingCount(files?.length ?? 0, 200);
  if (!files) return <p className="change-hint">Loading files…</p>;
  if (files.length === 0) return <p className="change-hint">There are no files that git would commit.</p>;
  // The files inherit staged, busy and the callbacks from the folder's row. isFirst is false for
  // them, so a nested row can't take the wantsDiff request meant for the top of the list.
  return (
    <div className="change-folder">
      {files.slice(0, count).map((path) => (
        <ChangeRow key={path} {...props} change={{ path, status: "??" }} isFirst={false} />
      ))}
      {count < files.length && <div ref={end}>…</div>}
    </div>
  );
}

/**
 * Chooses the buttons by what the row is. An unstaged new folder gets ignore, discard and stage,
 * but neither diff nor open, as those need a single file. A deleted file has no open button, and a
 * staged row offers unstage instead of stage and discard.
 */
function ChangeTools(props: ChangeRowProps) {
  const { repository, change, staged, busy, onOpenFile, onShowDiff } = props;
  const { path, status } = change;
  // run is called here without its repository in front, so it must not rely on "this".
  const { root, run } = repository;
  // The git actions get the path as the status gives it, which for a rename also holds the old
  // one. Opening a file and the files lists need this plain path.
  const file = changedPath(path);
  const isUntracked = status === "??";
  const isFolder = file.endsWith("/");
  const isDeleted = scmStatusLetter(status, staged) === "D";
  const tool = { size: 14, disabled: busy };
  const discard = async () => {
    // Reads the state at the moment of the click rather than from the last render, so the question
    // names an operation that is under way now.
    const { operation } = repository.get().status ?? {};
    // A running operation decides the wording first, as with "What came with the merge is left out
    // of it then." Only without one does it matter whether git knows the file.
    const cost = operation
      ? `This cannot be undone. What came with the ${operation} is left out of it then.`
      : `${isUntracked ? "git has no copy of it, so this" : "This"} cannot be undone.`;
    // An untracked file has no earlier version to return to, so discarding means deleting it. Both
    // branches name the file in the files list because its content on disk changes; staging and
    // unstaging pass an empty list, since they touch only the index.
    if (isUntracked) {
      if (await askBeforeLoss(`Delete ${path}? ${cost}`, "Delete", root, "new", [file]))
        await run(() => deleteUntracked(path, root), { files: [file] });
    } else if (
      await askBeforeLoss(`Discard all changes to ${path}? ${cost}`, "Discard", root, "changed", [file])
    ) {
      await run(() => discardFileChanges(path, root), { files: [file] });
    }
  };
  return (
    <span className="change-tools">
      {!isFolder && (
        <IconButton
          {...tool}
          icon="git-compare"
          label="Open full diff"
          onClick={() => onShowDiff(path, staged)}
        />
      )}
      {!isFolder && !isDeleted && (
        <IconButton {...tool} icon="files" label="Open file" onClick={() => onOpenFile(file)} />
      )}
      {isUntracked && (
        <IconButton
          {...tool}
          icon="eye-off"
          label="Add to .gitignore"
          onClick={() => run(() => appendToGitignore(ignoreRuleFor(path), root), { files: [".gitignore"] })}
        />
      )}
      {!staged && <IconButton {...tool} icon="undo" label="Discard changes" onClick={discard} />}
      {staged ? (
        <IconButton
          {...tool}
          icon="minus"
          label="Unstage"
          onClick={() => run(() => unstageFile(path, root), { files: [] })}
        />
      ) : (
        <IconButton
          {...tool}
          icon="plus"
          label="Stage"
          onClick={() => run(() => stageFile(path, root), { files: [] })}
        />
      )}
    </span>
  );
}
