/*
 * Makes events and sessions with defaults that the given fields override.
 */
import type { AgentSession } from "../../agents/types.ts";
import type { SessionEvent, SessionEventOf, SessionEventType } from "../../lib/sessionEvents.ts";

/**
 * Shared by both makers, so no number is used twice. Events also add it to the clock, which sets
 * apart those made within the same millisecond.
 */
let ids = 0;

export const event = <T extends SessionEventType>(
  type: T,
  fields: Partial<SessionEventOf<T>> = {},
): SessionEvent =>
  ({
    id: `e${++ids}`,
    session_id: "s",
    agent_id: null,
    at: new Date(Date.now() + ids).toISOString(),
    type,
    ...fields,
  }) as unknown as SessionEvent;

export const session = (fields: Partial<AgentSession> = {}): AgentSession => ({
  id: `agent-${++ids}`,
  title: "Title",
  goal: "goal",
  sessionId: "s",
  status: "completed",
  events: [],
  lanes: {},
  createdAt: 1,
  ...fields,
});
