/*
 * Shows other people's presence on the board: an outline round the layer each has selected, and a
 * named pointer. Peers come from the live state, while outlines are computed from the layers in
 * this editor's own document. Both marks of a peer share a colour derived from the user id, so one
 * user with two connections has two marks in the same colour.
 */
import { useSelected } from "../../../../app/useSelected.ts";
import { peerColor } from "../../../../lib/livePeers.ts";
import { useBoardSession } from "../SessionContext.ts";
import { outlineOf } from "./outline.ts";

/** The lightness of the colours in which others are shown, in percent. */
export const PEER_LIGHTNESS = 55;

/** What the others have selected, and their pointers. */
export function PeerMarks() {
  const { document, live, viewport } = useBoardSession();
  const peers = useSelected(live, (state) => state.peers);
  const layers = useSelected(document, ({ history }) => history.present);
  const zoom = useSelected(viewport, (view) => view.zoom);
  return [...peers.values()].map(({ conn, user_id, name, x, y, selected }) => {
    const color = peerColor(user_id, PEER_LIGHTNESS);
    // No outline for a layer that is hidden or not in this document.
    const layer = selected && layers.find(({ id, hidden }) => id === selected && !hidden);
    return (
      <g key={conn} className="board-peer">
        {layer && <path d={outlineOf(layer)} stroke={color} />}
        {x !== undefined && y !== undefined && (
          <g className="board-peer-pointer" style={{ translate: `${x}px ${y}px`, scale: String(1 / zoom) }}>
            <polygon points="0,0 14,6 7,8 5,15" fill={color} />
            <text x={14} y={22} fill={color}>
              {name}
            </text>
          </g>
        )}
      </g>
    );
  });
}
