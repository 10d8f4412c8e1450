/*
 * Shows how full a session's context is as a percentage button, and while that is open, a popover
 * that breaks the figure down. The gauge owns the open flag and lends its button to the popover as
 * anchor; its own props pass through unchanged, so the usage figures and the optional callbacks
 * reach the popover directly. There, one list without empty parts feeds both the bar and the
 * grouped rows. Either action closes the popover before it runs, and the debug action also turns
 * the figures into a written question.
 */
import { type RefObject, useRef, useState } from "react";
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { Popup } from "../../app/popup/Popup.tsx";
import { type ContextPart, type ContextUsage, formatContextTokens, percentOf } from "./contextUsage.ts";
import "./contextWindow.css";

interface Props {
  usage: ContextUsage;
  onCompact?: (() => void) | undefined;
  /** Given a question about what fills the context. */
  onDebug?: ((question: string) => void) | undefined;
}

/** How full the context is; a press tells with what. */
export function ContextGauge(props: Props) {
  const { pct, used, cap } = props.usage;
  // Passed on as the popover's anchor. The popover is mounted only after a press on this button,
  // so the ref is filled by then.
  const gauge = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState(false);
  return (
    <>
      <button
        ref={gauge}
        type="button"
        className="run-footer-item"
        aria-label={`Context usage: ${pct}% — click for breakdown`}
        aria-haspopup="dialog"
        aria-expanded={open}
        data-tip={`${pct}% context used · ${formatContextTokens(used)} / ${formatContextTokens(cap)} tokens`}
        onClick={() => setOpen(!open)}
      >
        <Icon name="gauge" size={13} />
        {pct}%
      </button>
      {open && <ContextPopover {...props} anchor={gauge} onClose={() => setOpen(false)} />}
    </>
  );
}

/**
 * The order here is the order of the sections. Each id has to equal the `group` value of the parts
 * it collects: a part whose group isn't listed would still take room in the bar but appear in no
 * section.
 */
const GROUPS = [
  { id: "system", label: "System" },
  { id: "user", label: "User Context" },
] as const;

/**
 * Turns the figures into a prompt that makes sense without the popover in view. Parts at zero are
 * left out and numbers use the short form, so Messages with 12,300 tokens and Files with 800
 * become "Messages 12.3K, Files 800".
 */
function debugQuestion({ used, cap, pct, parts }: ContextUsage): string {
  const breakdown = parts
    .filter(({ tokens }) => tokens > 0)
    .map(({ label, tokens }) => `${label} ${formatContextTokens(tokens)}`)
    .join(", ");
  return `This session uses ${formatContextTokens(used)} of ${formatContextTokens(cap)} tokens (${pct}%). Breakdown: ${breakdown}. Look at the rules, skills, MCP tools and files in this workspace and the conversation, and tell me concretely what to trim, disable or move so the agent carries less context — biggest savings first.`;
}

interface PopoverProps extends Props {
  anchor: RefObject<Element | null>;
  onClose(): void;
}

function ContextPopover({ usage, onCompact, onDebug, anchor, onClose }: PopoverProps) {
  const { used, cap, reserved, pct, estimated, parts } = usage;
  const filled = parts.filter(({ tokens }) => tokens > 0);
  // What neither the conversation nor the reserve takes: with a cap of 200,000, 60,000 used and
  // 20,000 reserved, 120,000 is left. The bar's segments grow in proportion to their token counts,
  // so this one fills the rest. It can be zero or negative when the context is full, and the
  // segment is then not drawn.
  const free = cap - used - reserved;
  // Returns the click handler instead of running anything, so it can be called while rendering.
  // The popover closes first, then the action runs.
  const closeAnd = (action: () => void) => () => {
    onClose();
    action();
  };
  return (
    <Popup
      anchor={anchor}
      placement={{ align: "end" }}
      onClose={onClose}
      role="dialog"
      aria-label="Context window"
      className="context-window"
    >
      <header className="context-window-head">
        <strong>Context Window</strong>
        <IconButton icon="x" size={14} label="Close" onClick={onClose} />
      </header>
      <div className="context-window-total">
        <span>
          {formatContextTokens(used)} / {formatContextTokens(cap)} tokens
        </span>
        <span>{pct}%</span>
      </div>
      <div className="context-bar">
        {filled.map(({ id, label, tokens, color }) => (
          <span
            key={id}
            style={{ flexGrow: tokens, background: color }}
            data-tip={`${label} · ${formatContextTokens(tokens)} tokens`}
          />
        ))}
        {reserved > 0 && (
          <span
            className="context-bar-reserved"
            style={{ flexGrow: reserved }}
            data-tip={`Reserved for response · ${formatContextTokens(reserved)} tokens`}
          />
        )}
        {free > 0 && <span style={{ flexGrow: free }} />}
      </div>
      {reserved > 0 && (
        <div className="context-line">
          <span className="context-swatch context-bar-reserved" />
          Reserved for response
        </div>
      )}
      {estimated && (
        <p className="context-note">
          Estimated — the model hasn’t reported token accounting for this session yet.
        </p>
      )}
      {GROUPS.map(({ id, label }) => (
        <PartGroup key={id} label={label} cap={cap} parts={filled.filter(({ group }) => group === id)} />
      ))}
      {(onCompact || onDebug) && (
        <div className="context-actions">
          {onCompact && (
            <Button
              data-tip="Summarize this session into a fresh one to free context"
              onClick={closeAnd(onCompact)}
            >
              Compact Conversation
            </Button>
          )}
          {onDebug && (
            <Button
              data-tip="Open a side chat that looks for ways to use less context"
              onClick={closeAnd(() => onDebug(debugQuestion(usage)))}
            >
              Debug with agent
            </Button>
          )}
        </div>
      )}
    </Popup>
  );
}

/**
 * The share is of the whole capacity, not of what is used, so 30,000 tokens under a cap of 200,000
 * show as 15%. A group without parts renders nothing, which keeps its heading from standing alone.
 */
function PartGroup({ label, cap, parts }: { label: string; cap: number; parts: ContextPart[] }) {
  if (parts.length === 0) return null;
  return (
    <section>
      <h3 className="context-group">{label}</h3>
      {parts.map((part) => (
        <div key={part.id} className="context-line" data-tip={`${formatContextTokens(part.tokens)} tokens`}>
          <span className="context-swatch" style={{ background: part.color }} />
          {part.label}
          <span className="context-share">{percentOf(part.tokens, cap)}%</span>
        </div>
      ))}
    </section>
  );
}
