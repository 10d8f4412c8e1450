import type { WSEvents } from "hono/ws";
import type { WebSocket } from "ws";
import { isSignedIn } from "../accounts/tokens.ts";
import type { Services, SignedIn } from "../group.ts";
import { failure } from "../shared/errors.ts";
import { newSecret } from "../shared/ids.ts";
import { lookAtRights } from "../shared/watchRight.ts";
import {
  type Connection,
  createRoom,
  type LiveKind,
  type LiveMessage,
  type Recipients,
  type Room,
} from "./room.ts";

/**
 * WebSocket channels by kind ("boards", "spaces") and item. What is said in them isn't stored. What a module says or
 * ends within a transaction takes effect after its COMMIT, or never.
 */
export interface LiveHub {
  define(kind: string, rules: LiveKind): void;
  /** The address for one connection of whoever makes the request `c`. The module has checked that they may open the item. */
  ticket(
    c: { var: SignedIn },
    kind: string,
    itemId: string,
    options?: { canEdit?: boolean },
  ): { url: string };
  send(kind: string, itemId: string, message: LiveMessage, recipients?: Recipients): void;
  /** The accounts that are connected now. */
  online(kind: string, itemId: string): string[];
  /** For changed rights: sends away who may no longer open the item. */
  recheck(kind: string, itemId: string): void;
  /** The item was deleted. */
  end(kind: string, itemId: string): void;
  /**
   * Rechecks all items, transfers and answers under way, also for sign-ins that have ended. This happens by itself twice a
   * minute, too.
   */
  recheckAll(): void;
  /** The connection that belongs to a ticket. Fails for a used or old one, so that its owner fetches another. */
  open(ticket: string): WSEvents;
  close(): void;
}

/** Final for the application: it doesn't connect again. */
const SIGNED_OUT = 4401;
const NO_ACCESS = 4403;

const TICKET_MS = 60_000;
const LOOK_MS = 30_000;

interface Ticket extends SignedIn {
  kind: string;
  itemId: string;
  canEdit: boolean;
  expiresAt: number;
}

export function createLiveHub({ db, address }: Pick<Services, "db" | "address">): LiveHub {
  const kinds = new Map<string, LiveKind>();
  const rooms = new Map<string, Room>();
  const tickets = new Map<string, Ticket>();
  const roomOf = (kind: string, itemId: string) => rooms.get(`${kind} ${itemId}`);

  /** Sends away who was signed out or may not open the item any more. */
  const check = (room: Room, connection: Connection) => {
    const { account, sessionId, itemId } = connection;
    if (!isSignedIn(db, account.id, sessionId)) room.leave(connection, SIGNED_OUT);
    else if (!room.mayStay(account, itemId)) room.leave(connection, NO_ACCESS);
  };

  const recheckAll = () => {
    lookAtRights();
    for (const room of rooms.values()) for (const connection of room.connections) check(room, connection);
  };

  /** A computer that lost its network says nothing more; others would see it here for hours. */
  const look = () => {
    recheckAll();
    for (const room of rooms.values()) {
      for (const connection of room.connections) {
        if (!connection.isAlive) connection.socket.terminate();
        connection.isAlive = false;
        connection.socket.ping();
      }
    }
  };
  const timer = setInterval(look, LOOK_MS);

  return {
    define: (kind, rules) => void kinds.set(kind, rules),
    ticket(c, kind, itemId, { canEdit = true } = {}) {
      const { account, sessionId } = c.var;
      const now = Date.now();
      for (const [secret, { expiresAt }] of tickets) {
        if (expiresAt > now) break;
        tickets.delete(secret);
      }
      const secret = newSecret("live");
      tickets.set(secret, { account, sessionId, kind, itemId, canEdit, expiresAt: now + TICKET_MS });
      return { url: `${address().replace(/^http/, "ws")}/live?ticket=${secret}` };
    },
    send: (kind, itemId, message, recipients) =>
      db.afterCommit(() => roomOf(kind, itemId)?.send(message, recipients)),
    online: (kind, itemId) => roomOf(kind, itemId)?.people() ?? [],
    recheck: (kind, itemId) =>
      db.afterCommit(() => {
        const room = roomOf(kind, itemId);
        for (const connection of room?.connections ?? []) if (room) check(room, connection);
      }),
    end: (kind, itemId) =>
      db.afterCommit(() => {
        const room = roomOf(kind, itemId);
        room?.send({ type: "closed" });
        for (const connection of room?.connections ?? []) room?.leave(connection, NO_ACCESS);
      }),
    recheckAll: () => db.afterCommit(recheckAll),
    open(secret) {
      const ticket = tickets.get(secret);
      tickets.delete(secret);
      const rules = ticket && kinds.get(ticket.kind);
      if (!rules || ticket.expiresAt < Date.now()) {
        throw failure(403, "This address was used already or is too old. Ask for another one.");
      }
      const { kind, itemId, account, sessionId, canEdit } = ticket;
      const name = `${kind} ${itemId}`;
      return {
        onOpen(_, { raw }) {
          const socket = raw as WebSocket;
          if (!isSignedIn(db, account.id, sessionId)) return socket.close(SIGNED_OUT);
          if (!rules.mayStay(account, itemId)) return socket.close(NO_ACCESS);
          const room = rooms.get(name) ?? createRoom(rules);
          rooms.set(name, room);
          const connection = room.join({ socket, account, sessionId, itemId, canEdit });
          // An event object for each message would cost more than passing it on.
          socket.on("message", (data) => {
            check(room, connection);
            room.receive(String(data), connection);
          });
          socket.on("close", () => {
            room.leave(connection);
            if (room.connections.size === 0 && rooms.get(name) === room) rooms.delete(name);
          });
        },
      };
    },
    close() {
      clearInterval(timer);
      for (const room of rooms.values()) for (const { socket } of room.connections) socket.terminate();
    },
  };
}
