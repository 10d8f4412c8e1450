export interface Dice {
  /** From 0 up to 1. */
  next(): number;
  below(limit: number): number;
}

/** Repeatable chance. */
export function dice(seed: number): Dice {
  let state = seed;
  const next = () => {
    state = (state * 48271) % 2147483647;
    return state / 2147483647;
  };
  return { next, below: (limit) => Math.floor(next() * limit) };
}
