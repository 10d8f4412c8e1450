import { steerSession } from "../../services/orchestrator/index.ts";
import { isBusy } from "../session/record.ts";
import type { AgentFleet } from "../types.ts";
import type { SessionRuns } from "./runs.ts";
import type { SessionList } from "./sessionList.ts";

function moved<T>(list: T[], from: number, to: number): T[] {
  const item = list[from];
  if (item === undefined || to < 0 || to >= list.length) return list;
  return list.toSpliced(from, 1).toSpliced(to, 0, item);
}

interface Sender {
  followUp: AgentFleet["followUp"];
  sendFirstQueued(id: string): Promise<void>;
}

/** Follow-ups that wait until their thread has finished what it does. */
export function createQueue(sessions: SessionList, runs: SessionRuns, { followUp, sendFirstQueued }: Sender) {
  const enqueueFollowUp = (id: string, text: string): void => {
    const entry = text.trim();
    if (!entry) return;
    changeQueue(id, (queue) => [...queue, entry]);
    sendNext(id);
  };
  /** For whoever doesn't see what the thread does at the moment. */
  const followUpWhenFree: AgentFleet["followUpWhenFree"] = async (id, text, ...pictures) => {
    const session = sessions.get(id);
    if (session && isBusy(session)) enqueueFollowUp(id, text);
    else await followUp(id, text, ...pictures);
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

  /** Asked whenever a turn has ended: each gets one message to follow it. */
  function sendNext(id: string): void {
    const session = sessions.get(id);
    if (session && !isBusy(session) && !session.held) void sendFirstQueued(id);
  }
  runs.ends.add(sendNext);

  /** What an earlier window left waiting. */
  const sendWaiting = (): void => {
    for (const { id } of sessions.getAll()) sendNext(id);
  };

  return { enqueueFollowUp, followUpWhenFree, reorderQueued, removeQueued, steerQueued, sendWaiting };
}
