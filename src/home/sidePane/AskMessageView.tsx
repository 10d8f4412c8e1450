/*
 * Draws one message of the Ask conversation: the heading, the thought, the question with its
 * images or the answer as Markdown, then any problem, the files to apply and the metrics. Small
 * helpers split the content into text and image sources, because it may be a string or a list of
 * parts. Code from an answer reaches the editor either block by block or through a dialog for
 * whole files, which is offered only once the answer has stopped streaming.
 */
import { memo, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { showError } from "../../app/notices/notices.ts";
import { MarkdownView } from "../../conversation/answer/AnswerMarkdown.tsx";
import { ComposerBatchModal } from "../../conversation/apply/ComposerBatchModal.tsx";
import { extractFileCodeBlocks } from "../../conversation/apply/fileCodeBlocks.ts";
import { servedModelName } from "../../conversation/footer/modelNames.ts";
import { ThinkingBlock } from "../../conversation/steps/ThinkingBlock.tsx";
import { getEditorContext } from "../../services/editorContext.ts";
import type { AskMessage } from "./useAsk.ts";

interface Props {
  message: AskMessage;
  /** More of it is on its way. */
  streaming: boolean;
}

/** Drawn again only when its own message changes. */
export const AskMessageView = memo(function AskMessageView({ message, streaming }: Props) {
  // A missing `thoughtSeconds` means that the thought is still running, so it drives both the live
  // look and the streaming of the block.
  const { role, label, thinking, thoughtSeconds, metrics, problem } = message;
  const text = textOf(message);
  return (
    <article className={`ask-message is-${role}`}>
      <h3>{role === "user" ? "You" : (servedModelName(metrics?.model) ?? label)}</h3>
      {thinking && (
        <ThinkingBlock
          text={thinking}
          live={thoughtSeconds === undefined}
          streaming={thoughtSeconds === undefined}
          seconds={thoughtSeconds ?? 0}
        />
      )}
      {role === "user" ? (
        <div className="ask-question">
          {text}
          {imagesOf(message).map((source) => (
            <img key={source.slice(-40)} src={source} alt="attachment" />
          ))}
        </div>
      ) : (
        (text || !problem) && (
          <MarkdownView text={text || "…"} streaming={streaming} onApply={insertIntoEditor} />
        )
      )}
      {problem && (
        <p className="ask-problem" role="alert">
          {problem}
        </p>
      )}
      {role === "assistant" && !streaming && <ApplyFiles answer={text} />}
      {metrics && (
        <p className="ask-metrics">
          <span data-tip="model">{metrics.model}</span>
          {metrics.provider && <span data-tip="provider"> · {metrics.provider}</span>}
          <span data-tip="time to first token"> · {metrics.firstToken}ms ttfb</span>
          <span data-tip="total latency"> · {metrics.total}ms</span>
        </p>
      )}
    </article>
  );
});

/**
 * The editor is looked up at the moment of the click, so the code goes to whichever one is current
 * then; without one the user gets a notice.
 */
function insertIntoEditor(code: string): void {
  const editor = getEditorContext();
  if (editor) editor.insert(code);
  else showError("Open the file first that the code belongs into.");
}

function ApplyFiles({ answer }: { answer: string }) {
  // Extracted once, on mounting. That is enough only because the parent mounts this after
  // streaming has ended; mounted earlier, it would keep the file blocks of a half-written answer.
  const [edits] = useState(() => extractFileCodeBlocks(answer));
  const [isOpen, setOpen] = useState(false);
  if (edits.length === 0) return null;
  return (
    <>
      <Button className="ask-apply" icon="files" onClick={() => setOpen(true)}>
        Review & apply {edits.length} file{edits.length === 1 ? "" : "s"}
      </Button>
      {isOpen && <ComposerBatchModal edits={edits} onClose={() => setOpen(false)} onApplied={() => {}} />}
    </>
  );
}

/**
 * Text parts are joined by line breaks; for other parts the empty array makes `flatMap` leave them
 * out.
 */
const textOf = ({ content }: AskMessage): string =>
  typeof content === "string"
    ? content
    : content.flatMap((part) => (part.type === "text" ? part.text : [])).join("\n");

/**
 * Each image part becomes a data URL that an `img` can show directly. Content that is a plain
 * string has no images.
 */
const imagesOf = ({ content }: AskMessage): string[] =>
  typeof content === "string"
    ? []
    : content.flatMap((part) => (part.type === "image" ? `data:${part.media_type};base64,${part.data}` : []));
