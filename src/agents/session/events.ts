/** The event list of a session: order, repeats and size. */
import type { SessionEvent } from "../../lib/sessionEvents.ts";

export const MAX_SESSION_EVENTS = 100_000;
const MAX_TERMINAL_CHUNK = 32_768;

/** Room made at once when a list is full, so that not every further event has to cut it again. */
const CUT_MARGIN = MAX_SESSION_EVENTS / 20;

/** null for events that can't be told apart: those are never repeats. */
export function eventDedupKey(event: SessionEvent): string | null {
  return event.id && event.at ? `${event.type}\0${event.id}\0${event.at}` : null;
}

/**
 * A list of more than some ten thousand events has its memory fetched anew from the system with every copy,
 * which costs a hundred times what the copying does. Most events are pieces of an answer, so a list that has
 * grown by this many has them joined.
 */
const JOIN_EVERY = 8192;

/** So many of the latest events are kept unjoined, for whoever stores only what is new. */
const LATEST_EVENTS = 4096;

/** All that one list has become by appending. */
interface Growth {
  /** Number of events that were ever in it. */
  total: number;
  latest: SessionEvent[];
}

/** A list in the growth that it belongs to. */
export interface EventsPlace {
  growth: Growth;
  total: number;
}

const placeByList = new WeakMap<readonly SessionEvent[], EventsPlace>();

export function placeOfEvents(events: readonly SessionEvent[]): EventsPlace {
  let place = placeByList.get(events);
  if (!place) {
    place = { growth: { total: events.length, latest: [] }, total: events.length };
    placeByList.set(events, place);
  }
  return place;
}

/** What was appended since then; null for a list that has become another one. */
export function eventsSince(place: EventsPlace, events: readonly SessionEvent[]): SessionEvent[] | null {
  const { growth, total } = placeOfEvents(events);
  const first = place.total - (growth.total - growth.latest.length);
  if (growth !== place.growth || first < 0) return null;
  return growth.latest.slice(first, first + total - place.total);
}

function noteGrowth(from: readonly SessionEvent[], to: readonly SessionEvent[], added: SessionEvent[]): void {
  const { growth, total } = placeOfEvents(from);
  // Somebody appended to the older list before.
  if (total !== growth.total) return;
  growth.total += added.length;
  growth.latest.push(...added);
  if (growth.latest.length > 2 * LATEST_EVENTS) growth.latest = growth.latest.slice(-LATEST_EVENTS);
  placeByList.set(to, { growth, total: growth.total });
}

/** What is known of a list, built once and handed on from one append to the next. */
interface Seen {
  /** Keys of all events, also of pieces that have been joined since: a stream that begins again sends them all. */
  keys: Set<string>;
  /** Length at which joining is worth another look. */
  joinAt: number;
}
const seenByList = new WeakMap<readonly SessionEvent[], Seen>();

function seenIn(events: readonly SessionEvent[]): Seen {
  let seen = seenByList.get(events);
  if (!seen) {
    const keys = events.map(eventDedupKey).filter((key) => key !== null);
    seen = { keys: new Set(keys), joinAt: JOIN_EVERY };
    seenByList.set(events, seen);
  }
  return seen;
}

/** The old list no longer owns it: it is rebuilt should somebody append to that list again. */
function handOn(seen: Seen, from: readonly SessionEvent[], to: SessionEvent[]): SessionEvent[] {
  seenByList.delete(from);
  seenByList.set(to, seen);
  return to;
}

/** A change by hand in the midst of the list, after which its stream may go on. */
export function editEvents(
  events: SessionEvent[],
  edit: (events: SessionEvent[]) => SessionEvent[],
): SessionEvent[] {
  return handOn(seenIn(events), events, edit(events));
}

export function isKnownEvent(events: readonly SessionEvent[], event: SessionEvent): boolean {
  const key = eventDedupKey(event);
  return key !== null && seenIn(events).keys.has(key);
}

function trimTerminalChunk(event: SessionEvent): SessionEvent {
  if (event.type !== "terminal" || typeof event.chunk !== "string") return event;
  const surplus = event.chunk.length - MAX_TERMINAL_CHUNK;
  if (surplus <= 0) return event;
  const kept = event.chunk.slice(0, MAX_TERMINAL_CHUNK);
  return { ...event, chunk: `${kept}\n… ${surplus} more characters trimmed …\n` };
}

/** In blocks, like the events of a full list. */
function forgetOldest(keys: Set<string>): void {
  if (keys.size <= 2 * MAX_SESSION_EVENTS) return;
  for (const key of keys) {
    keys.delete(key);
    if (keys.size <= MAX_SESSION_EVENTS) return;
  }
}

/**
 * The list with the new events behind it; the same list when all of them were known. Takes a whole batch,
 * since a copy of a long list for each token would make a long session slow.
 */
export function appendSessionEvents(
  events: SessionEvent[],
  incoming: readonly SessionEvent[],
): SessionEvent[] {
  const seen = seenIn(events);
  const added: SessionEvent[] = [];
  for (const event of incoming) {
    const key = eventDedupKey(event);
    if (key) {
      if (seen.keys.has(key)) continue;
      seen.keys.add(key);
    }
    added.push(trimTerminalChunk(event));
  }
  if (added.length === 0) return events;
  forgetOldest(seen.keys);
  let before = events;
  if (events.length >= seen.joinAt) {
    before = joinTokens(events);
    seen.joinAt = before.length + JOIN_EVERY;
  }
  const next = before.concat(added);
  if (next.length > MAX_SESSION_EVENTS)
    return handOn(seen, events, capEvents(next, MAX_SESSION_EVENTS - CUT_MARGIN));
  noteGrowth(events, next, added);
  return handOn(seen, events, next);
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

/** Joins the pieces of an answer that follow each other. */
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
