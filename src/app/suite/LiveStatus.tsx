/*
 * Shows whether a shared document is connected and who is there, worked out anew from the props at
 * each drawing. The peers pass through `peopleAmong`, and each person's id and the lightness give
 * the colour behind the initial.
 */
import { type LivePeers, peerColor, peopleAmong } from "../../lib/livePeers.ts";
import "./liveStatus.css";

interface LiveStatusProps {
  /** What is edited together: "board". */
  what: string;
  isOpen: boolean;
  canEdit?: boolean;
  peers: LivePeers;
  /** Of the peers' colours, in percent. */
  lightness: number;
}

/** Whether a shared document is connected, and who else is there. */
export function LiveStatus({ what, isOpen, canEdit = true, peers, lightness }: LiveStatusProps) {
  const tip = isOpen
    ? `Changes appear for everyone with this ${what} open`
    : "Reconnecting — your changes are kept";
  // `canEdit` matters only while connected; it is true by default, so "View only" has to be asked
  // for.
  const text = !isOpen ? "Offline" : canEdit ? "Live" : "View only";
  // An empty name has no first character, and its mark then stays without a letter.
  return (
    <div className="live">
      <span className={`live-state ${isOpen ? "is-open" : ""}`} role="status" data-tip={tip}>
        {text}
      </span>
      {peopleAmong(peers).map(({ user_id, name }) => (
        <span
          key={user_id}
          className="live-person"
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
