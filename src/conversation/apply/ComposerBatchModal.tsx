/*
 * Lets the user compare proposed files with their present text and write them singly or together.
 * An effect turns the edits into prepared ones, which hold the old text. shownIndex picks the one
 * in the diff editor, and both the list and the Alt keys move it. Writing goes through apply,
 * which notes each written path in applied, so that the buttons leave that file out from then on.
 * The caller should pass the same edits array while the window is open, since another one starts
 * the preparation again.
 */
import { useEffect, useRef, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Modal } from "../../app/controls/Modal.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { useLatest } from "../../app/popup/dismiss.ts";
import { useAction } from "../../app/useAction.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { DiffEditor } from "../diffEditor/DiffEditor.tsx";
import { DiffPresentationToggle } from "../diffEditor/DiffPresentationToggle.tsx";
import { applyComposerFile, type PreparedEdit, prepareComposerEdits } from "./composerEdits.ts";
import type { ComposerEdit } from "./fileCodeBlocks.ts";
import "./composerBatchModal.css";

interface Props {
  edits: ComposerEdit[];
  onClose(): void;
  /** After each file that is applied alone, and once after all. */
  onApplied(): void;
}

/** Shows what an answer proposes for several files beside what they hold now, and writes it. */
export function ComposerBatchModal({ edits, onClose, onApplied }: Props) {
  const [files, setFiles] = useState<PreparedEdit[]>([]);
  const [shownIndex, setShownIndex] = useState(0);
  // Known by path, which is also the key in the list, so no two edits may share one.
  const [applied, setApplied] = useState<ReadonlySet<string>>(new Set());
  const { busy, error, run } = useAction();
  const [unprepared, setUnprepared] = useState("");
  const problem = unprepared || error;
  // Undefined until the files are prepared; the waiting text stands there unless there is a
  // problem to show.
  const shown = files[shownIndex];
  const hasSeveral = files.length > 1;
  useFileKeys(files.length, shownIndex, setShownIndex);

  useEffect(() => {
    let isCurrent = true;
    // Wraps both handlers, so that a result or a failure that arrives after the window has closed,
    // or after other edits have come, is dropped.
    const then =
      <T,>(take: (value: T) => void) =>
      (value: T) => {
        if (isCurrent) take(value);
      };
    prepareComposerEdits(edits).then(
      then(setFiles),
      then((error) => setUnprepared(messageOf(error))),
    );
    return () => {
      isCurrent = false;
    };
  }, [edits]);

  // Serves one file and all of them. Apply All passes only those not yet applied: a written file
  // no longer holds its oldContent, and applyComposerFile would refuse it.
  const apply = (wanted: PreparedEdit[]) =>
    run(async () => {
      // One after another, and the first failure ends the loop. If the second of three is refused,
      // the first stays written and marked, the third is untouched, and onApplied isn't called.
      // Another Apply All then starts at the second.
      for (const file of wanted) {
        await applyComposerFile(file);
        // Starts from the latest set, because the applied of this closure is the one from before
        // the loop. It has to be a new Set, or React would see no change.
        setApplied((paths) => new Set(paths).add(file.path));
      }
      onApplied();
    });

  return (
    <Modal
      title={`Composer · ${files.length} file${files.length === 1 ? "" : "s"}`}
      width={1100}
      className="batch-modal"
      onClose={onClose}
      footer={
        <>
          {hasSeveral && <span className="batch-hint">Alt + ↑ ↓ to move between files</span>}
          <Button onClick={onClose}>Close</Button>
          <Button
            variant="primary"
            busy={busy}
            disabled={files.length === 0}
            onClick={() => void apply(files.filter(({ path }) => !applied.has(path)))}
          >
            Apply All
          </Button>
        </>
      }
    >
      {problem && (
        <p className="batch-problem" role="alert">
          {problem}
        </p>
      )}
      <div className="batch-columns">
        <div className="batch-files">
          {files.map((file, index) => (
            <FileEntry
              key={file.path}
              file={file}
              shown={index === shownIndex}
              applied={applied.has(file.path)}
              onShow={() => setShownIndex(index)}
            />
          ))}
        </div>
        <div className="batch-diff">
          {shown ? (
            <>
              <div className="batch-bar">
                <span className="batch-path">{shown.path}</span>
                <DiffPresentationToggle />
                <Button disabled={busy || applied.has(shown.path)} onClick={() => void apply([shown])}>
                  {applied.has(shown.path) ? "Applied" : "Apply file"}
                </Button>
              </div>
              <div className="batch-editor">
                <DiffEditor path={shown.path} before={shown.oldContent} after={shown.content} />
              </div>
            </>
          ) : (
            !problem && <p className="batch-waiting">Preparing diff…</p>
          )}
        </div>
      </div>
    </Modal>
  );
}

interface FileEntryProps {
  file: PreparedEdit;
  shown: boolean;
  applied: boolean;
  onShow(): void;
}

function FileEntry({ file, shown, applied, onShow }: FileEntryProps) {
  const entry = useRef<HTMLButtonElement>(null);
  // The keys can move to an entry that is scrolled out of sight. "nearest" leaves the list alone
  // when the entry is already visible.
  useEffect(() => {
    if (shown) entry.current?.scrollIntoView({ block: "nearest" });
  }, [shown]);
  return (
    <button
      ref={entry}
      type="button"
      className={`batch-file ${shown ? "is-active" : ""}`}
      aria-current={shown}
      data-tip={file.path}
      onClick={onShow}
    >
      <span>
        <bdi>{file.path}</bdi>
      </span>
      {file.isNew && <small>new</small>}
      {applied && <Icon name="check" size={13} />}
    </button>
  );
}

const STEPS: Record<string, number> = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 };

/** Before the editor, which has other uses for these keys. */
function useFileKeys(count: number, index: number, show: (index: number) => void): void {
  // The listener reads the values through this at the moment of a key, so it needn't be attached
  // again whenever the index changes.
  const latest = useLatest({ count, index, show });
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      const { count, index, show } = latest.current;
      const step = STEPS[event.key];
      // Other keys have no step and go on to the editor, as do all keys while there are fewer than
      // two files. Shift makes no difference.
      if (!step || count < 2 || !event.altKey || event.ctrlKey || event.metaKey) return;
      event.preventDefault();
      event.stopPropagation();
      // Goes round at both ends. Adding count keeps the number from being negative: with three
      // files, up from 0 gives (0 - 1 + 3) % 3 = 2, and down from 2 gives 6 % 3 = 0.
      show((index + step + count) % count);
    };
    // true means the capture phase, in which the window comes before the focused element. The
    // removal needs the same flag, or the listener would stay.
    window.addEventListener("keydown", onKey, true);
    return () => window.removeEventListener("keydown", onKey, true);
  }, [latest]);
}
