/** What an event of the stream changes in a session's record. */
import type { SessionEvent, SessionEventOf } from "../../lib/sessionEvents.ts";
import type { AgentSession, AgentStatus, SessionLane, SessionUsage } from "../types.ts";
import { appendSessionEvents } from "./events.ts";

/**
 * Key in `lanes` for events that carry no `agent_id`, whether null or undefined.
 */
const SESSION_LANE = "_session";
const laneOf = (event: SessionEvent) => event.agent_id ?? SESSION_LANE;

/**
 * Gives back the same object when nothing changes, since `applySessionEvents` compares by identity
 * to decide whether to copy `lanes`. An event of another type makes no lane where there was none.
 */
function foldLane(lane: SessionLane | undefined, event: SessionEvent): SessionLane | undefined {
  switch (event.type) {
    case "agent_spawned":
    case "tool_call":
    case "tool_result":
    case "token":
    case "plan":
    case "diff":
    case "handoff":
      // A lane that has completed or failed goes back to "working" when its agent is active again;
      // its earlier summary or error stays in it.
      return lane?.status === "working" ? lane : { ...lane, status: "working" };
    case "agent_completed":
      return { ...lane, status: "completed", summary: event.summary };
    case "agent_failed":
      return { ...lane, status: "failed", error: event.error };
    default:
      return lane;
  }
}

/**
 * A failing agent ends only its own lane. The session fails when the event names no agent.
 */
const failsSession = (event: SessionEvent) => event.type === "agent_failed" && laneOf(event) === SESSION_LANE;
export const endsSession = (event: SessionEvent) => event.type === "session_completed" || failsSession(event);

function foldStatus(status: AgentStatus, event: SessionEvent): AgentStatus {
  if (event.type === "session_completed") return "completed";
  if (failsSession(event)) return "failed";
  // The first event of whatever other type moves "starting" to "running". A finished status stays
  // until another ending event replaces it.
  return status === "starting" ? "running" : status;
}

function foldUsage(
  usage: SessionUsage | undefined,
  event: SessionEventOf<"usage">,
): SessionUsage | undefined {
  const lane = laneOf(event);
  // An empty `session_id` never counts as a new session; the id known so far is kept then.
  const newSession = event.session_id !== "" && event.session_id !== usage?.sessionId;
  // Suppose lane `a` is shown and lane `b` reports a total of 900 in the same session: only total
  // and spend change, and the context figures stay those of `a`. A new session lets whichever lane
  // reports first take over.
  const total = event.total_tokens ?? 0;
  const spend = event.spend_usd ?? 0;
  // Lanes report their own context, and the figures of one lane only are shown. The sums are those of all.
  if (usage && !newSession && (usage.agentId !== lane || event.context_tokens === undefined))
    return { ...usage, total, spend };
  // A missing model is carried over within a session but not into a new one, while missing counts
  // become 0.
  return {
    agentId: lane,
    sessionId: event.session_id || (usage?.sessionId ?? ""),
    model: event.model ?? (newSession ? undefined : usage?.model),
    input: event.input_tokens ?? 0,
    output: event.output_tokens ?? 0,
    total,
    context: event.context_tokens ?? 0,
    window: event.context_window ?? 0,
    spend,
    reserved: event.reserved_tokens ?? 0,
    system: event.system_tokens ?? 0,
    toolDefs: event.tool_def_tokens ?? 0,
    messages: event.message_tokens ?? 0,
    toolResults: event.tool_result_tokens ?? 0,
    files: event.file_tokens ?? 0,
  };
}

/**
 * Returns the same record when the path has no mark, otherwise a copy, so the session passed in
 * keeps its own marks.
 */
function without<T>(marks: Record<string, T> | undefined, path: string): Record<string, T> | undefined {
  if (!marks || !(path in marks)) return marks;
  const { [path]: _, ...rest } = marks;
  return rest;
}

/** Folds events that are not yet in the record (see `isKnownEvent`), in their order. */
export function applySessionEvents(
  session: AgentSession,
  events: readonly SessionEvent[],
  now = Date.now(),
): AgentSession {
  // The copy is shallow, so nested values such as `lanes` must be replaced and never changed in
  // place.
  const next: AgentSession = { ...session };
  for (const event of events) {
    const key = laneOf(event);
    const lane = foldLane(next.lanes[key], event);
    if (lane && lane !== next.lanes[key]) next.lanes = { ...next.lanes, [key]: lane };
    next.status = foldStatus(next.status, event);
    // Set once, with the time of folding and not the event's own; later events leave it alone.
    if (!next.finishedAt && (next.status === "completed" || next.status === "failed")) next.finishedAt = now;
    if (event.type === "usage") next.usage = foldUsage(next.usage, event);
    // A new diff makes earlier marks on that file out of date, so it counts as neither reviewed
    // nor reverted.
    if (event.type === "diff") {
      next.reviewed = without(next.reviewed, event.path);
      next.reverted = without(next.reverted, event.path);
    }
  }
  // Repeats are skipped here, but the loop above has already acted on them: a repeated token would
  // set a completed lane back to "working". Hence only unknown events may be passed in.
  next.events = appendSessionEvents(session.events, events);
  return next;
}

/** Whether files of the workspace may have changed. */
export function touchesWorkspace(event: SessionEvent): boolean {
  switch (event.type) {
    case "diff":
    case "session_completed":
    case "apply_state":
      return true;
    case "operation":
      // An operation counts once it is no longer in flight, and only if it creates or edits.
      return (event.tool === "create" || event.tool === "edit") && !event.inflight;
    default:
      return false;
  }
}
