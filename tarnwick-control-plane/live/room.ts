import { randomBytes } from "node:crypto";
import type { WebSocket } from "ws";
import type { Account } from "../accounts/accounts.ts";

export interface Connection {
  /** Random from its first character on: the application makes names of new things from its beginning. */
  id: string;
  account: Account;
  sessionId: string;
  itemId: string;
  canEdit: boolean;
  socket: WebSocket;
  /** The connection has shown a sign of life since it was asked for one. */
  isAlive: boolean;
}

export interface LiveMessage {
  type: string;
  [member: string]: unknown;
}

/** How the channels of one module work. */
export interface LiveKind {
  /** Types of messages that everybody sends to the others; they arrive with the sender's `conn`, `user_id` and `name`. */
  relays?: readonly string[];
  /** Types that only those send who may edit; they arrive with the sender's `conn`. */
  edits?: readonly string[];
  /**
   * Whether others learn of each connection ("join" and "leave", for pointers in a document)
   * or only of each person ("presence", for a list of people).
   */
  presence: "connections" | "people";
  /** Hears of these edits before the others do. */
  onEdit?(message: LiveMessage, from: Connection): void;
  /** Gets the messages of all other types. */
  onMessage?(message: LiveMessage, from: Connection): void;
  /** Asked when a connection opens, and again and again while it lasts. */
  mayStay(account: Account, itemId: string): boolean;
  /** Asked for each edit of those who might when they came; without it, they may as long as they stay. */
  mayEdit?(account: Account, itemId: string): boolean;
}

/** What those who edit the same board or flow say to each other. */
export const documentMessages = {
  relays: ["sync", "cursor"],
  edits: ["state", "ops"],
  presence: "connections",
} as const;

export interface Recipients {
  /** Leaves out the computer whose request was the cause: it knows already. */
  exceptSession?: string | undefined;
  accounts?: readonly string[] | undefined;
}

/** All who have the same item open. */
export interface Room extends Pick<LiveKind, "mayStay"> {
  connections: ReadonlySet<Connection>;
  people(): string[];
  join(newcomer: Omit<Connection, "id" | "isAlive">): Connection;
  /** With a code, the connection is closed by this side: nothing that still arrives over it counts. */
  leave(connection: Connection, code?: number): void;
  receive(text: string, from: Connection): void;
  send(message: LiveMessage, recipients?: Recipients): void;
}

/** The first state of a full board: 500 layers with 5,000 characters each. */
export const MAX_FRAME = 8 * 1024 * 1024;
/** Whoever doesn't keep up is sent away and starts afresh, rather than fill the memory. */
const MAX_WAITING = 4 * MAX_FRAME;
/** A page that is loaded again comes back within this time: its owner was never away. */
const RELOAD_MS = 3000;
/** When hundreds come back at once, each would tell all others; so after one notice, the next ones go together. */
const GATHER_MS = 1000;

