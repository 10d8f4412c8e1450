/*
 * Draws one changed file with its line counts, its diff on demand and a line for asking the agent
 * to adjust the change. Whether the diff and the feedback line are open is kept under the row's
 * place in the thread, while the written text is a draft that lives longer. FeedbackLine holds no
 * text itself: it reports typing, sending and closing to FileChangeRow, which clears the draft
 * after a successful send.
 */
import { useState } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { UnifiedDiffView } from "../../app/diff/UnifiedDiffView.tsx";
import { showError } from "../../app/notices/notices.ts";
import { useAction } from "../../app/useAction.ts";
import { baseName } from "../../lib/paths.ts";
import { useKeptDraft, useOpen } from "../state/keptState.tsx";
import { useThreadActions } from "../state/threadActions.ts";
import { FileChip } from "./FileChip.tsx";
import { useToolDetail } from "./toolDetail.ts";
import "./fileChangeRow.css";

interface Props {
  verb: string;
  path: string;
  add?: number | undefined;
  del?: number | undefined;
  isNew?: boolean;
  unified?: string | undefined;
  /** What went wrong, in a word. */
  trouble?: string;
  /** Why it failed. */
  detail?: string | undefined;
}

export function FileChangeRow({ verb, path, add, del, isNew = false, unified = "", trouble, detail }: Props) {
  const { sendFeedback } = useThreadActions();
  const [isDiffShown, toggleDiff] = useOpen("diff", useToolDetail() === "all");
  const [text, setText] = useKeptDraft(`feedback on ${path}`, "");
  // Read at the first render only, so a draft that comes back opens the line. If this followed the
  // text, the first typed letter would change the default, and useOpen would drop the user's
  // choice.
  const [wasBegun] = useState(text !== "");
  const [isAsking, toggleAsking] = useOpen("feedback", wasBegun);
  const [isPressed, setPressed] = useState(false);
  return (
    <div className="file-change">
      <div className="step-line">
        <span className="step-verb">{verb}</span>
        <FileChip path={path} add={add ?? 0} del={del ?? 0} isNew={isNew} />
        {trouble && <span className="step-extra">{trouble}</span>}
        {unified.trim() && (
          <button
            type="button"
            className="file-change-toggle"
            aria-expanded={isDiffShown}
            onClick={toggleDiff}
          >
            {isDiffShown ? "Hide diff" : "Show diff"}
          </button>
        )}
        {sendFeedback && (
          <IconButton
            icon="message-square"
            size={13}
            className="file-change-ask"
            label="Add feedback"
            tip="Ask the agent to adjust this change"
            active={isAsking}
            onClick={() => {
              // Set together with the toggle, so the field already takes the focus when it first
              // appears.
              setPressed(true);
              toggleAsking();
            }}
          />
        )}
      </div>
      {isAsking && sendFeedback && (
        <FeedbackLine
          path={path}
          text={text}
          takesKeys={isPressed}
          onWrite={setText}
          onClose={toggleAsking}
          onSend={async () => {
            // When this rejects, the two steps below don't run: the line stays open with its text,
            // and FeedbackLine shows the error.
            await sendFeedback(path, text.trim());
            // This toggle comes from a render in which the line was open, so it closes the line
            // even if Escape did so during the wait.
            toggleAsking();
            setText("");
          }}
        />
      )}
      {isDiffShown && <UnifiedDiffView unified={unified} />}
      {detail && <pre className="step-detail">{detail}</pre>}
    </div>
  );
}

interface FeedbackProps {
  path: string;
  text: string;
  /** It was opened by a press, and hasn't merely come back with its text. */
  takesKeys: boolean;
  onWrite(text: string): void;
  onSend(): Promise<void>;
  onClose(): void;
}

function FeedbackLine({ path, text, takesKeys, onWrite, onSend, onClose }: FeedbackProps) {
  const { busy, run } = useAction();
  const send = () => {
    if (text.trim()) void run(() => onSend().catch(showError));
  };
  return (
    <form
      className="feedback-line"
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load a page.
        event.preventDefault();
        send();
      }}
    >
      <input
        ref={takesKeys ? focusOnce : undefined}
        value={text}
        placeholder={`Adjust ${baseName(path)}…`}
        aria-label={`Feedback on ${baseName(path)}`}
        onChange={(event) => onWrite(event.target.value)}
        onKeyDown={(event) => {
          // Closing leaves the draft alone, so the text is there when the line opens again.
          if (event.key === "Escape") onClose();
        }}
      />
      <button type="submit" className="btn is-primary" disabled={busy || !text.trim()}>
        Send
      </button>
    </form>
  );
}

/**
 * It stands outside the component so that it stays the same function: React calls a new ref
 * function after every render, which would take the focus again and again. The field is null when
 * it goes away.
 */
const focusOnce = (field: HTMLInputElement | null) => field?.focus({ preventScroll: true });
