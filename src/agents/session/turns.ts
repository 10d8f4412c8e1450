/**
 * Turns and prompts. Events arrive as one flat list while the user thinks in prompts: the goal and each
 * follow-up. Prompt i is turn i.
 */
import type { SessionEvent, SessionEventOf } from "../../lib/sessionEvents.ts";
import type { AgentSession, SessionHead } from "../types.ts";
import { appendSessionEvents, isSessionLevel, opensTurn, sortEventsByTime } from "./events.ts";
import { endsSession } from "./fold.ts";

export function promptsOf(session: SessionHead): string[] {
  return [session.displayGoal || session.goal, ...(session.followUps ?? [])];
}

function turnStarts(events: SessionEvent[]): number[] {
  const starts: number[] = [];
  events.forEach((event, index) => {
    if (opensTurn(event)) starts.push(index);
  });
  if (starts.length > 0) return starts[0] === 0 ? starts : [0, ...starts];
  starts.push(0);
  events.forEach((event, index) => {
    const ends = event.type === "agent_completed" || event.type === "agent_failed";
    if (ends && isSessionLevel(event) && index < events.length - 1) starts.push(index + 1);
  });
  return starts;
}

export function splitEventsIntoTurns(events: SessionEvent[]): SessionEvent[][] {
  if (events.length === 0) return [];
  const ordered = sortEventsByTime(events);
  const starts = turnStarts(ordered);
  return starts.map((start, i) => ordered.slice(start, starts[i + 1]));
}

function openingGoal(turn: SessionEvent[]): string | null {
  const first = turn[0];
  return first && opensTurn(first) && first.type === "session_started" && typeof first.goal === "string"
    ? first.goal
    : null;
}

/** The goal may carry context in front of the user's words, on lines of its own. */
function goalMatches(goal: string, prompt: string): boolean {
  const words = prompt.trim();
  const text = goal.trim();
  return words !== "" && (text === words || text.endsWith(`\n${words}`));
}

export function matchTurnsToPrompts(
  prompts: string[],
  turns: SessionEvent[][],
  extraForFirst: string[] = [],
): SessionEvent[][] {
  if (prompts.length === 0) return [];
  const turnsOfPrompt: SessionEvent[][][] = prompts.map(() => []);
  let pointer = prompts.length - 1;
  for (let i = turns.length - 1; i >= 0; i--) {
    const turn = turns[i] as SessionEvent[];
    const goal = openingGoal(turn);
    let match = -1;
    if (goal !== null) {
      for (let p = pointer; p >= 0 && match === -1; p--) {
        const texts = p === 0 ? [prompts[0] as string, ...extraForFirst] : [prompts[p] as string];
        if (texts.some((text) => goalMatches(goal, text))) match = p;
      }
    }
    if (match !== -1) pointer = match;
    else if (i < turns.length - 1) pointer = Math.max(0, pointer - 1);
    turnsOfPrompt[pointer]?.unshift(turn);
  }
  spreadOverRepeats(prompts, turnsOfPrompt);
  return turnsOfPrompt.map((list) => list.flat());
}

/**
 * A message sent several times in a row: its turns all matched the last one, yet each began with its own. One that was
 * cut off and taken up again has several.
 */
function spreadOverRepeats(prompts: string[], turnsOfPrompt: SessionEvent[][][]): void {
  for (let first = 0, end: number; first < prompts.length; first = end) {
    const text = prompts[first]?.trim();
    end = first + 1;
    while (end < prompts.length && prompts[end]?.trim() === text) end++;
    if (end === first + 1) continue;
    const turns = turnsOfPrompt.slice(first, end).flat();
    for (let p = first; p < end - 1; p++) {
      let count = 1;
      while (turns.length - count >= end - p && turns[count - 1]?.some(isCut)) count++;
      turnsOfPrompt[p] = turns.splice(0, count);
    }
    turnsOfPrompt[end - 1] = turns;
  }
}

const extraTexts = (session: AgentSession) => (session.displayGoal ? [session.goal] : []);

/** Events by prompt. */
export function promptTurnsOfSession(session: AgentSession): SessionEvent[][] {
  return matchTurnsToPrompts(promptsOf(session), splitEventsIntoTurns(session.events), extraTexts(session));
}

/** Whether the agents came to the end of this turn themselves. One that the user stops ends without their word. */
export const hasCompleted = (turn: readonly SessionEvent[]): boolean =>
  turn.some((event) => event.type === "session_completed" && isSessionLevel(event));

/**
 * Whether the user has ended this turn, by "Stop" or by a message that took its place: of every other end the agents or
 * their service have told. One that is still at work has no end either.
 */
