import { failure } from "./errors.ts";

const WINDOW_MS = 10 * 60_000;

export interface GuessLimit {
  /** Counts a try; fails when there were too many since the last success. */
  attempt(key: string): void;
  succeeded(key: string): void;
}

/** Slows down guessing of passwords and codes. Counted before the check, so that tries at once count too. */
export function createGuessLimit(maxWrong: number): GuessLimit {
  const tries = new Map<string, { count: number; until: number }>();
  return {
    attempt(key) {
      const now = Date.now();
      // The oldest come first.
      for (const [other, { until }] of tries) {
        if (until >= now) break;
        tries.delete(other);
      }
      const entry = tries.get(key) ?? { count: 0, until: now + WINDOW_MS };
      if (entry.count >= maxWrong) {
        throw failure(
          429,
          `Too many tries. Wait ${Math.ceil((entry.until - now) / 60_000)} min and try again.`,
        );
      }
      entry.count++;
      tries.set(key, entry);
    },
    succeeded: (key) => void tries.delete(key),
  };
}
