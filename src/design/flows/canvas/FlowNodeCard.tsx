/*
 * Shows one node as a card and turns presses, drags and keys on it into graph actions. The card's
 * header is also its handle: a press notes the grip, moves are measured against it, and losing the
 * pointer capture clears it. The position isn't kept here but returns through the node prop after
 * moveNode. A link takes two clicks, with its pending start handed to the cards as source.
 */
import { type KeyboardEvent, type PointerEvent, useRef } from "react";
import { Tag } from "../../../app/controls/Tag.tsx";
import { Icon } from "../../../app/icons/Icon.tsx";
import { FLOW_INPUT_TYPES } from "../../../lib/design/flowGraph/graph.ts";
import type { FlowNode } from "../../../lib/design/records.ts";
import { AssetThumb } from "../AssetThumb.tsx";
import type { FlowSession } from "../session/flowSession.ts";
import type { NodeStatus } from "../session/runFlow.ts";

interface FlowNodeCardProps {
  node: FlowNode;
  label: string;
  isSelected: boolean;
  /** The node from which a link is being made. */
  source: string | null;
  status: NodeStatus | undefined;
  /** Asset that it made. */
  result: string | undefined;
  /** How many open threads are about it. */
  comments: number;
  /** Of somebody else who has it selected. */
  peerColor: string | undefined;
  /** Where on the canvas the pointer is. */
  placeOf(event: PointerEvent): { x: number; y: number };
  actions: FlowSession["graph"];
}

const STEP = 10;
/**
 * The undefined in the type makes onKey deal with keys that aren't arrows.
 */
const STEPS: Record<string, readonly [x: number, y: number] | undefined> = {
  ArrowLeft: [-STEP, 0],
  ArrowRight: [STEP, 0],
  ArrowUp: [0, -STEP],
  ArrowDown: [0, STEP],
};

export function FlowNodeCard(props: FlowNodeCardProps) {
  const { node, label, isSelected, source, status, comments, peerColor, placeOf, actions } = props;
  const { id, type, x, y } = node;
  /** Where in the card it was taken. */
  const grip = useRef<{ x: number; y: number } | null>(null);

  const take = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return;
    // With the capture, moves keep arriving when the pointer outruns the card, and a release or a
    // cancelled pointer ends the drag through onLostPointerCapture.
    event.currentTarget.setPointerCapture(event.pointerId);
    const place = placeOf(event);
    // A press at 130, 70 on a card at 100, 50 gives a grip of 30, 20; with the pointer at 180, 90
    // the card is then moved to 150, 70. Without it the card's corner would jump to the pointer.
    grip.current = { x: place.x - x, y: place.y - y };
  };
  const drag = (event: PointerEvent) => {
    // Moves also arrive while the pointer merely hovers.
    if (!grip.current) return;
    const place = placeOf(event);
    actions.moveNode(id, Math.round(place.x - grip.current.x), Math.round(place.y - grip.current.y));
  };
  const onKey = (event: KeyboardEvent) => {
    const step = STEPS[event.key];
    if (step) actions.moveNode(id, x + step[0], y + step[1]);
    else if (event.key === "Delete" || event.key === "Backspace") actions.removeNode(id);
    else return;
    // Only keys handled above get here, so arrows don't scroll the canvas as well, while Tab,
    // Enter and Space keep their usual effect.
    event.preventDefault();
  };

  // A press anywhere on the card selects it, its dots included. The header selects on click too,
  // because a click made by keyboard comes without a pointer press.
  return (
    <article
      className={`flow-node ${isSelected ? "is-selected" : ""} ${status ? `is-${status}` : ""}`}
      style={{ left: x, top: y, outline: peerColor && `2px solid ${peerColor}` }}
      onPointerDown={() => actions.select(id)}
    >
      <button
        type="button"
        className="flow-node-head"
        aria-pressed={isSelected}
        onPointerDown={take}
        onPointerMove={drag}
        onLostPointerCapture={() => {
          grip.current = null;
        }}
        onClick={() => actions.select(id)}
        onKeyDown={onKey}
      >
        <Icon name="grip-vertical" size={13} />
        <strong>{label}</strong>
        {comments > 0 && (
          <span className="flow-node-comments" data-tip="Open comments">
            <Icon name="message-square" size={12} />
            {comments}
          </span>
        )}
        {status === "running" && <Tag tone="accent">running</Tag>}
        {status === "failed" && <Tag tone="fail">failed</Tag>}
      </button>
      <NodeContent {...props} />
      {!FLOW_INPUT_TYPES.includes(type) && (
        <button
          type="button"
          className={`flow-port is-in ${source ? "is-armed" : ""}`}
          aria-label={`Link into ${label}`}
          onClick={() => actions.pressIn(id)}
        />
      )}
      {type !== "output" && (
        <button
          type="button"
          className={`flow-port is-out ${source === id ? "is-armed" : ""}`}
          aria-label={`Link from ${label}`}
          aria-pressed={source === id}
          onClick={() => actions.pressOut(id)}
        />
      )}
    </article>
  );
}

const SHOWN_TEXT = 90;

function NodeContent({ node: { type, data }, result }: FlowNodeCardProps) {
  // An image node shows the asset chosen for it, any other node what the last run made.
  const shown = type === "image_input" ? data.asset_id : result;
  // The node's own text goes first. Only an image node has a fallback; for others without text
  // this is false and no paragraph is drawn.
  const text = data.text || (type === "image_input" && (shown ? "Image chosen" : "Choose an image"));
  return (
    <>
      {text && <p>{text.slice(0, SHOWN_TEXT)}</p>}
      {shown && <AssetThumb id={shown} />}
    </>
  );
}