export function wasStopped(turn: readonly SessionEvent[]): boolean {
  // A turn that was taken up again also holds the end of its first attempt.
  const last = turn.findLast((event) => opensTurn(event) || endsSession(event));
  return turn.length > 0 && !(last && endsSession(last));
}

/** When the newest prompt was worked on, in a session that does nothing now. */
export function lastTurnTimes(session: AgentSession): Pick<AgentSession, "turnStartedAt" | "finishedAt"> {
  const turn = promptTurnsOfSession(session).at(-1) ?? [];
  const finishedAt = Date.parse(turn.at(-1)?.at ?? "") || Date.now();
  return { turnStartedAt: Date.parse(turn[0]?.at ?? "") || finishedAt, finishedAt };
}

/** An opening for the newest prompt when the service never sent one, so that what follows lies under it. */
export function syntheticTurnStart(
  prompts: string[],
  events: SessionEvent[],
  at: string,
  extraForFirst: string[] = [],
): SessionEventOf<"session_started"> | null {
  const newest = matchTurnsToPrompts(prompts, splitEventsIntoTurns(events), extraForFirst).at(-1);
  if (newest && newest.length > 0) return null;
  const index = prompts.length - 1;
  return {
    id: `local-start-${index}-${at}`,
    session_id: "",
    agent_id: null,
    at,
    type: "session_started",
    goal: prompts[index] as string,
  };
}

/**
 * A prompt without events wouldn't be kept. `heard`: how the service names the start of it, where that has got the
 * prompt.
 */
export function openNewestTurn(
  session: AgentSession,
  at: string,
  heard?: Pick<SessionEvent, "id" | "session_id"> | "",
): SessionEvent[] {
  const start = syntheticTurnStart(promptsOf(session), session.events, at, extraTexts(session));
  return start ? appendSessionEvents(session.events, [{ ...start, ...(heard || {}) }]) : session.events;
}

/** Ends the newest turn, of which the service may never have heard. */
export function appendLocalEnd(
  session: AgentSession,
  at: string,
  ...end: readonly SessionEvent[]
): SessionEvent[] {
  return appendSessionEvents(openNewestTurn(session, at), [...end]);
}

/** What the agent doesn't know when it goes on: prompts at the end that were stopped, or failed, before it got them. */
export function unheardPrompts(session: AgentSession): string[] {
  const isHeard = (event: SessionEvent) => opensTurn(event) && event.session_id !== "";
  const last = promptTurnsOfSession(session).findLastIndex((turn) => turn.some(isHeard));
  return last === -1 ? [] : promptsOf(session).slice(last + 1);
}

/** The session from prompt `first` on, which becomes its goal. */
function sessionFromPrompt(session: AgentSession, first: number): AgentSession {
  const prompts = promptsOf(session);
  const { displayGoal: _, ...rest } = session;
  return {
    ...rest,
    goal: prompts[first] as string,
    followUps: prompts.slice(first + 1),
    ...(session.checkpoints && { checkpoints: session.checkpoints.slice(first) }),
    ...(session.promptImages && { promptImages: session.promptImages.slice(first) }),
  };
}

export function dropLeadingEmptyTurns(session: AgentSession): AgentSession {
  if (session.events.length === 0 || !session.followUps?.length) return session;
  const first = promptTurnsOfSession(session).findIndex((events) => events.length > 0);
  return first > 0 ? sessionFromPrompt(session, first) : session;
}

/** Cuts to whole latest turns; the newest one is kept whatever its length when there are others. */
export function trimSessionToBudget(session: AgentSession, budget: number): AgentSession {
  if (session.events.length <= budget) return session;
  const byPrompt = promptTurnsOfSession(session);
  let first = byPrompt.length - 1;
  let sum = byPrompt[first]?.length ?? 0;
  while (first > 0 && sum + (byPrompt[first - 1]?.length ?? 0) <= budget) {
    first--;
    sum += byPrompt[first]?.length ?? 0;
  }
  if (first <= 0) return { ...session, events: budget > 0 ? session.events.slice(-budget) : [] };
  return {
    ...sessionFromPrompt(session, first),
    events: sortEventsByTime(byPrompt.slice(first).flat()),
  };
}

const isCut = (event: SessionEvent) => event.type === "agent_failed" && event.cut === true;

/** How often the agent service has ended in the midst of the newest prompt. */
export const cutsOf = (session: AgentSession): number =>
  (promptTurnsOfSession(session).at(-1) ?? []).filter(isCut).length;
