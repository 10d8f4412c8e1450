/*
 * Checks the live channel over a real socket server first, then with made-up sockets and refused
 * tickets under faked timers, where minutes pass at once. Each test puts its channel into the
 * shared variable, so that the cleanup can close it whether or not the test succeeded. The channel
 * asks for a ticket before each connection, so counting tickets counts its attempts.
 */
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { afterEach, expect, it, vi } from "vitest";
import { type WebSocket as Connection, WebSocketServer } from "ws";
import { CloudError } from "./client.ts";
import { type LiveChannel, type LiveMessage, openLiveChannel } from "./liveChannel.ts";

let server: WebSocketServer | undefined;
let channel: LiveChannel | undefined;
afterEach(() => {
  // Closed before the server's connections are cut, or the channel would take the cut for a loss
  // and try to come back.
  channel?.close();
  vi.useRealTimers();
  for (const client of server?.clients ?? []) client.terminate();
  server?.close();
});

it("passes messages both ways, comes back after a lost connection, and not after a refusal", async () => {
  // Port 0 lets the system choose a free one, which can be read only once the server listens.
  server = new WebSocketServer({ port: 0, host: "127.0.0.1" });
  await once(server, "listening");
  const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const heard: LiveMessage[] = [];
  const states: boolean[] = [];
  const requestTicket = vi.fn(async () => ({ url }));
  // Listens before the channel is opened, so the connection can't slip by unnoticed.
  const first = once(server, "connection") as Promise<[Connection]>;
  channel = openLiveChannel({
    requestTicket,
    onMessage(message) {
      heard.push(message);
      if (message.type === "bad") throw new Error("A handler that fails.");
    },
    onOpenChange: (open) => states.push(open),
  });
  // The ticket is still on its way, so there is no connection: send answers false.
  expect(channel.send({ type: "early" })).toBe(false);
  let [connection] = await first;
  vi.spyOn(console, "error").mockImplementation(() => {});
  // Text that isn't JSON never reaches the handler, and a handler that throws on one message must
  // not keep the next from arriving.
  for (const text of ["no JSON", '{"type":"bad"}', '{"type":"good"}']) connection.send(text);
  await vi.waitFor(() => expect(heard.map(({ type }) => type)).toEqual(["bad", "good"]));
  const received = once(connection, "message");
  expect(channel.send({ type: "hi" })).toBe(true);
  expect(String((await received)[0])).toBe('{"type":"hi"}');

  const second = once(server, "connection") as Promise<[Connection]>;
  // Cuts the connection without a closing handshake, which counts as a loss and brings a second
  // ticket.
  connection.terminate();
  [connection] = await second;
  await vi.waitFor(() => expect(states).toEqual([true, false, true]));
  // Faked only now, because the return above ran on the real clock.
  vi.useFakeTimers();
  connection.close(4403);
  await vi.waitFor(() => expect(states).toHaveLength(4));
  await vi.advanceTimersByTimeAsync(120_000);
  // Two minutes after the close with 4403 there is still no third ticket: that code is a final
  // refusal.
  expect(requestTicket).toHaveBeenCalledTimes(2);
});

it("gives up a connection that has died without a word, as during a sleep", async () => {
  const sockets = [1, 2, 3].map(() => ({ readyState: WebSocket.OPEN, send: vi.fn(), close: vi.fn() }));
  const opened: (WebSocket & (typeof sockets)[0])[] = [];
  vi.useFakeTimers();
  const onOpenChange = vi.fn();
  const onMessage = vi.fn();
  channel = openLiveChannel({
    requestTicket: async () => ({ url: "" }),
    onMessage,
    onOpenChange,
    openSocket() {
      // Each opening takes the next made-up socket, so the length of the list tells how often the
      // channel connected.
      opened.push(sockets[opened.length] as never);
      return opened.at(-1) as WebSocket;
    },
  });
  await vi.advanceTimersByTimeAsync(15_000);
  expect(opened[0]?.send).toHaveBeenCalledWith('{"type":"ping"}');
  opened[0]?.onmessage?.({ data: '{"type":"pong"}' } as MessageEvent);
  await vi.advanceTimersByTimeAsync(14_000);
  // After 29 seconds the answered ping has kept the first socket, and the pong wasn't passed on as
  // a message.
  expect([opened.length, onMessage.mock.calls]).toEqual([1, []]);
  await vi.advanceTimersByTimeAsync(8000);
  // At 37 seconds, with no further pong, the second socket is open. The only change told is false,
  // as nobody calls onopen on these sockets.
  expect([opened.length, onOpenChange.mock.calls]).toEqual([2, [[false]]]);
});

// The last column holds the seconds at which a ticket is asked for. The pauses double from 1 to 16
// seconds and then stay at 30, so the tries fall at 0, 1, 3, 7, 15, 31, 61 and 91. A limit of 7
// counts the repeats, not the first try, which makes eight in all.
it.each([
  ["waits longer each time, then gives up", { limit: 7 }, 500, [0, 1, 3, 7, 15, 31, 61, 91]],
  ["takes a refused ticket as final where it says so", { stopOnRefusedTicket: true }, 403, [0]],
  ["goes on without a limit", {}, 403, [0, 1, 3, 7, 15, 31, 61, 91, 121, 151, 181]],
])("%s", async (_name, retry, status, seconds) => {
  vi.useFakeTimers();
  const start = Date.now();
  const tries: number[] = [];
  channel = openLiveChannel({
    async requestTicket() {
      tries.push((Date.now() - start) / 1000);
      throw new CloudError("No.", status);
    },
    onMessage() {},
    retry,
  });
  // Long enough to show the end of the limited row, whose next try would fall at 121, while the
  // unlimited one reaches 181 and would go on at 211.
  await vi.advanceTimersByTimeAsync(200_000);
  expect(tries).toEqual(seconds);
});

it("opens nothing when it was closed while it asked for its ticket", async () => {
  const openSocket = vi.fn();
  channel = openLiveChannel({ requestTicket: async () => ({ url: "" }), onMessage() {}, openSocket });
  channel.close();
  // A turn of the real timer lets the ticket's promise settle first, so a socket opened too late
  // would be seen.
  await new Promise((resolve) => setTimeout(resolve));
  expect(openSocket).not.toHaveBeenCalled();
});
