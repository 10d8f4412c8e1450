/** What pages in the browser pane wrote to their console and asked of the network. */
import { createListeners } from "../../lib/listeners.ts";

export interface ConsoleEvent {
  kind: "console";
  /** Milliseconds since 1970. */
  t: number;
  /** "error", "warn" and whatever else pages use. */
  level: string;
  text: string;
}
export interface NetworkEvent {
  kind: "network";
  t: number;
  method: string;
  /** 0: it failed. */
  status: number;
  url: string;
  error?: string;
  ms?: number;
}
export type DevtoolsEvent = ConsoleEvent | NetworkEvent;

const KEPT_EVENTS = 500;

let events: readonly DevtoolsEvent[] = [];
const listeners = createListeners<readonly DevtoolsEvent[]>();

function replaceEvents(next: readonly DevtoolsEvent[]): void {
  events = next;
  listeners.notify(next);
}

/** Oldest first. */
export const getDevtoolsEvents = (): readonly DevtoolsEvent[] => events;
export const pushDevtoolsEvent = (event: DevtoolsEvent): void =>
  // An error comes later than it happened when its place had to be looked up.
  replaceEvents([...events, event].sort((one, other) => one.t - other.t).slice(-KEPT_EVENTS));
export const clearDevtoolsEvents = (): void => replaceEvents([]);
export const onDevtoolsEvents = listeners.add;

export function isErrorEvent(event: DevtoolsEvent): boolean {
  return event.kind === "console" ? event.level === "error" : event.status === 0 || event.status >= 400;
}
