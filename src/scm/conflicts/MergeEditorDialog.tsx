/*
 * Lets the user edit a conflicted file's text, compare both sides and mark the file resolved. The
 * document and the two sides load separately, and the buttons that change or save the text wait
 * for both and for the editor to be shown. Accept buttons change the document's model, which
 * useHasMarkers follows to decide whether saving is open. Save & Resolve then writes the file,
 * checks the disk and the marks once more, and only after that tells git.
 */
import { type KeyboardEvent, useCallback, useEffect, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Modal } from "../../app/controls/Modal.tsx";
import { FileNotice } from "../../app/documents/FileNotice.tsx";
import type { TextDocument } from "../../app/documents/textDocument.ts";
import { useDiskChecks, useDocument, useDocumentState } from "../../app/documents/useDocument.ts";
import { useAction } from "../../app/useAction.ts";
import { failureNote } from "../../app/work/failureNote.ts";
import { NoteLine } from "../../app/work/NoteLine.tsx";
import { DiffEditor } from "../../conversation/diffEditor/DiffEditor.tsx";
import { messageOf } from "../../lib/messageOf.ts";
import { type ConflictVersions, getConflictVersions, markResolved } from "../../services/git/conflicts.ts";
import { isNoText, isNotFound } from "../../services/orchestrator/workspace.ts";
import type { RepositoryProps } from "../repository/useRepository.ts";
import { type ConflictChoice, hasConflictMarkers } from "./conflictMarkers.ts";
import { ResultEditor } from "./ResultEditor.tsx";
import { resolveInModel } from "./resolveInModel.ts";

interface MergeEditorDialogProps extends RepositoryProps {
  path: string;
  onClose(): void;
}

const NO_TEXT =
  "This file isn’t text in an encoding that is known here, so its sides can’t be joined here. Close this, then take one with “Ours” or “Theirs”.";
const NOT_THERE =
  "This file was deleted or renamed, so there is no text to edit. Close this, then settle it with “Ours” or “Theirs”, or leave it so with “Mark Resolved”.";
const JUST_CHANGED = "The file has just changed. Look at it once more, then save it.";
const CHOICES: [ConflictChoice, string][] = [
  ["current", "Accept Current"],
  ["incoming", "Accept Incoming"],
  ["both", "Accept Both"],
];
const MARK_DELAY_MS = 60;

