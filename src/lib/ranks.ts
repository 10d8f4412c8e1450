/** Numbers that keep the order which users give to cards by moving them. */

const STEP = 1000;

interface Ranked {
  id: string;
  rank: number;
}

/** Where somebody puts a card into a column. */
export interface Spot {
  rank: number;
  /** The cards that the user sees beside it; either may be missing. */
  above?: string | undefined;
  below?: string | undefined;
}

/** For a card between two others; either may be missing. */
export function rankBetween(before: number | undefined, after: number | undefined): number {
  if (before === undefined) return after === undefined ? STEP : after - STEP;
  return after === undefined ? before + STEP : (before + after) / 2;
}

/**
 * The rank that puts a card there now. Cards that made room for others have higher ranks than when the spot was chosen:
 * the one above may have got past it.
 *
 * @param others The column's other cards in their order.
 */
export function rankAt({ rank, above, below }: Spot, others: readonly Ranked[]): number {
  const place = others.findIndex(({ id }) => id === above);
  const before = others[place]?.rank ?? -Infinity;
  // Making room changes no order.
  const wasMovedAway = others.slice(0, place).some(({ id }) => id === below);
  return before < rank || wasMovedAway ? rank : rankBetween(before, others[place + 1]?.rank);
}
