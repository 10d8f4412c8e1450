/**
 * A session as text: whole, in pieces that are each written quickly, or only what has changed since it was last
 * written, which is all that a running session needs.
 */

import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { LOG_MARK } from "../../lib/storedSessions.ts";
import { eventsSince, joinTokens, placeOfEvents } from "../session/events.ts";
import { isBusy } from "../session/record.ts";
import type { AgentSession, ListedSession, SessionHead } from "../types.ts";

export const PIECE_LENGTH = 256 * 1024;

interface Change {
  /** Members with their new values. */
  set: Partial<SessionHead>;
  gone: string[];
  events: SessionEvent[];
}

/** A finished answer is stored in one piece: its hundreds of small ones would slow down every later start. */
export function* piecesOf(session: AgentSession): Generator<string> {
  const { events, ...rest } = session;
  let text = `${JSON.stringify(rest).slice(0, -1)},"events":[`;
  let separator = "";
  for (const event of isBusy(session) ? events : joinTokens(events)) {
    text += separator + JSON.stringify(event);
    separator = ",";
    if (text.length < PIECE_LENGTH) continue;
    yield text;
    text = "";
  }
  yield `${text}]}`;
}

/** Not among the members that a change sets: the events are told apart, and the others are made from them. */
const isOwnMember = (name: string) => name !== "events" && name !== "changes";

/** Null when only the whole text can tell what has changed. What rests has the events that were written. */
export function changeText(before: Partial<ListedSession>, now: ListedSession): string | null {
  const events = now.events
    ? before.events && eventsSince(placeOfEvents(before.events), now.events)
    : ([] as SessionEvent[]);
  if (!events) return null;
  const changed = Object.entries(now).filter(
    ([name, value]) => isOwnMember(name) && before[name as keyof SessionHead] !== value,
  );
  const gone = Object.keys(before).filter(
    (name) => isOwnMember(name) && now[name as keyof SessionHead] === undefined,
  );
  return JSON.stringify({ set: Object.fromEntries(changed), gone, events } satisfies Change);
}

/** Reads a whole text and the changes behind it; one that was cut off by the end of the program counts for nothing. */
export function readSessionText(text: string): unknown {
  const [whole, ...changes] = text.split(LOG_MARK).map(parse);
  const session = whole as Partial<AgentSession> | null;
  if (changes.length === 0 || typeof session !== "object" || session === null) return whole;
  const events = Array.isArray(session.events) ? session.events : [];
  const entries = new Map(Object.entries(session));
  for (const change of changes as (Change | null)[]) {
    if (!change) continue;
    for (const name of change.gone) entries.delete(name);
    for (const [name, value] of Object.entries(change.set)) entries.set(name, value);
    for (const event of change.events) events.push(event);
  }
  return { ...Object.fromEntries(entries), events };
}

export function parse(text: string | null): unknown {
  try {
    return text === null ? null : (JSON.parse(text) as unknown);
  } catch {
    return null;
  }
}
