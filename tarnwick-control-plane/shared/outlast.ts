import { wait } from "../../src/lib/wait.ts";
import { PassingFailure } from "./errors.ts";

const MOMENT = [1000, 4000, 10_000];

/** In milliseconds. `outage`: for what hours of work depend on. */
export interface Pauses {
  moment: readonly number[];
  outage: readonly number[];
}
export const PAUSES: Pauses = { moment: MOMENT, outage: [...MOMENT, 30_000, 60_000, 120_000, 300_000] };

/**
 * Tries again what a service was too busy for, so that its trouble doesn't end what has long been at work. Gives up at
 * once when the service wants to be left alone for longer than the longest of the pauses, and tells the last reason
 * when `signal` ends the wait.
 */
export async function outlast<T>(
  work: () => Promise<T>,
  signal: AbortSignal,
  pauses: readonly number[],
): Promise<T> {
  for (const pause of pauses) {
    try {
      return await work();
    } catch (error) {
      if (!(error instanceof PassingFailure) || error.waitMs > Math.max(...pauses)) throw error;
      if (!(await wait(Math.max(pause, error.waitMs), signal))) throw error;
    }
  }
  return work();
}
