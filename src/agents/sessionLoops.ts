/** Messages that are sent to a session again and again while it is idle. The window sends them. */
import { createLocalStore } from "../services/localStore.ts";

export interface SessionLoop {
  agentId: string;
  everyMs: number;
  prompt: string;
  /** Epoch milliseconds. */
  nextAt: number;
  /** Messages sent so far. */
  runs: number;
}

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
export const MIN_LOOP_INTERVAL_MS = MINUTE;
export const MAX_LOOP_INTERVAL_MS = 24 * HOUR;
/** A forgotten loop ends by itself. */
export const MAX_LOOP_RUNS = 200;

const isLoop = (entry: Partial<SessionLoop> | null): entry is SessionLoop =>
  typeof entry?.agentId === "string" && typeof entry.prompt === "string" && typeof entry.everyMs === "number";

const loops = createLocalStore<SessionLoop[]>({
  key: "tarnwick.sessionLoops",
  read: (stored) =>
    Array.isArray(stored)
      ? stored.filter(isLoop).map((loop) => ({ ...loop, nextAt: loop.nextAt || 0, runs: loop.runs || 0 }))
      : [],
});

export const loadSessionLoops = (): SessionLoop[] => loops.get();
export const saveSessionLoops = (list: SessionLoop[]): void => loops.set(list);

/** Calls the listener at once, too. */
export function subscribeSessionLoops(listener: (loops: SessionLoop[]) => void): () => void {
  const stop = loops.subscribe(listener);
  listener(loops.get());
  return stop;
}

const others = (agentId: string) => loops.get().filter((loop) => loop.agentId !== agentId);

/** Takes the place of the session's earlier loop. The first message is due at once. */
export function startSessionLoop(
  agentId: string,
  everyMs: number,
  prompt: string,
  nextAt = Date.now(),
): SessionLoop {
  const loop = { agentId, everyMs, prompt, nextAt, runs: 0 };
  loops.set([...others(agentId), loop]);
  return loop;
}

/** Answers whether there was one. */
export function stopSessionLoop(agentId: string): boolean {
  const left = others(agentId);
  if (left.length === loops.get().length) return false;
  loops.set(left);
  return true;
}

export const dueSessionLoops = (now: number, isBusy: (agentId: string) => boolean): SessionLoop[] =>
  loops.get().filter((loop) => loop.nextAt <= now && !isBusy(loop.agentId));

export function recordSessionLoopRun(agentId: string, now = Date.now()): void {
  loops.set((list) =>
    list.flatMap((loop) => {
      if (loop.agentId !== agentId) return [loop];
      const runs = loop.runs + 1;
      return runs < MAX_LOOP_RUNS ? [{ ...loop, runs, nextAt: now + loop.everyMs }] : [];
    }),
  );
}

/** "2h", else minutes: "90m". */
export const formatLoopInterval = (ms: number): string =>
  ms % HOUR === 0 ? `${ms / HOUR}h` : `${Math.round(ms / MINUTE)}m`;
