/** The event list of a session: order, repeats and size. */
import type { SessionEvent } from "../../lib/sessionEvents.ts";

export const MAX_SESSION_EVENTS = 100_000;
export const MAX_TERMINAL_CHUNK = 32_768;

/** Room made at once when a list is full, so that not every further event has to cut it again. */
const CUT_MARGIN = MAX_SESSION_EVENTS / 20;

/** null for events that can't be told apart: those are never repeats. */
export function eventDedupKey(event: SessionEvent): string | null {
  return event.id && event.at ? `${event.type}\0${event.id}\0${event.at}` : null;
}

/** Keys of a list, built once and handed on from one append to the next. */
const keysOfList = new WeakMap<readonly SessionEvent[], Set<string>>();

function keysOf(events: readonly SessionEvent[]): Set<string> {
  let keys = keysOfList.get(events);
  if (!keys) {
    keys = new Set();
    for (const event of events) {
      const key = eventDedupKey(event);
      if (key) keys.add(key);
    }
    keysOfList.set(events, keys);
  }
  return keys;
}

export function isKnownEvent(events: readonly SessionEvent[], event: SessionEvent): boolean {
  const key = eventDedupKey(event);
  return key !== null && keysOf(events).has(key);
}

function trimTerminalChunk(event: SessionEvent): SessionEvent {
  if (event.type !== "terminal" || typeof event.chunk !== "string") return event;
  const surplus = event.chunk.length - MAX_TERMINAL_CHUNK;
  if (surplus <= 0) return event;
  const kept = event.chunk.slice(0, MAX_TERMINAL_CHUNK);
  return { ...event, chunk: `${kept}\n… ${surplus} more characters trimmed …\n` };
}

/**
 * The list with the new events behind it; the same list when all of them were known. Takes a whole batch,
 * since a copy of a long list for each token would make a long session slow.
 */
export function appendSessionEvents(
  events: SessionEvent[],
  incoming: readonly SessionEvent[],
): SessionEvent[] {
  const keys = keysOf(events);
  const added: SessionEvent[] = [];
  for (const event of incoming) {
    const key = eventDedupKey(event);
    if (key) {
      if (keys.has(key)) continue;
      keys.add(key);
    }
    added.push(trimTerminalChunk(event));
  }
  if (added.length === 0) return events;
  // The old list no longer owns the set: it is rebuilt should somebody append to that list again.
  keysOfList.delete(events);
  const next = events.concat(added);
  if (next.length > MAX_SESSION_EVENTS) return capEvents(next, MAX_SESSION_EVENTS - CUT_MARGIN);
  keysOfList.set(next, keys);
  return next;
}

export function dedupeEvents(events: SessionEvent[]): SessionEvent[] {
  const seen = new Set<string>();
  const kept = events.filter((event) => {
    const key = eventDedupKey(event);
    if (key === null) return true;
    if (seen.has(key)) return false;
    seen.add(key);
    return true;
  });
  return kept.length === events.length ? events : kept;
}

/** The same list when it is in order. An event without a readable time stays behind its predecessor. */
export function sortEventsByTime(events: SessionEvent[]): SessionEvent[] {
  let latest = Number.NEGATIVE_INFINITY;
  let sorted = true;
  const keys = events.map((event) => {
    const parsed = Date.parse(event.at);
    const key = Number.isNaN(parsed) ? latest : parsed;
    if (key < latest) sorted = false;
    else latest = key;
    return key;
  });
  if (sorted) return events;
  return events
    .map((event, index) => ({ event, key: keys[index] as number }))
    .sort((a, b) => a.key - b.key)
    .map(({ event }) => event);
}

/** Texts of one form compare as they are; the local service's times are finer than those made here. */
const isLater = (at: string, before: string) =>
  at.length === before.length ? at > before : at.slice(0, 23) > before.slice(0, 23);

/** Each event once and in order. Times that rise all the way say so without a closer look. */
export function tidyEvents(events: SessionEvent[]): SessionEvent[] {
  const rises = events.every(({ at }, i) => i === 0 || isLater(`${at}`, `${events[i - 1]?.at}`));
  return rises ? events : sortEventsByTime(dedupeEvents(events));
}

/** Joins the pieces of an answer that follow each other: what is finished needs no pieces. */
export function joinTokens(events: readonly SessionEvent[]): SessionEvent[] {
  const joined: SessionEvent[] = [];
  for (const event of events) {
    const last = joined.at(-1);
    if (event.type === "token" && last?.type === "token" && last.agent_id === event.agent_id)
      joined[joined.length - 1] = { ...last, text: last.text + event.text };
    else joined.push(event);
  }
  return joined;
}

export const isSessionLevel = (event: SessionEvent) =>
  event.agent_id === null || event.agent_id === undefined;
export const opensTurn = (event: SessionEvent) => event.type === "session_started" && isSessionLevel(event);

/** Keeps as many whole latest turns as fit, or the last events when even the newest turn is longer. */
export function capEvents(events: SessionEvent[], max: number): SessionEvent[] {
  if (events.length <= max) return events;
  const ordered = sortEventsByTime(events);
  const start = ordered.findIndex((event, index) => opensTurn(event) && ordered.length - index <= max);
  return ordered.slice(start === -1 ? -max : start);
}
