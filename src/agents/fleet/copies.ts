import { newAgentId } from "../session/record.ts";
import { lastTurnTimes } from "../session/turns.ts";
import type { AgentSession } from "../types.ts";
import { rollBackFiles } from "./checkpoints.ts";
import { sessionRoot } from "./requests.ts";
import type { SessionRuns } from "./runs.ts";
import type { SessionList } from "./sessionList.ts";

/** Copies of threads, and the way back to an earlier prompt with the files as they were then. */
export function createCopies(sessions: SessionList, runs: SessionRuns) {
  const fork = (id: string, eventIndex?: number): string | null => {
    const source = sessions.get(id);
    if (!source) return null;
    return addCopy(source, {
      events: eventIndex === undefined ? source.events : source.events.slice(0, eventIndex + 1),
    });
  };

  const forkAtTurn = (id: string, turn: number, eventCount: number): string | null => {
    const source = sessions.get(id);
    if (!source || turn <= 0) return null;
    return addCopy(source, { ...cutBeforeTurn(source, turn, eventCount), sessionId: null });
  };

  function addCopy(source: AgentSession, fields: Partial<AgentSession>): string {
    const id = newAgentId();
    const at = Date.now();
    const name = (source.name || source.title).replace(/ \(fork.*\)$/, "");
    const { parentId: _, ...copied } = source;
    sessions.add({
      ...copied,
      id,
      name: `${name} (fork)`,
      status: "completed",
      createdAt: at,
      finishedAt: at,
      pinned: false,
      done: false,
      queued: [],
      ...fields,
    });
    return id;
  }

  const restoreToTurn = async (id: string, turn: number, eventCount: number): Promise<void> => {
    if (turn <= 0) return;
    const { session, stopped } = runs.stop(id);
    if (!session) return;
    const checkpoint = session.checkpoints?.[turn];
    if (checkpoint) {
      // An agent still at work would write over what is brought back.
      await stopped;
      const undone = session.events.slice(Math.max(0, eventCount));
      const { ok, output } = await rollBackFiles(checkpoint, sessionRoot(session), undone);
      if (!ok) {
        runs.fail(
          id,
          `restore-${Date.now()}`,
          `The files could not be restored, so the thread was kept: ${output.trim()}`,
        );
        return;
      }
    }
    sessions.update(id, (current) => ({
      ...current,
      ...cutBeforeTurn(current, turn, eventCount),
      sessionId: null,
      status: "completed",
      queued: [],
    }));
  };

  const revertRun = async (id: string): Promise<boolean> => {
    const checkpoint = sessions.get(id)?.checkpoints?.[0];
    if (!checkpoint) return false;
    const { session, stopped } = runs.stop(id);
    if (!session) return false;
    await stopped;
    const { ok } = await rollBackFiles(checkpoint, sessionRoot(session), session.events);
    sessions.patch(id, {
      status: "completed",
      finishedAt: Date.now(),
      queued: [],
      ...(ok && { sessionId: null }),
    });
    return ok;
  };

  return { fork, forkAtTurn, restoreToTurn, revertRun };
}

function cutBeforeTurn(session: AgentSession, turn: number, eventCount: number): Partial<AgentSession> {
  const kept = {
    events: session.events.slice(0, Math.max(0, eventCount)),
    followUps: (session.followUps ?? []).slice(0, turn - 1),
    checkpoints: (session.checkpoints ?? []).slice(0, turn),
    promptImages: (session.promptImages ?? []).slice(0, turn),
  };
  return { ...kept, ...lastTurnTimes({ ...session, ...kept }) };
}
