/** Session files are written by this application, but also by disks, sync tools and people. */
import { isRecord } from "../../lib/isRecord.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { tidyEvents } from "../session/events.ts";
import { dropLeadingEmptyTurns } from "../session/turns.ts";
import type { AgentSession } from "../types.ts";

/**
 * Checks sessions read back from storage and repairs what it can. Each kind names a test in
 * CHECKS, and two tables assign kinds to the members of sessions and of events. A record goes
 * through toSession, which has soundRecord drop members and events that fail their test, then
 * orders the events and fills gaps. Whether an object is still the same one tells the later steps
 * if anything had to be changed.
 */
type Kind = "text" | "number" | "list" | "texts" | "record" | "flag";

const CHECKS: Record<Kind, (value: unknown) => boolean> = {
  text: (value) => typeof value === "string",
  number: (value) => typeof value === "number",
  flag: (value) => typeof value === "boolean",
  list: Array.isArray,
  // An empty list passes. One entry that is no string fails the whole list, so the member goes,
  // not just the entry.
  texts: (value) => Array.isArray(value) && value.every((entry) => typeof entry === "string"),
  record: isRecord,
};

/**
 * "pinned done" with "flag" gives [["pinned", "flag"], ["done", "flag"]]. Names are parted by
 * exactly one space.
 */
const named = (kind: Kind, names: string) => names.split(" ").map((name): [string, Kind] => [name, kind]);

/**
 * A member that isn't listed here is kept unchecked, so a new one needs its name added to be
 * tested.
 */
const SESSION_MEMBERS = new Map([
  ...named("text", "title goal status sessionId displayGoal name worktree workspaceRoot mode parentId"),
  ...named("text", "compareGroup permission reasoningEffort pickedModelId messageId past committedUntil"),
  ...named("number", "createdAt turnStartedAt finishedAt contextSize"),
  ...named("flag", "maxMode pinned done archived unread fromQueue"),
  ...named("list", "events promptImages checkpoints"),
  ...named("texts", "followUps queued extraRoots"),
  ...named("record", "lanes usage reviewed reverted"),
]);

/** What the views rely on, by type. Few members each: a start reads a million events. */
const EVENT_MEMBERS: Partial<Record<SessionEvent["type"], [name: string, kind: Kind, isNeeded?: true][]>> = {
  session_started: [["goal", "text"]],
  token: [["text", "text"]],
  thinking: [["text", "text"]],
  intent: [["text", "text"]],
  status: [["label", "text"]],
  plan: [["steps", "texts"]],
  tool_call: [
    ["tool", "text", true],
    ["args", "record"],
  ],
  tool_result: [
    ["tool", "text", true],
    ["output", "text"],
  ],
  diff: [
    ["path", "text", true],
    ["unified", "text"],
    ["before", "text"],
    ["after", "text"],
  ],
  unclear_changes: [["paths", "texts", true]],
  conflict_ended: [["path", "text", true]],
  changes_undone: [["path", "text", true]],
  operation: [
    ["tool", "text"],
    ["path", "text"],
    ["target", "text"],
  ],
  terminal: [
    ["command", "text"],
    ["chunk", "text"],
  ],
  todos: [["items", "list", true]],
  question: [["prompts", "list", true]],
  question_answered: [["answers", "list"]],
  confirm_request: [
    ["title", "text"],
    ["command", "text"],
    ["options", "list"],
  ],
  agent_completed: [["summary", "text"]],
  agent_failed: [["error", "text"]],
};

/** Missing members are filled in elsewhere. */
const hasKind = (value: unknown, kind: Kind | undefined) =>
  kind === undefined || value === undefined || CHECKS[kind](value);

function isEvent(event: unknown): event is SessionEvent {
  if (!isRecord(event)) return false;
  const members = event as Record<string, unknown>;
  // A type without a row asks for nothing beyond being a record, so such events are kept.
  const needs = EVENT_MEMBERS[members.type as SessionEvent["type"]] ?? [];
  return needs.every(([name, kind, isNeeded]) => {
    // Null counts as absent here: a diff with a path and `before: null` passes, one with `path:
    // null` doesn't.
    const value = members[name] ?? undefined;
    return value === undefined ? !isNeeded : CHECKS[kind](value);
  });
}

/** Without the members and events that are of another kind than they must be; the same record when all are. */
function soundRecord(stored: Partial<AgentSession>): Partial<AgentSession> {
  const entries = Object.entries(stored);
  // Null fails every kind in the table, but for `sessionId` it is a real value. Without the
  // exception a session holding it would count as damaged and be rebuilt.
  const sound = entries.filter(
    ([name, value]) => (name === "sessionId" && value === null) || hasKind(value, SESSION_MEMBERS.get(name)),
  );
  // Handing back `stored` itself matters: toSession compares by identity to see whether something
  // was dropped.
  const record: Partial<AgentSession> = sound.length === entries.length ? stored : Object.fromEntries(sound);
  // Without events the call gives undefined, not false, and the record stays as it is.
  return record.events?.every(isEvent) === false
    ? { ...record, events: record.events.filter(isEvent) }
    : record;
}

function toSession(stored: Partial<AgentSession> | null): AgentSession | null {
  // Nothing can stand in for a missing id, so such a record is given up.
  if (typeof stored !== "object" || stored === null || typeof stored.id !== "string") return null;
  const entry = soundRecord(stored);
  const events = tidyEvents(Array.isArray(entry.events) ? entry.events : []);
  const isComplete =
    entry === stored && entry.events === events && entry.lanes && typeof entry.goal === "string";
  const missing = { title: "", status: "completed", sessionId: null, createdAt: 0, lanes: {} } as const;
  // Stored members win over the defaults, while `goal` and `events` come last to replace what was
  // stored. A goal of 5 was dropped before and becomes "".
  const session = isComplete ? entry : { ...missing, ...entry, goal: `${entry.goal ?? ""}`, events };
  return dropLeadingEmptyTurns(session as AgentSession);
}

/** Drops what is no record; puts the events of the others in order, each once. */
export function normalizeStoredSessions(list: unknown): AgentSession[] {
  if (!Array.isArray(list)) return [];
  // An empty array adds nothing to the result, so a rejected record leaves no gap and the others
  // keep their order.
  return list.flatMap((entry) => {
    try {
      return toSession(entry) ?? [];
    } catch {
      // One damaged record must not keep the others from the user.
      return [];
    }
  });
}
