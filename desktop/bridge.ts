/** The shell's side of the bridge: typed registration of handlers for the channels of the shared table. */
import type { BlockingChannels, EventChannels, RequestChannels, SendChannels } from "../src/lib/bridge.ts";
import type { Ipc, IpcEvent, PagePort } from "./platform/types.ts";

/** What a page sends is checked by nobody but the handler, so every argument may be anything. */
type Untrusted<A extends unknown[]> = { [K in keyof A]: unknown };

export function handle<C extends keyof RequestChannels>(
  ipc: Ipc,
  channel: C,
  handler: (
    event: IpcEvent,
    ...args: Untrusted<Required<Parameters<RequestChannels[C]>>>
  ) => ReturnType<RequestChannels[C]> | Promise<ReturnType<RequestChannels[C]>>,
): void {
  ipc.handle(channel, handler as (event: IpcEvent, ...args: unknown[]) => unknown);
}

export function listen<C extends keyof SendChannels>(
  ipc: Ipc,
  channel: C,
  listener: (event: IpcEvent, ...args: Untrusted<Required<Parameters<SendChannels[C]>>>) => void,
): void {
  ipc.on(channel, listener as (event: IpcEvent, ...args: unknown[]) => void);
}

export function handleBlocking<C extends keyof BlockingChannels>(
  ipc: Ipc,
  channel: C,
  handler: (
    event: IpcEvent,
    ...args: Untrusted<Required<Parameters<BlockingChannels[C]>>>
  ) => Promise<ReturnType<BlockingChannels[C]>>,
): void {
  ipc.handleBlocking(channel, handler as (event: IpcEvent, ...args: unknown[]) => Promise<unknown>);
}

/** Sends an event; without a page it is dropped. */
export function emit<C extends keyof EventChannels>(
  page: PagePort | null | undefined,
  channel: C,
  ...args: Parameters<EventChannels[C]>
): void {
  page?.send(channel, ...args);
}
