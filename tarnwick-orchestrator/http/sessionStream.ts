import type { WebSocketLike } from "@hono/node-server";
import type { WSEvents } from "hono/ws";
import type { WebSocket } from "ws";
import type { Session } from "../sessions/session.ts";

/**
 * A reader that doesn't keep up is sent away; it comes back and gets everything from the turn's beginning. What lies
 * there already doesn't count, or a long turn could never be read again.
 */
const MAX_WAITING_BYTES = 64 * 1024 * 1024;

/**
 * The events of the current turn from its first on, and then each new one. Clients take a silent stream for a dead one,
 * so the last event is repeated now and then; they drop what they have.
 */
export function streamEvents(session: Session, keepAliveMs: number): WSEvents<WebSocketLike> {
  let leave = () => {};
  return {
    onOpen(_, socket) {
      const raw = socket.raw as WebSocket;
      let limit = Number.POSITIVE_INFINITY;
      const unsubscribe = session.log.subscribe((line) => {
        socket.send(line);
        if (raw.bufferedAmount > limit) raw.terminate();
      });
      limit = raw.bufferedAmount + MAX_WAITING_BYTES;
      const timer = setInterval(() => {
        if (session.log.lastLine) socket.send(session.log.lastLine);
      }, keepAliveMs);
      const unwatch = session.onEnd(() => socket.close(1000));
      leave = () => {
        unsubscribe();
        unwatch();
        clearInterval(timer);
      };
    },
    onClose: () => leave(),
    onError: () => leave(),
  };
}
