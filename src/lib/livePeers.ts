/** Who else has a document open: their pointers and what they have selected. */

export interface LivePeer {
  /** One for each window. */
  conn: string;
  user_id: string;
  name: string;
  /** Absent until the pointer is over the document. */
  x?: number | undefined;
  y?: number | undefined;
  selected: string | null;
}

export type LivePeers = ReadonlyMap<string, LivePeer>;
export const NO_PEERS: LivePeers = new Map();

interface PeerMessage {
  type: string;
  conn?: unknown;
  user_id?: unknown;
  name?: unknown;
  x?: unknown;
  y?: unknown;
  selected?: unknown;
}

const isText = (value: unknown): value is string => typeof value === "string" && value !== "";
const numberOf = (value: unknown) => (Number.isFinite(value) ? (value as number) : undefined);

/** The peers after a message "join", "cursor" or "leave"; the same ones after any other. */
export function updatePeers(peers: LivePeers, message: PeerMessage): LivePeers {
  const { type, conn, user_id, name } = message;
  if (!isText(conn)) return peers;
  if (type === "leave") return new Map([...peers].filter(([other]) => other !== conn));
  if ((type !== "join" && type !== "cursor") || !isText(user_id)) return peers;
  const known = peers.get(conn);
  const pointer =
    type === "cursor"
      ? {
          x: numberOf(message.x),
          y: numberOf(message.y),
          selected: isText(message.selected) ? message.selected : null,
        }
      : { x: known?.x, y: known?.y, selected: known?.selected ?? null };
  return new Map(peers).set(conn, { conn, user_id, name: isText(name) ? name : "Someone", ...pointer });
}

/** Each person once, whatever number of windows they have open. */
export const peopleAmong = (peers: LivePeers): LivePeer[] => [
  ...new Map([...peers.values()].map((peer) => [peer.user_id, peer])).values(),
];

/** A person has the same colour everywhere. `lightness` is in percent. */
export function peerColor(userId: string, lightness: number): string {
  let hue = 0;
  for (const character of userId) hue = (hue * 31 + character.charCodeAt(0)) % 360;
  return `hsl(${hue} 75% ${lightness}%)`;
}

const POINTER_MS = 80;

interface Pointer {
  /** Left out when only the selection changed. */
  x?: number;
  y?: number;
  selected: string | null;
}

/** Shares the pointer, at most every 80 ms, and each change of the selection at once. */
export function createPointerSharing(send: (message: { type: "cursor" } & Pointer) => unknown) {
  let lastSent = Number.NEGATIVE_INFINITY;
  return (pointer: Pointer) => {
    const now = Date.now();
    if (pointer.x !== undefined) {
      if (now - lastSent < POINTER_MS) return;
      lastSent = now;
    }
    send({ type: "cursor", ...pointer });
  };
}
