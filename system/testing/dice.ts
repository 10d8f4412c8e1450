export interface Dice {
  /** From 0 up to 1. */
  next(): number;
  below(limit: number): number;
  /** Undefined only for an empty list. */
  pick<Item>(list: readonly Item[]): Item | undefined;
}

/** Repeatable chance. */
export function dice(seed: number): Dice {
  let state = seed;
  const next = () => {
    state = (state * 48271) % 2147483647;
    return state / 2147483647;
  };
  const below = (limit: number) => Math.floor(next() * limit);
  return { next, below, pick: (list) => list[below(list.length)] };
}

/** Another one on each run. */
export const RUN_SEED = Number(process.env.TEST_SEED) || 1 + Math.floor(Math.random() * 1_000_000_000);
/** For the title of a test that draws with it, so that a failure tells how to run it again. */
export const SEEDED = `(TEST_SEED=${RUN_SEED})`;
