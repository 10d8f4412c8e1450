import { wait } from "../../src/lib/wait.ts";
import { PassingFailure } from "./errors.ts";

const PAUSES_MS = [1000, 4000, 10_000];

/** Tries again what a service was too busy for, so that a moment's failure doesn't end hours of work. */
export async function outlast<T>(work: () => Promise<T>, signal: AbortSignal): Promise<T> {
  for (const pause of PAUSES_MS) {
    try {
      return await work();
    } catch (error) {
      if (!(error instanceof PassingFailure)) throw error;
      await wait(pause, signal);
      signal.throwIfAborted();
    }
  }
  return work();
}
