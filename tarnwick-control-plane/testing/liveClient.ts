/*
 * Opens a WebSocket and turns its pushed messages into frames that a test takes one at a time.
 * Frames that come early are queued, and calls that come early wait, so both sides keep their
 * order.
 */
import { once } from "node:events";
import { WebSocket } from "ws";

type Frame = Record<string, unknown>;

/** An open connection to a live channel. */
export async function openLive(url: string) {
  const socket = new WebSocket(url);
  const frames: Frame[] = [];
  const waiting: ((frame: Frame) => void)[] = [];
  // Attached before the wait for "open", so that a frame sent at once isn't lost.
  socket.on("message", (data, isBinary) => {
    if (isBinary) throw new Error("Browsers would get no text.");
    const frame = JSON.parse(String(data)) as Frame;
    // The oldest waiting call gets the frame. Frames are stored only when nobody waits, so the two
    // lists are never both filled.
    const next = waiting.shift();
    if (next) next(frame);
    else frames.push(frame);
  });
  const closed = new Promise<number>((resolve) => socket.on("close", resolve));
  await once(socket, "open");
  return {
    /** The code by which the other side closed it. */
    closed,
    send: (message: object) => socket.send(JSON.stringify(message)),
    next: (): Promise<Frame> => {
      const frame = frames.shift();
      return frame ? Promise.resolve(frame) : new Promise((resolve) => waiting.push(resolve));
    },
    close: () => socket.close(),
  };
}
