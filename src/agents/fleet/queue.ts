import { steerSession } from "../../services/orchestrator/index.ts";
import { isBusy } from "../session/record.ts";
import type { AgentFleet } from "../types.ts";
import type { SessionList } from "./sessionList.ts";

function moved<T>(list: T[], from: number, to: number): T[] {
  const item = list[from];
  if (item === undefined || to < 0 || to >= list.length) return list;
  return list.toSpliced(from, 1).toSpliced(to, 0, item);
}

/** Follow-ups that wait until their thread has finished what it does. */
export function createQueue(sessions: SessionList, followUp: AgentFleet["followUp"]) {
  const sending = new Set<string>();

  const enqueueFollowUp = (id: string, text: string): void => {
    const entry = text.trim();
    if (entry) changeQueue(id, (queue) => [...queue, entry]);
  };
  /** For whoever doesn't see what the thread does at the moment. */
  const followUpWhenFree = async (id: string, text: string): Promise<void> => {
    const session = sessions.get(id);
    if (session && isBusy(session)) enqueueFollowUp(id, text);
    else await followUp(id, text);
  };
  const reorderQueued = (id: string, from: number, to: number): void =>
    changeQueue(id, (queue) => moved(queue, from, to));
  const removeQueued = (id: string, index: number): void =>
    changeQueue(id, (queue) => (index in queue ? queue.toSpliced(index, 1) : queue));

  const steerQueued = async (id: string, index: number): Promise<boolean> => {
    const session = sessions.get(id);
    const text = session?.queued?.[index];
    if (!session?.sessionId || text === undefined || session.status !== "running") return false;
    if (!(await steerSession(session.sessionId, text))) return false;
    changeQueue(id, (queue) => (queue[index] === text ? queue.toSpliced(index, 1) : queue));
    return true;
  };

  function changeQueue(id: string, change: (queue: string[]) => string[]): void {
    sessions.update(id, (session) => {
      const queue = session.queued ?? [];
      const next = change(queue);
      return next === queue ? session : { ...session, queued: next };
    });
  }

  /** Each finished session gets the first of its queued follow-ups; one at a time. */
  function sendQueued(): void {
    for (const { id, status, queued } of sessions.getAll()) {
      const text = queued?.[0];
      const finished = status === "completed" || status === "failed";
      if (!finished || text === undefined || sending.has(id)) continue;
      sending.add(id);
      removeQueued(id, 0);
      void followUp(id, text).finally(() => {
        sending.delete(id);
        sendQueued();
      });
    }
  }

  return { enqueueFollowUp, followUpWhenFree, reorderQueued, removeQueued, steerQueued, sendQueued };
}
