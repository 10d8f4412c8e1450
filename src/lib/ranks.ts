/** Numbers that keep the order which users give to cards by moving them. */

const STEP = 1000;

/** For a card between two others; either may be missing. */
export function rankBetween(before: number | undefined, after: number | undefined): number {
  if (before === undefined) return after === undefined ? STEP : after - STEP;
  return after === undefined ? before + STEP : (before + after) / 2;
}
