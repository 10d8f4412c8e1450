import { type RefObject, useEffect, useImperativeHandle, useRef, useState } from "react";
import { codeViewOptions } from "../../app/codeEditor/codeViewOptions.ts";
import { loadCodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { showError } from "../../app/notices/notices.ts";
import type { Proposal } from "./proposeEdit.ts";
import { openReview, type ReviewEditor } from "./reviewEditor.ts";

interface ReviewPaneProps {
  path: string;
  original: string;
  proposal: Proposal;
  handle: RefObject<ReviewEditor | null>;
}

/** In the file's view, or nowhere. Keys that are typed elsewhere must not decide on a change that nobody has read. */
const isUserHere = (pane: Element) =>
  document.activeElement === document.body ||
  pane.closest(".fview")?.contains(document.activeElement) === true;

export function ReviewPane({ path, original, proposal, handle }: ReviewPaneProps) {
  const container = useRef<HTMLDivElement>(null);
  const [review, setReview] = useState<ReviewEditor | null>(null);
  useImperativeHandle<ReviewEditor | null, ReviewEditor | null>(handle, () => review, [review]);
  useEffect(() => {
    let left = false;
    let opened: ReviewEditor | undefined;
    const open = async () => {
      const monaco = await loadCodeEditor();
      if (left || !container.current) return;
      opened = openReview(monaco, container.current, { path, original, options: codeViewOptions() });
      setReview(opened);
      if (isUserHere(container.current)) opened.focus();
    };
    open().catch(showError);
    return () => {
      left = true;
      opened?.dispose();
    };
  }, [path, original]);
  useEffect(() => review?.propose(proposal.text, proposal.isWhole), [review, proposal]);
  return <div ref={container} className="fview-code" />;
}
