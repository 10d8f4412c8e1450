/*
 * Draws a label for the state of a shared document's connection, and a coloured initial for each
 * person that `peopleAmong` finds among the peers. It keeps no state, so it shows just what the
 * props say.
 */
import { type LivePeers, peerColor, peopleAmong } from "../../lib/livePeers.ts";
import "./livePresence.css";

interface LivePresenceProps {
  /** What is edited together: "board". */
  what: string;
  isOpen: boolean;
  canEdit?: boolean;
  peers: LivePeers;
  /** Of the peers' colours, in percent. */
  lightness: number;
}

/** Whether a shared document is connected, and who else is there. */
export function LivePresence({ what, isOpen, canEdit = true, peers, lightness }: LivePresenceProps) {
  const tip = isOpen
    ? `Changes appear for everyone with this ${what} open`
    : "Reconnecting — your changes are kept";
  // Being offline counts first: without a connection, a reader who can't edit also sees "Offline",
  // not "View only".
  const text = !isOpen ? "Offline" : canEdit ? "Live" : "View only";
  // Spreading the name splits it by code points, so an emoji at its start isn't cut in half.
  return (
    <div className="presence">
      <span className={`presence-state ${isOpen ? "is-open" : ""}`} role="status" data-tip={tip}>
        {text}
      </span>
      {peopleAmong(peers).map(({ user_id, name }) => (
        <span
          key={user_id}
          className="presence-person"
          role="img"
          aria-label={`${name} is here`}
          data-tip={`${name} is here`}
          style={{ background: peerColor(user_id, lightness) }}
        >
          {[...name][0]?.toUpperCase()}
        </span>
      ))}
    </div>
  );
}
