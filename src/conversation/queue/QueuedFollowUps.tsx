/*
 * Lists the messages waiting for the agent, and lets the user reorder them, send one early, remove
 * one or start them all in parallel. The list belongs to the owner: rows are known by their index,
 * and each action passes that index up and waits for new `items`. Local state covers only the drag
 * in progress and whether the last early send was refused, which changes the hint in the header.
 */
import { type DragEvent, useState } from "react";
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { leaveFocus } from "../../app/lostFocus.ts";
import { withoutImageText } from "../../services/controlPlane/index.ts";
import "./queuedFollowUps.css";

interface Props {
  items: readonly string[];
  /** The agent can't answer: they wait for the user's next message. */
  isHeld?: boolean;
  onReorder?: ((from: number, to: number) => void) | undefined;
  onRemove?: ((index: number) => void) | undefined;
  /** Only while the agent runs; answers whether it took the message. */
  onSendNow?: ((index: number) => Promise<boolean>) | undefined;
  /**
   * Offered only when more than one message waits.
   */
  onMultitask?: (() => void) | undefined;
}

/** Messages that wait until the running agent has finished. */
export function QueuedFollowUps({ items, isHeld, onReorder, onRemove, onSendNow, onMultitask }: Props) {
  // Index of the row being dragged; null also means that a drag passing over the list didn't start
  // here.
  const [dragged, setDragged] = useState<number | null>(null);
  const [hovered, setHovered] = useState<number | null>(null);
  const [isRefused, setRefused] = useState(false);

  const sendNow = async (index: number) => {
    // A rejected promise counts as a refusal, the same as an answer of false, so the click handler
    // never leaves an unhandled rejection.
    const taken = await onSendNow?.(index).catch(() => false);
    // A later message that is taken clears the refusal, and the usual hint returns.
    setRefused(!taken);
  };
  // Runs on drop and again on dragend. A drag that is cancelled or released outside the rows gives
  // only the latter, and without it the row would stay marked as dragged.
  const endDrag = () => {
    setDragged(null);
    setHovered(null);
  };
  const drop = (event: DragEvent, index: number) => {
    event.preventDefault();
    // Both numbers are positions before the move: the first row dropped on the third calls
    // `onReorder(0, 2)`. Dropping a row on itself changes nothing.
    if (dragged !== null && dragged !== index) onReorder?.(dragged, index);
    endDrag();
  };
  return (
    <section className="queue" aria-label="Queued messages">
      <header className="queue-head">
        <strong>Queued · {items.length}</strong>
        {isHeld && (
          <span className="queue-hint" aria-live="polite">
            They wait until you press “Try again” or send a message.
          </span>
        )}
        {onSendNow && (
          <span className="queue-hint" aria-live="polite">
            {isRefused
              ? "This run can't take messages mid-way; they'll send when it finishes."
              : "Send now delivers it at the agent's next step (or press ⏎ again)."}
          </span>
        )}
        {onMultitask && items.length > 1 && (
          <Button
            variant="quiet"
            data-tip="Start each queued message as its own agent in its own worktree, all at once"
            onClick={onMultitask}
          >
            Run all in parallel
          </Button>
        )}
      </header>
      <ol>
        {items.map((text, index) => (
          <li
            // biome-ignore lint/suspicious/noArrayIndexKey: the same text can wait twice
            key={index}
            draggable
            className={`queue-item ${dragged === index ? "is-dragging" : ""} ${hovered === index ? "is-drop-hover" : ""}`}
            data-tip="Drag to reorder"
            onDragStart={(event) => {
              event.dataTransfer.effectAllowed = "move";
              setDragged(index);
            }}
            onDragOver={(event) => {
              // Files or text dragged in from elsewhere are ignored. For the list's own rows the
              // default must be prevented, since the browser otherwise refuses the drop and
              // `onDrop` never runs.
              if (dragged === null) return;
              event.preventDefault();
              setHovered(index);
            }}
            onDragLeave={() => setHovered(null)}
            onDrop={(event) => drop(event, index)}
            onDragEnd={endDrag}
          >
            <Icon name="grip-vertical" size={13} />
            {withoutImageText(text) !== text && <Icon name="image" size={13} />}
            <span className="queue-text">{withoutImageText(text)}</span>
            {onSendNow && (
              <Button
                variant="quiet"
                data-tip="Give this to the agent at its next step, without stopping it"
                onPointerDown={leaveFocus}
                onClick={() => void sendNow(index)}
              >
                Send now
              </Button>
            )}
            {onRemove && (
              <IconButton
                icon="x"
                size={13}
                label="Remove from queue"
                onPointerDown={leaveFocus}
                onClick={() => onRemove(index)}
              />
            )}
          </li>
        ))}
      </ol>
    </section>
  );
}