export function createRoom(rules: LiveKind): Room {
  const { relays = [], edits = [] } = rules;
  const connections = new Set<Connection>();

  const deliver = (message: LiveMessage, isFor: (connection: Connection) => boolean) => {
    // Made once, however many get it.
    let frame: Buffer | undefined;
    for (const connection of connections) {
      if (!isFor(connection)) continue;
      frame ??= Buffer.from(JSON.stringify(message));
      connection.socket.send(frame, { binary: false });
      if (connection.socket.bufferedAmount > MAX_WAITING) connection.socket.terminate();
    }
  };
  const leaving = new Map<string, NodeJS.Timeout>();
  const people = () => [
    ...new Set([...[...connections].map(({ account }) => account.id), ...leaving.keys()]),
  ];
  const isHere = (id: string) => leaving.has(id) || [...connections].some(({ account }) => account.id === id);
  const unheard = new Set<string>();
  let gathering: NodeJS.Timeout | undefined;
  const tellPresence = () => {
    gathering = undefined;
    const [id, ...more] = unheard;
    if (id === undefined) return;
    unheard.clear();
    if (more.length > 0) deliver({ type: "hello", online: people() }, () => true);
    else deliver({ type: "presence", user_id: id, online: isHere(id) }, ({ account }) => account.id !== id);
    gathering = setTimeout(tellPresence, GATHER_MS).unref();
  };
  const noteComingOrGoing = (id: string) => {
    unheard.add(id);
    if (!gathering) tellPresence();
  };
  const stay = (id: string) => {
    clearTimeout(leaving.get(id));
    return leaving.delete(id);
  };
  const leaveSoon = (id: string) => {
    if (isHere(id)) return;
    const timer = setTimeout(() => stay(id) && noteComingOrGoing(id), RELOAD_MS);
    leaving.set(id, timer.unref());
  };

  return {
    connections,
    mayStay: rules.mayStay,
    people,
    join(newcomer) {
      const connection = { ...newcomer, id: randomBytes(9).toString("base64url"), isAlive: true };
      const { id: conn, account, canEdit: can_edit, socket } = connection;
      socket.on("pong", () => {
        connection.isAlive = true;
      });
      const wasHere = isHere(account.id);
      stay(account.id);
      if (rules.presence === "connections")
        deliver({ type: "join", conn, user_id: account.id, name: account.name }, () => true);
      // Whoever joins learns whether to wait for somebody's present state.
      const editors = [...connections].filter(({ canEdit }) => canEdit).length;
      connections.add(connection);
      const hello = rules.presence === "people" ? { online: people() } : { conn, can_edit, editors };
      socket.send(JSON.stringify({ type: "hello", ...hello }));
      if (rules.presence === "people" && !wasHere) noteComingOrGoing(account.id);
      return connection;
    },
    leave(connection, code) {
      if (!connections.delete(connection)) return;
      if (code) connection.socket.close(code);
      if (rules.presence === "people") leaveSoon(connection.account.id);
      else deliver({ type: "leave", conn: connection.id }, () => true);
    },
    receive(text, from) {
      if (!connections.has(from)) return;
      const message = parseMessage(text);
      if (!message) return;
      const { type, to, receipt } = message;
      // Pages don't see the pings of the protocol itself.
      if (type === "ping") return from.socket.send('{"type":"pong"}');
      const { id: conn, account } = from;
      const isForOthers = (other: Connection) =>
        other !== from && (typeof to !== "string" || other.id === to);
      if (relays.includes(type)) {
        deliver({ ...message, conn, user_id: account.id, name: account.name }, isForOthers);
      } else if (edits.includes(type)) {
        // Members such as `name` are the document's here.
        const mayEdit = from.canEdit && (rules.mayEdit?.(account, from.itemId) ?? true);
        if (!mayEdit || !handle(rules.onEdit, message, from)) return;
        deliver({ ...message, conn }, isForOthers);
      } else {
        handle(rules.onMessage, message, from);
        return;
      }
      // Tells the sender where among the others' messages this one was passed on.
      if (receipt !== undefined) from.socket.send(JSON.stringify({ type: "receipt", receipt }));
    },
    send: (message, { exceptSession, accounts } = {}) =>
      deliver(
        message,
        ({ sessionId, account }) =>
          sessionId !== exceptSession && (!accounts || accounts.includes(account.id)),
      ),
  };
}

/** Answers whether all went well. */
function handle(handler: LiveKind["onMessage"], message: LiveMessage, from: Connection): boolean {
  try {
    handler?.(message, from);
    return true;
  } catch (error) {
    console.error(`[control-plane] live message ${message.type}:`, error);
    return false;
  }
}

function parseMessage(text: string): LiveMessage | null {
  try {
    const message = JSON.parse(text) as LiveMessage | null;
    return typeof message?.type === "string" ? message : null;
  } catch {
    return null;
  }
}
