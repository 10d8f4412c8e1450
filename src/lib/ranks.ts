/** Numbers that keep the order which users give to cards by moving them. */

const STEP = 1000;

/** For a card between two others; either may be missing. */
export function rankBetween(before: number | undefined, after: number | undefined): number {
  if (before === undefined) return after === undefined ? STEP : after - STEP;
  return after === undefined ? before + STEP : (before + after) / 2;
}

/**
 * For a card that is dropped on the place of another one, counted in the column as it is shown. Moved down
 * within its column it lands below the card that was there, moved up above it.
 */
export function rankAt(
  column: readonly { id: string; rank: number }[],
  index: number,
  movedId: string,
): number {
  const others = column.filter(({ id }) => id !== movedId);
  return rankBetween(others[index - 1]?.rank, others[index]?.rank);
}
