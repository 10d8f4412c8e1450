/*
 * Draws the open flow as cards on one surface, with the links beneath and the pointers of others
 * on top, and turns events on the background into calls on the session. What it shows is read from
 * the session and not kept here, so an edit made on a card goes to session.graph and comes back as
 * a new render. The cards borrow placeOf, so drags and live pointers are measured in the same
 * coordinates.
 */
import { type PointerEvent, useEffect, useRef } from "react";
import { EmptyState } from "../../../app/controls/EmptyState.tsx";
import { pageZoom } from "../../../app/popup/measure.ts";
import { useSelected } from "../../../app/useSelected.ts";
import type { FlowNode } from "../../../lib/design/records.ts";
import { peerColor } from "../../../lib/livePeers.ts";
import { openThreads } from "../../comments/commenting.ts";
import type { FlowSession } from "../session/flowSession.ts";
import { FLOW_NODE_WIDTH, FlowLinks } from "./FlowLinks.tsx";
import { FlowNodeCard } from "./FlowNodeCard.tsx";
import { PEER_LIGHTNESS, PeerPointers } from "./PeerPointers.tsx";
import "./flowCanvas.css";

interface FlowCanvasProps {
  session: FlowSession;
  labelOf(node: FlowNode): string;
}

/** Room beyond the outermost nodes, to drag one further. */
const MARGIN = 240;

export function FlowCanvas({ session, labelOf }: FlowCanvasProps) {
  const { flow, live, selected, source, results, statuses, error } = useSelected(session, (state) => state);
  const threads = openThreads(useSelected(session.comments, ({ loaded }) => loaded));
  const canvas = useRef<HTMLDivElement>(null);
  const { graph } = flow;
  const { nodes } = graph;
  const peers = [...live.peers.values()];

  // biome-ignore lint/correctness/useExhaustiveDependencies: an error may be about the node that was selected before
  useEffect(() => {
    // Effects run after the render is in the DOM, so the class already marks the newly selected
    // card. With nothing selected there is no card and nothing scrolls.
    const card = canvas.current?.querySelector(".flow-node.is-selected");
    // Under the pointer it must stay where it is.
    if (!card?.matches(":active")) card?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [selected, error]);

  // From the window to the surface: with the canvas at left 100, a zoom of 2 and 50 scrolled, a
  // pointer at 300 is at (300 - 100) / 2 + 50 = 150.
  const placeOf = ({ clientX, clientY }: PointerEvent) => {
    const element = canvas.current as HTMLDivElement;
    const { left, top } = element.getBoundingClientRect();
    const zoom = pageZoom();
    return {
      x: (clientX - left) / zoom + element.scrollLeft,
      y: (clientY - top) / zoom + element.scrollTop,
    };
  };

  // The surface reaches past the furthest node: one at x 500 gives a width of 500 + 230 + 240 =
  // 970. The 0 covers an empty flow, where Math.max would answer -Infinity.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard's way out of a selection is Escape
    <div
      ref={canvas}
      className="flow-canvas"
      onPointerDown={({ target }) => {
        // Presses on a card bubble up to here. Without this return they would undo the card's own
        // select, and drop the source before the click on a left dot could complete the link.
        if ((target as Element).closest(".flow-node")) return;
        session.graph.select(null);
        session.graph.dropSource();
      }}
      onPointerMove={(event) => {
        const { x, y } = placeOf(event);
        session.point(x, y);
      }}
      onKeyDown={({ key }) => {
        if (key === "Escape") session.graph.dropSource();
      }}
    >
      {nodes.length === 0 && (
        <EmptyState icon="wand" title="Build a workflow">
          Add nodes from the left and link them — click a node's right dot, then another node's left dot. Or
          describe the workflow above and let the studio draft it.
        </EmptyState>
      )}
      <div
        className="flow-surface"
        style={{
          width: Math.max(0, ...nodes.map(({ x }) => x + FLOW_NODE_WIDTH + MARGIN)),
          height: Math.max(0, ...nodes.map(({ y }) => y + MARGIN)),
        }}
      >
        <FlowLinks graph={graph} />
        {nodes.map((node) => {
          // If several others have the same node selected, the first one found gives the outline
          // its colour.
          const peer = peers.find((one) => one.selected === node.id);
          return (
            <FlowNodeCard
              key={node.id}
              node={node}
              label={labelOf(node)}
              isSelected={node.id === selected}
              source={source}
              status={statuses.get(node.id)}
              result={results.get(node.id)?.[0]}
              comments={threads.filter(({ anchor }) => anchor === node.id).length}
              peerColor={peer && peerColor(peer.user_id, PEER_LIGHTNESS)}
              placeOf={placeOf}
              actions={session.graph}
            />
          );
        })}
        <PeerPointers peers={live.peers} />
      </div>
    </div>
  );
}
