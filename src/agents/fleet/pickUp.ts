import { getSession, onceStarted } from "../../services/orchestrator/index.ts";
import { runHooks } from "../hooks/runHooks.ts";
import { isBusy } from "../session/record.ts";
import type { AgentSession } from "../types.ts";
import { watchWithHooks } from "./prompts.ts";
import { isSessionGoneError, sessionRoot } from "./requests.ts";
import { NEVER_ARRIVED, type SessionRuns, type Turn } from "./runs.ts";
import type { SessionList } from "./sessionList.ts";

const GONE = "This was cut off, and the agent service no longer knows of it. Send a message to go on.";

/**
 * Follows again what was running when the window went away: the service may have gone on without it, or know
 * what ended it.
 */
export function createPickUp(sessions: SessionList, runs: SessionRuns) {
  async function pickUp(session: AgentSession): Promise<void> {
    const { id, sessionId, followUps } = session;
    if (!sessionId) return runs.fail(id, `never-${Date.now()}`, NEVER_ARRIVED);
    const hook = (event: string, payload: Record<string, unknown>) =>
      void runHooks(event, payload, { cwd: sessionRoot(session) });
    const turn: Turn = {
      model: session.pickedModelId ?? "auto",
      begin: async () => sessionId,
      retried: true,
      seenUntil: session.events.findLast(({ ts, session_id }) => ts && session_id === sessionId)?.at ?? "",
      ...(!followUps?.length && { watch: watchWithHooks(session.goal, hook) }),
    };
    runs.enter(id, turn);
    // A service that can't be asked yet is left to the stream, which tries again.
    const failure = await onceStarted(() => getSession(sessionId)).catch((error: unknown) => error);
    if (runs.current(id) !== turn) return;
    if (isSessionGoneError(failure)) runs.fail(id, `gone-${Date.now()}`, GONE);
    else runs.follow(id, turn, sessionId);
  }

  return (): void => {
    for (const session of sessions.getAll().filter(isBusy)) void pickUp(session);
  };
}
