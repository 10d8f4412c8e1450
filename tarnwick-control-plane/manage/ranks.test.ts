/*
 * Checks the function that gives crowded cards new ranks, first on a fixed column with ties, then
 * on fifty random columns from a seeded source.
 */
import { expect, test } from "vitest";
import { dice, RUN_SEED, SEEDED } from "../../system/testing/dice.ts";
import { spread } from "./ranks.ts";

test("cards on the same spot make room, and those elsewhere stay where windows know them", () => {
  const column = [-1000, -1000, 5000, 6000, 6000, 6000, 7000, 8000, 9000, 9000];
  const ranks = spread(column);
  // Each distinct old rank has to survive exactly once: of the three cards at 6000 one stays, and
  // the others move to about 6333 and 6667.
  expect(ranks.filter((rank) => column.includes(rank))).toEqual([-1000, 5000, 6000, 7000, 8000, 9000]);
  expect(ranks).toEqual([...ranks].sort((a, b) => a - b));
});

test(`there is room between all cards afterwards, and none stands higher ${SEEDED}`, () => {
  const { below } = dice(RUN_SEED);
  for (let round = 0; round < 50; round++) {
    const cards = Array.from({ length: 1 + below(3000) }, () => below(10) / (1 + below(5000)));
    const column = cards.sort((a, b) => a - b);
    const ranks = spread(column);
    const gaps = ranks.slice(1).map((rank, place) => rank - (ranks[place] as number));
    // The 1 keeps the minimum finite for a column of one card, which has no gaps.
    expect(Math.min(1, ...gaps)).toBeGreaterThanOrEqual(0.001);
    expect(ranks.every((rank, place) => rank >= (column[place] as number))).toBe(true);
  }
});
