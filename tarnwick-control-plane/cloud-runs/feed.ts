/** Steps of a run for whoever watches it. */
import type { Database } from "../shared/database.ts";
import { findRun, isActive, listSteps } from "./records.ts";

export interface Feed {
  /** The run's steps or its state have changed. */
  wake(id: string): void;
  /** Ends when the run does, and when the one who watches may no longer see it. */
  follow(id: string, signal: AbortSignal, mayGoOn: () => boolean): AsyncGenerator<object>;
}

/** After a longer silence, proxies on the way may close the connection. */
const KEEP_OPEN_MS = 20_000;

/** `isAtWork`: a run that was stopped still brings away what it has. */
export function createFeed(db: Database, isAtWork: (id: string) => boolean): Feed {
  const watchers = new Map<string, Set<() => void>>();

  const change = (id: string, signal: AbortSignal): { happened: Promise<boolean>; forget(): void } => {
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const note = () => resolve(true);
    const timer = setTimeout(resolve, KEEP_OPEN_MS, false);
    const ofRun = watchers.get(id) ?? new Set();
    watchers.set(id, ofRun.add(note));
    signal.addEventListener("abort", note);
    return {
      happened: promise,
      forget() {
        clearTimeout(timer);
        signal.removeEventListener("abort", note);
        ofRun.delete(note);
        if (ofRun.size === 0) watchers.delete(id);
      },
    };
  };

  return {
    // The change may still be part of a transaction.
    wake: (id) =>
      void setImmediate(() => {
        for (const note of [...(watchers.get(id) ?? [])]) note();
      }),
    async *follow(id, signal, mayGoOn) {
      let next = findRun(db, id)?.activeFrom ?? 0;
      while (!signal.aborted) {
        const coming = change(id, signal);
        try {
          if (!mayGoOn()) break;
          const run = findRun(db, id);
          const steps = listSteps(db, id, next);
          for (const { number, step } of steps) {
            yield { step };
            next = number + 1;
          }
          if (!run || !(isActive(run) || isAtWork(id))) break;
          if (!(await coming.happened)) yield { ping: true };
        } finally {
          coming.forget();
        }
      }
      yield { done: true };
    },
  };
}
