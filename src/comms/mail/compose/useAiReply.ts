/*
 * Streams a reply from the model into an open draft and keeps the user's earlier text for an undo.
 * Each piece is put above the quotation that stood there at the start, through `changeDraft`, so
 * the draft store remains the one place for the text. The replaced texts are stored with the draft
 * as a stack, from which `bringBack` takes the last. One request runs at a time, and stopping it
 * or leaving the form aborts it.
 */
import { useEffect, useRef, useState } from "react";
import type { MailAccount } from "../../../lib/bridgeTypes.ts";
import { plainFailure } from "../../../lib/plainFailure.ts";
import { streamAbout } from "../../../services/controlPlane/chat.ts";
import { getSelectedModelId, modelRequestParams } from "../../../services/models/index.ts";
import { changeDraft, type OpenDraft, setReplaced } from "./drafts.ts";
import { keptTail } from "./reply.ts";
import { buildMailReplyPrompt } from "./replyPrompt.ts";

/** Lets the user's model write the reply into the draft, above what it answers. */
export function useAiReply(
  { id, draft, source, replaced = [] }: OpenDraft,
  account: MailAccount | undefined,
) {
  // A ref, so that `stop` and the cleanup reach the running request without a render.
  const request = useRef<AbortController | null>(null);
  const [isWriting, setWriting] = useState(false);
  const [error, setError] = useState("");
  /** The last text that it wrote: nobody misses that. */
  const ofModel = useRef("");
  useEffect(() => () => request.current?.abort(), []);

  const setText = (text: string) => changeDraft(id, (now) => ({ ...now, text }));

  const write = async (instruction: string) => {
    if (!source || !account || isWriting) return;
    const attempt = new AbortController();
    const { signal } = attempt;
    request.current = attempt;
    setWriting(true);
    setError("");
    // Text and quotation are taken once, at the start. The later pieces build on these and not on
    // the half-written draft.
    const before = draft.text;
    const tail = keptTail(before);
    const hadWords = before.slice(0, before.length - tail.length).trim() !== "";
    // What was written last stands first.
    const ask = (most: number) =>
      buildMailReplyPrompt({ ...source, text: source.text.slice(0, most) }, account, instruction);
    const model = modelRequestParams(getSelectedModelId());
    let written = "";
    // What came so far no longer counts. The text on screen stays until the next piece replaces
    // it.
    const onRetracted = () => {
      written = "";
    };
    try {
      for await (const piece of streamAbout(source.text.length, ask, signal, { model, onRetracted })) {
        // Saved with the first piece and not earlier, so a request that fails at once leaves no
        // needless undo. Running again after a retraction adds no second copy, as the list is
        // built from the same `replaced`.
        if (!written && hadWords && before !== ofModel.current) setReplaced(id, [...replaced, before]);
        written += piece;
        ofModel.current = written + tail;
        setText(ofModel.current);
      }
    } catch (problem) {
      // Stopping is the user's own wish and shows no error; the part written by then stays in the
      // draft.
      if (!signal.aborted) setError(plainFailure(problem));
    } finally {
      setWriting(false);
    }
  };

  return {
    isWriting,
    error,
    write,
    stop: () => request.current?.abort(),
    bringBack:
      replaced.length === 0 || isWriting
        ? null
        : () => {
            // Restores the latest saved text and then drops it from the stack, so pressing again
            // goes one text further back.
            setText(replaced.at(-1) ?? "");
            setReplaced(id, replaced.slice(0, -1));
          },
  };
}
