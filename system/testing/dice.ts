export interface Dice {
  /** From 0 up to 1. */
  next(): number;
  below(limit: number): number;
  /** Undefined only for an empty list. */
  pick<Item>(list: readonly Item[]): Item | undefined;
}

/** Repeatable chance. Seeds that follow each other have nothing in common. */
export function dice(seed: number): Dice {
  let state = seed;
  const next = () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
  const below = (limit: number) => Math.floor(next() * limit);
  return { next, below, pick: (list) => list[below(list.length)] };
}

/** Another one on each run. */
export const RUN_SEED = Number(process.env.TEST_SEED) || 1 + Math.floor(Math.random() * 1_000_000_000);
/** For the title of a test that draws with it, so that a failure tells how to run it again. */
export const SEEDED = `(TEST_SEED=${RUN_SEED})`;
