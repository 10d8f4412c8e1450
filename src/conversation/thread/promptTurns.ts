/**
 * The events of each prompt, for a session that grows.
 *
 * Matching turns and prompts walks all events. While an agent runs nearly every change only adds events to
 * the newest turn, and then the lists of the finished ones stay the very same objects, so that nothing made
 * of them is made again.
 */
import { opensTurn, sortEventsByTime } from "../../agents/session/events.ts";
import { promptTurnsOfSession } from "../../agents/session/turns.ts";
import type { AgentSession } from "../../agents/types.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";

type Turns = SessionEvent[][];

interface Known {
  session: AgentSession;
  turns: Turns;
  /** The list that new events belong to; -1 when that can't be told. */
  growing: number;
}

const samePrompts = (a: AgentSession, b: AgentSession) =>
  a.goal === b.goal && a.displayGoal === b.displayGoal && a.followUps === b.followUps;

const timeOf = (event: SessionEvent | undefined) => Date.parse(event?.at ?? "");

/** What was added behind the known events; null when something else has changed. */
function addedEvents({ session, growing }: Known, next: AgentSession): SessionEvent[] | null {
  const before = session.events;
  const { events } = next;
  const last = before.at(-1);
  if (growing === -1 || !last || !samePrompts(session, next) || events.length < before.length) return null;
  if (events[0] !== before[0] || events[before.length - 1] !== last) return null;
  const added = events.slice(before.length);
  let time = timeOf(last);
  for (const event of added) {
    const at = timeOf(event);
    if (opensTurn(event) || !(at >= time)) return null;
    time = at;
  }
  return added;
}

const isSameList = (a: SessionEvent[] | undefined, b: SessionEvent[]) =>
  a?.length === b.length && a[0] === b[0] && a.at(-1) === b.at(-1);

function matchAll(session: AgentSession, before: Turns): Known {
  const turns = promptTurnsOfSession(session).map((events, i) => {
    const known = before[i];
    return known && isSameList(known, events) ? known : events;
  });
  // Without openings turns end where agents end, which only the whole list tells.
  const hasOpenings = session.events.some(opensTurn);
  const newest = hasOpenings ? sortEventsByTime(session.events).at(-1) : undefined;
  return { session, turns, growing: newest ? turns.findIndex((events) => events.at(-1) === newest) : -1 };
}

/** Made once for each thread that is shown. */
export function createPromptTurns(): (session: AgentSession) => Turns {
  let known: Known | null = null;
  return (session) => {
    const added = known && addedEvents(known, session);
    if (!known || !added) known = matchAll(session, known?.turns ?? []);
    else if (added.length > 0) {
      const { turns, growing } = known;
      const grown = (turns[growing] as SessionEvent[]).concat(added);
      known = { session, turns: turns.with(growing, grown), growing };
    }
    return known.turns;
  };
}
