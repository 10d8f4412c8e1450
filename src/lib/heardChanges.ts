/** Which changes of a live document somebody has: for each connection, the first and the last number that came by it. */
type Numbers = readonly [first: number, last: number];

export interface HeardChanges {
  /** Those of one connection come in order. */
  add(conn: unknown, number: unknown): void;
  has(conn: string, number: number): boolean;
  /** For messages. */
  write(): Record<string, Numbers>;
}

/** `written` comes from outside. */
export function createHeardChanges(written?: unknown): HeardChanges {
  const byConnection = new Map<string, Numbers>();
  for (const [conn, numbers] of Object.entries(written ?? {})) {
    if (!Array.isArray(numbers) || !numbers.every(Number.isFinite)) continue;
    byConnection.set(conn, [numbers[0], numbers[1]]);
  }
  return {
    add(conn, number) {
      if (typeof conn !== "string" || typeof number !== "number") return;
      byConnection.set(conn, [byConnection.get(conn)?.[0] ?? number, number]);
    },
    has(conn, number) {
      const [first, last] = byConnection.get(conn) ?? [1, 0];
      return first <= number && number <= last;
    },
    write: () => Object.fromEntries(byConnection),
  };
}
