/** Small questions about one session's record. */
import { startOf } from "../../lib/format/clip.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import type { AgentSession } from "../types.ts";
import { isSessionLevel, opensTurn } from "./events.ts";
import { incrementalFold } from "./incremental.ts";

/**
 * Starts at 0 again whenever the module is loaded, so it only keeps apart ids made in the same
 * millisecond; the time in the id does the rest.
 */
let counter = 0;
export const newAgentId = (now = Date.now()) => `agent-${now}-${++counter}`;

/**
 * Takes the first line of the trimmed goal, so blank lines in front don't give an empty title. An
 * empty goal still does.
 */
export function titleFromGoal(goal: string): string {
  const line = (goal.trim().split("\n", 1)[0] ?? "").trim();
  if (line.length <= 48) return line;
  const head = startOf(line, 48);
  // A blank at index 24 or before is ignored: cutting there would lose half of the title or more,
  // so a long word is cut in its middle instead.
  const blank = head.lastIndexOf(" ");
  return `${(blank > 24 ? head.slice(0, blank) : head).trimEnd()}…`;
}

const MODE_TITLE_PREFIX = /^(build|plan|debug|multitask|ask|review|refactor):\s+/i;

export function sessionDisplayTitle(
  session: Pick<AgentSession, "name" | "title" | "displayGoal" | "goal">,
): string {
  const { name, title, displayGoal, goal } = session;
  // A name wins over every other text and keeps a prefix such as "Plan: ", which is only taken off
  // the texts below.
  if (name?.trim()) return name.trim();
  const text = [title, displayGoal, goal].map((option) => option?.trim()).find(Boolean) ?? "Agent";
  // The text is trimmed by now, so "Build: " has become "Build:", which lacks the blank that the
  // prefix needs, and stays as it is.
  return text.replace(MODE_TITLE_PREFIX, "") || text;
}

/**
 * Goes backwards and passes over empty results too: a newest event with an empty summary gives way
 * to an older one that has some.
 */
function newest<T>(events: SessionEvent[], pick: (event: SessionEvent) => T | undefined): T | undefined {
  for (let i = events.length - 1; i >= 0; i--) {
    const found = pick(events[i] as SessionEvent);
    if (found) return found;
  }
  return undefined;
}

export const lastAgentSummary = (session: AgentSession) =>
  newest(session.events, (event) => (event.type === "agent_completed" ? event.summary : undefined));
export const lastAgentError = (session: AgentSession) =>
  newest(session.events, (event) => (event.type === "agent_failed" ? event.error : undefined));

export const lastFailure = ({ events }: AgentSession) =>
  events.findLast((event) => event.type === "agent_failed");
/** What is queued waits until the user has sent something. */
export const hasLastingFailure = (session: AgentSession): boolean =>
  session.status === "failed" && (lastFailure(session)?.lasting === true || hasFailedBefore(session));

/** One message may be at fault itself. Where the one before it has failed too, the next would fare no better. */
function hasFailedBefore({ events }: AgentSession): boolean {
  // Without an opening this is -1, no index lies below it, and the answer is false.
  const start = events.findLastIndex(opensTurn);
  const end = events.findLast(
    (event, index) =>
      index < start &&
      isSessionLevel(event) &&
      (event.type === "agent_failed" || event.type === "session_completed"),
  );
  // A turn that was cut off doesn't count as a failure of the one before.
  return end?.type === "agent_failed" && !end.cut;
}

export const isBusy = (session: Pick<AgentSession, "status">) =>
  session.status === "running" || session.status === "starting";
export const isFinished = (session: Pick<AgentSession, "status">) => !isBusy(session);

interface OpenRequest {
  id: string;
  label: string;
}

/**
 * Null means that the event asks nothing; the fold below tells requests by that. Empty texts fall
 * back to a fixed sentence.
 */
function requestLabel(event: SessionEvent): string | null {
  switch (event.type) {
    case "confirm_request":
      return event.title || "Waiting for your approval.";
    case "question":
      return event.prompts?.[0]?.question || "The agent has a question for you.";
    case "iterate_request":
      return event.reason || "Continue to iterate?";
    case "mcp_elicit":
      return "An MCP server is asking for input.";
    default:
      return null;
  }
}

const RESOLVING = new Set([
  "confirm_resolved",
  "question_answered",
  "iterate_resolved",
  "mcp_elicit_resolved",
]);

/**
 * A map keeps the order in which ids were first set, so the newest request is last, and once it is
 * resolved the one before it shows again. An answer must carry the id of its request.
 */
const openRequestsOf = incrementalFold(
  () => new Map<string, string>(),
  (open, event) => {
    // Nobody waits any more for what was open when the agent was stopped or cut off.
    if (opensTurn(event)) open.clear();
    else if (RESOLVING.has(event.type)) open.delete(event.id);
    else {
      const label = requestLabel(event);
      if (label !== null) open.set(event.id, label);
    }
  },
);

/** The newest request that still waits for the user. */
export function pendingInputRequest(session: Pick<AgentSession, "events">): OpenRequest | null {
  const last = [...openRequestsOf(session.events)].at(-1);
  return last ? { id: last[0], label: last[1] } : null;
}
