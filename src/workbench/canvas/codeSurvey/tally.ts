/** Counts by name. */
export class Tally<K> {
  private readonly counts = new Map<K, number>();

  constructor(keys: Iterable<K> = []) {
    for (const key of keys) this.counts.set(key, this.get(key) + 1);
  }

  get(key: K): number {
    return this.counts.get(key) ?? 0;
  }

  /** The largest first; equal ones stay in the order in which they were met. */
  most(limit = Number.POSITIVE_INFINITY): [K, number][] {
    return [...this.counts].sort(([, a], [, b]) => b - a).slice(0, limit);
  }
}