/** One file in conflict: its text with the marks, to be made into what it shall be. */
export function MergeEditorDialog({ repository, path, onClose }: MergeEditorDialogProps) {
  const { root } = repository;
  const { document, error } = useDocument({ path, root });
  const state = useDocumentState(document);
  useDiskChecks(document, true);
  const [sides, setSides] = useState<ConflictVersions | null>(null);
  const [problem, setProblem] = useState("");
  // The flag drops an answer that comes after the dialog has closed or moved to another path. If
  // the versions can't be read, the text is still shown for editing, but isReady stays false and
  // the file can't be resolved from here.
  useEffect(() => {
    let left = false;
    getConflictVersions(path, root).then(
      (versions) => !left && setSides(withPlainEnds(versions)),
      (reason: unknown) => !left && setProblem(messageOf(reason)),
    );
    return () => {
      left = true;
    };
  }, [path, root]);
  const [comparing, setComparing] = useState(false);
  // Stays true once set, even while the comparison takes the editor's place. Otherwise the button
  // that leads back to the result would be disabled.
  const [isShown, setShown] = useState(false);
  // Must be the same function on every render, since ResultEditor lists it among its effect's
  // dependencies and would build the editor anew for each new one.
  const onReady = useCallback(() => setShown(true), []);
  const hasMarkers = useHasMarkers(document, sides);
  const { busy, error: failure, run } = useAction();
  const isReady = document !== undefined && sides !== null && isShown;

  // Each early return or error leaves the dialog open, because onClose comes last. A throw hands
  // the reason to useAction.
  const save = async () => {
    if (!document || !sides) return;
    // Kept to compare after the awaits below, during which the text may change through typing or a
    // new reading from disk. The user should mark only a text that was on screen at the click.
    const seen = document.text;
    await document.save();
    await document.checkDisk();
    // The notice above the text says why.
    if (document.state.dirty || document.state.onDisk !== "as-known") return;
    // The marks are looked for here again because hasMarkers lags behind the typing. The argument
    // 1 asks Monaco for line ends of "\n", the same that withPlainEnds gives the sides; with
    // "\r\n" left in one of them, equal lines would not match.
    if (document.text !== seen || hasConflictMarkers(document.model.getValue(1), sides))
      throw new Error(JUST_CHANGED);
    const { ok, output } = await repository.run(() => markResolved(path, root), { files: [] });
    if (!ok) throw new Error(output);
    onClose();
  };
  // Ctrl+S or Cmd+S writes the file without marking it resolved, so it works with marks still in
  // the text. Preventing the default keeps the browser's own save dialog away.
  const onKey = (event: KeyboardEvent) => {
    if (!(event.metaKey || event.ctrlKey) || event.key.toLowerCase() !== "s") return;
    event.preventDefault();
    void document?.save();
  };
  // The latest action's failure comes before a failure to read the sides, and that before one to
  // open the document. An empty string falls through to the next.
  const told =
    failure ||
    problem ||
    (error ? (isNoText(error) ? NO_TEXT : isNotFound(error) ? NOT_THERE : messageOf(error)) : undefined);
  return (
    <Modal
      title={`Resolve · ${path}`}
      width={1100}
      className="merge-dialog"
      onClose={onClose}
      footer={
        <>
          <Button className="merge-compare" disabled={!isReady} onClick={() => setComparing(!comparing)}>
            {comparing ? "Edit result" : "Compare sides"}
          </Button>
          {CHOICES.map(([choice, label]) => (
            <Button
              key={choice}
              disabled={!isReady || comparing || !hasMarkers}
              data-tip={isReady && !hasMarkers ? "There is no marked place in the text" : undefined}
              onClick={() => document && sides && resolveInModel(document.model, choice, sides)}
            >
              {label}
            </Button>
          ))}
          <Button data-tip="Close; what you have changed stays in the file" onClick={onClose}>
            Cancel
          </Button>
          <Button
            variant="primary"
            busy={busy}
            disabled={!isReady || hasMarkers}
            data-tip={hasMarkers ? "Resolve all conflict markers first" : "Save & mark resolved"}
            onClick={() => void run(save)}
          >
            Save & Resolve
          </Button>
        </>
      }
    >
      {told && <NoteLine note={failureNote(told)} />}
      {document && <FileNotice document={document} state={state} />}
      {!isReady && !told && <p className="merge-opening">Opening the file…</p>}
      {sides && comparing && <DiffEditor path={path} before={sides.ours} after={sides.theirs} />}
      {document && (sides || problem) && !comparing && (
        // biome-ignore lint/a11y/noStaticElementInteractions: a key for all that is in the view
        <div className="merge-text" onKeyDown={onKey}>
          <ResultEditor document={document} markSize={sides?.markSize} onReady={onReady} />
        </div>
      )}
    </Modal>
  );
}

/** The versions with the line ends that the editor gives its text. */
const withPlainEnds = (versions: ConflictVersions): ConflictVersions => ({
  ...versions,
  base: versions.base.replaceAll("\r\n", "\n"),
  ours: versions.ours.replaceAll("\r\n", "\n"),
  theirs: versions.theirs.replaceAll("\r\n", "\n"),
});

/**
 * Follows the text of the document and tells whether git's marks are left in it. It looks at once,
 * then again when typing has paused.
 */
function useHasMarkers(document: TextDocument | undefined, sides: ConflictVersions | null): boolean {
  // Starts as true, so that Save & Resolve stays locked until the text has been looked at.
  const [hasMarkers, setHasMarkers] = useState(true);
  useEffect(() => {
    if (!document || !sides) return;
    const look = () => setHasMarkers(hasConflictMarkers(document.model.getValue(1), sides));
    look();
    let timer: ReturnType<typeof setTimeout>;
    // Every change starts the wait again, so a quick run of keys costs one look through the whole
    // text, 60 ms after the last.
    const following = document.model.onDidChangeContent(() => {
      clearTimeout(timer);
      timer = setTimeout(look, MARK_DELAY_MS);
    });
    // Clears the waiting timer too, or a last look could still set state for a document that was
    // left.
    return () => {
      clearTimeout(timer);
      following.dispose();
    };
  }, [document, sides]);
  return hasMarkers;
}
