/*
 * Turns an instruction about a range of a document into a reviewed edit. `start` hands the
 * captured part to `proposeEdit`, whose growing proposals land in state and flow down to
 * `ReviewPane`. The pane gives its editor back through the `review` ref, from which `apply` reads
 * the decided text. The bar shows the input until the proposal is whole, then the buttons for
 * deciding. The document's model stays untouched until `applyText` merges the result with what the
 * file holds by then.
 */
import type { IRange } from "monaco-editor";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { ShortcutKeys } from "../../app/controls/ShortcutKeys.tsx";
import type { TextDocument } from "../../app/documents/textDocument.ts";
import { replaceText } from "../../app/documents/textEdits.ts";
import { useLatest } from "../../app/popup/dismiss.ts";
import { useDraft } from "../../app/useDraft.ts";
import { merge } from "../../lib/merge.ts";
import { baseName } from "../../lib/paths.ts";
import { plainFailure } from "../../lib/plainFailure.ts";
import { absolutePathOf } from "../../services/workspace/index.ts";
import { type EditedPart, type Proposal, partOf, proposeEdit, wholeText } from "./proposeEdit.ts";
import { ReviewPane } from "./ReviewPane.tsx";
import type { ReviewEditor } from "./reviewEditor.ts";
import "./inlineEdit.css";

interface InlineEditProps {
  document: TextDocument;
  /** What is to be rewritten; a new one takes the focus back to the bar. */
  range: IRange;
  /** Another file is shown. */
  hidden: boolean;
  /** The proposal takes the place of the text. */
  onReview(isShown: boolean): void;
  onClose(): void;
}

/** The user says what to change; the answer is shown while it is written, and decided on change by change. */
export function InlineEdit({ document, range, hidden, onReview, ...props }: InlineEditProps) {
  const { path, root } = document.place;
  // Strings copied from the model, not a live range. They are what the model is asked about and
  // also the base of the merge in `applyText`.
  const [part, setPart] = useState(() => partOf(document.model, range));
  const field = useRef<HTMLInputElement>(null);
  const [instruction, setInstruction] = useDraft(`change to ${absolutePathOf({ path }, root)}`, "");
  const [proposal, setProposal] = useState<Proposal | null>(null);
  const [problem, setProblem] = useState("");
  // Doubles as the busy flag: while it is set, the input is read-only and `start` returns at once.
  const [request, setRequest] = useState<AbortController | null>(null);
  const review = useRef<ReviewEditor>(null);
  useEffect(() => onReview(proposal !== null), [proposal, onReview]);
  // The cleanup holds the controller of its own render, so a request ends when the component goes
  // away. After a normal end it aborts a request that is already over, which changes nothing.
  useEffect(() => () => request?.abort(), [request]);

  // Read through a ref so that the end of a request doesn't run the effect below. With the state
  // as a dependency, the part would be taken anew just when the answer made for the old one is
  // complete.
  const isAsking = useLatest(request !== null);
  useEffect(() => {
    // A running answer is being fitted into the present part, so a new range only moves the focus
    // then.
    if (!isAsking.current) setPart(partOf(document.model, range));
    field.current?.focus();
  }, [document, range, isAsking]);

  const onClose = () => {
    setInstruction("");
    props.onClose();
  };
  const start = async () => {
    if (!instruction.trim() || request) return;
    const own = new AbortController();
    setRequest(own);
    setProblem("");
    try {
      // Pieces that still arrive after an abort must not bring a proposal back.
      const show = (next: Proposal) => !own.signal.aborted && setProposal(next);
      await proposeEdit({ instruction: instruction.trim(), path, part }, show, own.signal);
    } catch (error) {
      // A half-written proposal can't be applied, so a failure drops it and leaves the instruction
      // for another try. An abort comes through here too, but shows no message.
      setProposal(null);
      if (!own.signal.aborted) setProblem(plainFailure(error));
    } finally {
      setRequest(null);
    }
  };
  const apply = () => {
    if (!review.current || !proposal?.isWhole) return;
    if (applyText(document, part, review.current.text())) onClose();
    else setProblem("The file has changed, and the place is no longer sure. Cancel, and ask again.");
  };
  const onKey = (event: KeyboardEvent) => {
    // Runs in the capture phase, before the review's editor sees the key. Enter in the input asks,
    // Enter elsewhere applies, and Enter on a button is left to that button.
    const isField = event.target instanceof HTMLInputElement;
    if (event.key === "Escape") onClose();
    else if (event.key === "Enter" && !(event.target instanceof HTMLButtonElement))
      isField ? void start() : apply();
    else return;
    event.preventDefault();
    event.stopPropagation();
  };
  return (
    <div className={`iedit ${proposal ? "is-review" : ""}`} hidden={hidden} onKeyDownCapture={onKey}>
      {proposal?.isWhole ? (
        <div className="iedit-bar">
          <span className="iedit-title">Reviewing change · {baseName(path)}</span>
          <span className="iedit-hint">
            Accept / Reject each hunk inline <ShortcutKeys keys="Y" /> <ShortcutKeys keys="N" />
          </span>
          <span className="iedit-buttons">
            <Button variant="quiet" onClick={() => review.current?.decideAll("rejected")}>
              Reject all
            </Button>
            <Button variant="quiet" onClick={() => review.current?.decideAll("accepted")}>
              Accept all
            </Button>
            <Button onClick={onClose}>
              Cancel <ShortcutKeys keys="Esc" />
            </Button>
            <Button variant="primary" onClick={apply}>
              Apply <ShortcutKeys keys="⏎" />
            </Button>
          </span>
        </div>
      ) : (
        <div className="iedit-bar">
          <ShortcutKeys keys="⌘K" />
          <input
            ref={field}
            aria-label="What to change"
            placeholder="Describe the edit… (Enter to apply, Esc to cancel)"
            value={instruction}
            readOnly={request !== null}
            onChange={(event) => setInstruction(event.target.value)}
          />
          {request && (
            <>
              <span role="status">editing…</span>
              <Button icon="square" onClick={onClose}>
                Stop
              </Button>
            </>
          )}
        </div>
      )}
      {problem && (
        <p className="iedit-problem" role="alert">
          {problem}
        </p>
      )}
      {proposal && (
        <ReviewPane
          path={path}
          original={wholeText(part)}
          proposal={proposal}
          hidden={hidden}
          handle={review}
        />
      )}
    </div>
  );
}

/** One step for undo. What was changed in the file elsewhere stays; answers false when that can't be. */
function applyText({ model }: TextDocument, part: EditedPart, text: string): boolean {
  // The captured text is the base, with the reviewed text and the file's present text as its two
  // descendants. The 1 asks for "\n" line ends, as in `partOf`; otherwise a file with "\r\n" would
  // seem changed in each line.
  const next = merge(wholeText(part), text, model.getValue(1));
  if (next === null) return false;
  // The merge worked with "\n" only, so the file's own line ends are put back before writing.
  replaceText(model, next.replaceAll("\n", model.getEOL()));
  return true;
}
