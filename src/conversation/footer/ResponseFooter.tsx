/*
 * Draws the row under an answer: copy, an optional retry, two rating buttons and a credit with the
 * model's name and the session's tokens. The rating lives in the component's own state and is gone
 * once the footer unmounts. Copying is a component of its own, so its short confirmation
 * re-renders only that button.
 */
import { useEffect, useState } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { copyToClipboard } from "../../services/clipboard.ts";
import { formatContextTokens } from "./contextUsage.ts";
import { servedModelName } from "./modelNames.ts";
import "./responseFooter.css";

/**
 * How long the check mark stays before the copy icon returns.
 */
const COPIED_MS = 1500;

interface Props {
  text: string;
  /** Of the whole session. */
  tokens?: number | undefined;
  servedBy?: string | undefined;
  onRetry?: (() => void) | undefined;
}

/** Under a finished answer: who gave it, and what can be done with it. */
export function ResponseFooter({ text, tokens = 0, servedBy, onRetry }: Props) {
  const [rating, setRating] = useState<"up" | "down" | null>(null);
  // A missing name or a count of zero becomes a falsy entry and is filtered out, so the separator
  // appears only between two real pieces. With neither, the whole credit is left out.
  const credit = [servedModelName(servedBy), tokens > 0 && `${formatContextTokens(tokens)} tokens`].filter(
    Boolean,
  );
  // Pressing the chosen rating again clears it, and pressing the other one replaces it, so the two
  // buttons are never on together.
  const rate = (value: "up" | "down") => () => setRating(rating === value ? null : value);
  return (
    <div className="response-footer">
      <CopyAnswer text={text} />
      {onRetry && <IconButton icon="refresh" size={14} label="Retry" onClick={onRetry} />}
      <button
        type="button"
        className={`icon-btn ${rating === "up" ? "is-on" : ""}`}
        aria-label="Good response"
        aria-pressed={rating === "up"}
        data-tip="Good response"
        onClick={rate("up")}
      >
        <Icon name="thumbs-up" size={14} fill={rating === "up" ? "currentColor" : "none"} />
      </button>
      <button
        type="button"
        className={`icon-btn ${rating === "down" ? "is-on" : ""}`}
        aria-label="Bad response"
        aria-pressed={rating === "down"}
        data-tip="Bad response"
        onClick={rate("down")}
      >
        <Icon name="thumbs-down" size={14} fill={rating === "down" ? "currentColor" : "none"} />
      </button>
      {credit.length > 0 && (
        <span
          className="response-credit"
          data-tip="Model · cumulative tokens billed across every model call in this session (each call re-sends the full conversation, so input is re-counted each turn). This is total throughput, not the live context size — see the context % in the status bar."
        >
          {credit.join(" · ")}
        </span>
      )}
    </div>
  );
}

function CopyAnswer({ text }: { text: string }) {
  const [copied, setCopied] = useState(false);
  // The cleanup stops the timer if the footer goes away first. Copying again while the mark shows
  // sets the same value, so the effect doesn't run anew: with copies at 0 and 1000 ms, the mark
  // still goes at about 1500 ms.
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copied]);
  return (
    <IconButton
      icon={copied ? "check" : "copy"}
      size={14}
      label="Copy answer"
      onClick={() => void copyToClipboard(text).then(() => setCopied(true))}
    />
  );
}
