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

/** A page may write thousands of lines in a moment, and the window must not draw each of them. */
const TELL_MS = 50;

let events: readonly DevtoolsEvent[] = [];
let latest: DevtoolsEvent[] = [];
const listeners = createListeners<readonly DevtoolsEvent[]>();

/** Oldest first. */
export function getDevtoolsEvents(): readonly DevtoolsEvent[] {
  // An error comes later than it happened when its place had to be looked up.
  if (latest.length > 0)
    events = [...events, ...latest].sort((one, other) => one.t - other.t).slice(-KEPT_EVENTS);
  latest = [];
  return events;
}
export function pushDevtoolsEvent(event: DevtoolsEvent): void {
  if (latest.length === 0) setTimeout(() => listeners.notify(getDevtoolsEvents()), TELL_MS);
  if (latest.push(event) > 2 * KEPT_EVENTS) latest = latest.slice(-KEPT_EVENTS);
}
export function clearDevtoolsEvents(): void {
  events = latest = [];
  listeners.notify(events);
}
export const onDevtoolsEvents = listeners.add;

export function isErrorEvent(event: DevtoolsEvent): boolean {
  return event.kind === "console" ? event.level === "error" : event.status === 0 || event.status >= 400;
}
