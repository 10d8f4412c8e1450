/** Handlers of the bridge's channels, and the answers to what pages ask. */
import type { Ipc, IpcEvent } from "../types.ts";
import type { ShellMessage } from "./pageScript.ts";

type Handler = (event: IpcEvent, ...args: unknown[]) => unknown;

export interface IpcHub extends Ipc {
  answer(event: IpcEvent, id: number, channel: string, args: unknown[]): Promise<ShellMessage>;
  receive(event: IpcEvent, channel: string, args: unknown[]): void;
  answerBlocking(event: IpcEvent, channel: string, args: unknown[]): Promise<unknown>;
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

export function createIpcHub(): IpcHub {
  // One map for each kind of call, so the same channel name may stand once in each.
  const requests = new Map<string, Handler>();
  const listeners = new Map<string, Handler>();
  const blocking = new Map<string, Handler>();

  // A second handler for a channel throws instead of quietly replacing the first.
  const add = (handlers: Map<string, Handler>) => (channel: string, handler: Handler) => {
    if (handlers.has(channel)) throw new Error(`The channel ${channel} has a handler already.`);
    handlers.set(channel, handler);
  };
  /** Failures reach the page in words that name the channel. */
  async function run(handlers: Map<string, Handler>, event: IpcEvent, channel: string, args: unknown[]) {
    try {
      const handler = handlers.get(channel);
      if (!handler) throw new Error("Nobody answers this channel.");
      // Awaited inside the try, so that a handler's later rejection gets the channel's name as
      // well as an immediate throw.
      return await handler(event, ...args);
    } catch (error) {
      // Without a handler for "save" this reads: Error invoking remote method 'save': Error:
      // Nobody answers this channel.
      throw new Error(`Error invoking remote method '${channel}': Error: ${messageOf(error)}`);
    }
  }

  return {
    handle: add(requests),
    on: add(listeners),
    handleBlocking: add(blocking),
    async answer(event, id, channel, args) {
      try {
        return { type: "result", id, value: await run(requests, event, channel, args) };
      } catch (error) {
        // A failure becomes a message under the same id, so the asking side gets a reply either
        // way.
        return { type: "failure", id, message: messageOf(error) };
      }
    },
    receive(event, channel, args) {
      // Nobody waits for a result here, so a failure is logged rather than left as an unhandled
      // rejection.
      run(listeners, event, channel, args).catch((error: unknown) =>
        console.error(`[bridge] ${messageOf(error)}`),
      );
    },
    // Unlike answer, this rejects when the handler fails, and the caller has to deal with it.
    answerBlocking: (event, channel, args) => run(blocking, event, channel, args),
  };
}
