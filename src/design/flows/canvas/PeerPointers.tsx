import { type LivePeers, peerColor } from "../../../lib/livePeers.ts";

/** The lightness of the colours in which others are shown, in percent. */
export const PEER_LIGHTNESS = 60;

/** Where the others point. */
export const PeerPointers = ({ peers }: { peers: LivePeers }) =>
  [...peers.values()].map(({ conn, user_id, name, x, y }) => {
    if (x === undefined || y === undefined) return null;
    const color = peerColor(user_id, PEER_LIGHTNESS);
    return (
      <div key={conn} className="flow-pointer" style={{ translate: `${x}px ${y}px` }}>
        <svg width="15" height="16" aria-hidden="true">
          <polygon points="0,0 14,6 7,8 5,15" fill={color} />
        </svg>
        <span style={{ background: color }}>{name}</span>
      </div>
    );
  });
