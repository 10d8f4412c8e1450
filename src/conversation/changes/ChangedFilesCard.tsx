/*
 * Sums up the files a session changed and offers to open, undo, review or commit them.
 * reviewStateOf splits them into live ones and those still pending review, and the user's settings
 * decide which of the two are counted, listed or hidden. Undoing and marking go out through
 * callbacks and helpers; the card itself changes no file. Without live files it shrinks to a note
 * on what else changed, or to nothing.
 */
import type { AgentSession, FileMarkChanges } from "../../agents/types.ts";
import { Button } from "../../app/controls/Button.tsx";
import { useAction } from "../../app/useAction.ts";
import { useStored } from "../../app/useStored.ts";
import { loadSettings, onSettingsChange } from "../../services/settings/appSettings.ts";
import { CommitChip } from "../commit/CommitChip.tsx";
import { useOpen } from "../state/keptState.tsx";
import { Disclosure } from "../steps/Disclosure.tsx";
import { LineCount } from "../steps/LineCount.tsx";
import { ChangedFilesList } from "./ChangedFilesList.tsx";
import { type ChangedFile, reviewMarkOf, reviewStateOf } from "./changedFiles.ts";
import { undoFiles } from "./undoChanges.ts";
import "./changedFiles.css";

/**
 * The callbacks also decide what is offered: a button whose callback is missing isn't drawn.
 */
interface Props {
  files: readonly ChangedFile[];
  /** Names others that changed meanwhile. Without the agent's own, they alone are there to be committed. */
  unclear?: string;
  /**
   * The folder of the session. An empty one, or one that starts with "cloud:" or "github:", rules
   * out undoing.
   */
  root: string;
  session: AgentSession;
  onOpenFile?: ((path: string) => void) | undefined;
  onOpenChanges?: (() => void) | undefined;
  /**
   * Takes marks by path. The button marks all pending files at once; the list passes a single
   * file, with null if it is already reviewed.
   */
  onSetReviewed?: ((marks: FileMarkChanges) => void) | undefined;
  onSetReverted?: ((marks: FileMarkChanges) => void) | undefined;
  onFindIssues?: (() => void) | undefined;
  onKeepCompared?: (() => void) | undefined;
}

const sum = (files: readonly ChangedFile[], side: "add" | "del") =>
  files.reduce((total, file) => total + file[side], 0);
/**
 * Gives "1 file", but "0 files" and "2 files".
 */
const fileCount = (files: readonly ChangedFile[]) => `${files.length} file${files.length === 1 ? "" : "s"}`;

/** What the session's agent did to the files, to be looked through, undone or committed. */
export function ChangedFilesCard(props: Props) {
  const {
    files,
    unclear = "",
    root,
    session,
    onOpenFile,
    onOpenChanges,
    onSetReviewed,
    onSetReverted,
  } = props;
  const { reviewedFiles, changesBar } = useStored(onSettingsChange, loadSettings);
  const [open, toggle] = useOpen("changed files", false);
  // One flag for undoing all files or a single one. While it is set, the Undo and Reviewed buttons
  // are disabled and the list is told that it is busy.
  const { busy: isUndoing, run: runUndo } = useAction();
  const { live, pending, isReviewed } = reviewStateOf(files, session);
  // Only this one setting hides the whole card, and only when no file is left to review.
  const isHidden = changesBar === "hide-when-reviewed" && pending.length === 0;
  // With live files the setting decides; without any, the card stays only if there are other
  // changes to name. It comes after the hooks, which must run on each render.
  if (live.length > 0 ? isHidden : !unclear) return null;

  // Undoing needs files on this machine, so a root such as "github:some/project" doesn't qualify.
  const isLocal = root !== "" && !/^(cloud|github):/.test(root);
  // Null takes away both the Undo button and the undo of single files in the list. It needs the
  // callback as well, because undoFiles gets it for setting the marks.
  const undo = isLocal && onSetReverted ? { session, root, listed: live, setMarks: onSetReverted } : null;
  // The files that the title, the line counts and the commit chip go by. With five live files of
  // which two are reviewed, "keep" gives "5 files changed"; any other setting gives "3 files
  // changed" and a note "2 reviewed". Once all five are reviewed, the title under those settings
  // turns into "All 5 files reviewed".
  const counted = reviewedFiles === "keep" ? live : pending;
  const reviewedCount = live.length - pending.length;
  return (
    <section className="changed-files" aria-label="Changed files">
      <header className="changed-files-head">
        {live.length === 0 ? (
          <span className="changed-files-unclear">Also changed meanwhile: {unclear}</span>
        ) : (
          <Disclosure open={open} onClick={toggle} className="changed-files-title">
            <span>
              {counted.length > 0 ? `${fileCount(counted)} changed` : `All ${fileCount(live)} reviewed`}
            </span>
            {reviewedFiles !== "keep" && counted.length > 0 && reviewedCount > 0 && (
              <span className="changed-files-note">{reviewedCount} reviewed</span>
            )}
            <LineCount add={sum(counted, "add")} del={sum(counted, "del")} />
          </Disclosure>
        )}
        <div className="changed-files-actions">
          {onOpenChanges && (
            <Button variant="quiet" data-tip="View all edits in Source Control" onClick={onOpenChanges}>
              View All Edits
            </Button>
          )}
          {undo && pending.length > 0 && (
            <Button
              variant="quiet"
              disabled={isUndoing}
              data-tip="Undo every change still to review, restoring the files to how they were before this session"
              onClick={() => void runUndo(() => undoFiles(pending, undo))}
            >
              Undo
            </Button>
          )}
          {onSetReviewed && pending.length > 0 && (
            <Button
              variant="quiet"
              disabled={isUndoing}
              data-tip="Mark every changed file as reviewed"
              onClick={() =>
                onSetReviewed(Object.fromEntries(pending.map((file) => [file.path, reviewMarkOf(file)])))
              }
            >
              Reviewed
            </Button>
          )}
          {props.onKeepCompared && (
            <Button
              variant="quiet"
              data-tip="Keep this model's result and archive the other sessions in this comparison"
              onClick={props.onKeepCompared}
            >
              Keep this one
            </Button>
          )}
          {props.onFindIssues && (
            <Button
              variant="quiet"
              data-tip="Have a reviewer go through these changes line by line and report problems, without editing anything"
              onClick={props.onFindIssues}
            >
              Find issues
            </Button>
          )}
          <CommitChip
            session={session}
            listed={counted.map(({ path }) => path)}
            onOpenChanges={onOpenChanges}
          />
        </div>
      </header>
      {open && live.length > 0 && (
        <ChangedFilesList
          files={reviewedFiles === "hide" ? pending : live}
          isReviewed={isReviewed}
          collapsesReviewed={reviewedFiles === "collapse"}
          busy={isUndoing}
          onOpenFile={onOpenFile}
          onUndo={undo ? (file) => void runUndo(() => undoFiles([file], undo)) : undefined}
          onMark={
            onSetReviewed &&
            ((file) => onSetReviewed({ [file.path]: isReviewed(file) ? null : reviewMarkOf(file) }))
          }
        />
      )}
    </section>
  );
}
