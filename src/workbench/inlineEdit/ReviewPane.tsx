/*
 * Hosts the review's editor in a div and keeps it in step with the proposal. The first effect
 * loads the code editor and opens a review, which goes into state; the later effects then focus it
 * and feed it proposals, and `handle` passes it to the parent. Proposals that arrive during
 * loading may be skipped, because the newest one is handed over as soon as the review exists.
 */
import { type RefObject, useEffect, useImperativeHandle, useRef, useState } from "react";
import { codeViewOptions } from "../../app/codeEditor/codeViewOptions.ts";
import { loadCodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { isFocusLost } from "../../app/lostFocus.ts";
import { showError } from "../../app/notices/notices.ts";
import { focusNextFrame } from "../../app/popup/dismiss.ts";
import type { Proposal } from "./proposeEdit.ts";
import { openReview, type ReviewEditor } from "./reviewEditor.ts";

interface ReviewPaneProps {
  path: string;
  original: string;
  proposal: Proposal;
  /** Another file is shown. */
  hidden: boolean;
  /**
   * Null until the code editor has loaded, so the parent has to check before it calls.
   */
  handle: RefObject<ReviewEditor | null>;
}

/** In the file's view, or nowhere. Keys that are typed elsewhere must not decide on a change that nobody has read. */
const isUserHere = (pane: Element) =>
  isFocusLost() || pane.closest(".fview")?.contains(document.activeElement) === true;

export function ReviewPane({ path, original, proposal, hidden, handle }: ReviewPaneProps) {
  const container = useRef<HTMLDivElement>(null);
  const [review, setReview] = useState<ReviewEditor | null>(null);
  useImperativeHandle<ReviewEditor | null, ReviewEditor | null>(handle, () => review, [review]);
  useEffect(() => {
    // Covers a pane that is closed during loading: the cleanup has run by then, and an editor
    // created afterwards would never be disposed.
    let left = false;
    let opened: ReviewEditor | undefined;
    const open = async () => {
      const monaco = await loadCodeEditor();
      if (left || !container.current) return;
      opened = openReview(monaco, container.current, { path, original, options: codeViewOptions() });
      setReview(opened);
    };
    open().catch(showError);
    return () => {
      left = true;
      opened?.dispose();
    };
  }, [path, original]);
  useEffect(() => {
    if (!review || hidden) return;
    // The container is looked up again inside the callback, as the pane can be gone by the next
    // frame.
    focusNextFrame(() => container.current && isUserHere(container.current) && review.focus());
  }, [review, hidden]);
  useEffect(() => review?.propose(proposal.text, proposal.isWhole), [review, proposal]);
  return <div ref={container} className="fview-code" />;
}
