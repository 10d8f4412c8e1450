import type { SQLInputValue } from "node:sqlite";
import { z } from "zod";
import { rankAt, type Spot } from "../../src/lib/ranks.ts";
import type { Database } from "../shared/database.ts";

/** The cards of one column of a board. All but the values is written in the code. */
interface Column {
  table: string;
  where: string;
  values: SQLInputValue[];
}

/** In the order in which a column's cards stand, also when two have the same rank. */
const BY_RANK = "ORDER BY rank, id";

const STEP = 1000;
const LEAST_GAP = 0.001;
/** Halved ten times before it is used up. */
const COMFORTABLE_GAP = 1;

/** In the request that moves a card. */
export const spot = { rank: z.number(), above: z.string().optional(), below: z.string().optional() };

const cardsIn = (db: Database, { table, where, values }: Column) =>
  db.all<{ id: string; rank: number }>(`SELECT id, rank FROM ${table} WHERE ${where} ${BY_RANK}`, ...values);

/** For a card that is put among the others of the column. */
export const rankIn = (db: Database, column: Column, id: string, spot: Spot): number =>
  rankAt(
    spot,
    cardsIn(db, column).filter((card) => card.id !== id),
  );

/** For a card that is put below all others. */
export const endOf = (db: Database, { table, where, values }: Column): number =>
  STEP +
  (db.get<{ rank: number | null }>(`SELECT max(rank) AS rank FROM ${table} WHERE ${where}`, ...values)
    ?.rank ?? 0);

/**
 * A card that is put between two others gets the mean of their ranks, which halves the room between them; two people
 * may choose the same place. Only cards below such a spot make room: elsewhere, windows that show the column know its
 * ranks, and say with them where the next card goes.
 */
export function keepApart(db: Database, column: Column): void {
  const { table, where, values } = column;
  const narrowest = db.get<{ gap: number | null }>(
    `SELECT min(gap) AS gap FROM
       (SELECT rank - lag(rank) OVER (${BY_RANK}) AS gap FROM ${table} WHERE ${where})`,
    ...values,
  );
  if ((narrowest?.gap ?? STEP) >= LEAST_GAP) return;
  const cards = cardsIn(db, column);
  const ranks = spread(cards.map(({ rank }) => rank));
  for (const [place, { id, rank }] of cards.entries()) {
    const next = ranks[place] as number;
    if (next !== rank) db.run(`UPDATE ${table} SET rank = ? WHERE id = ?`, next, id);
  }
}

/** New ranks in the same order, with room between all of them. None gets lower. */
export function spread(given: readonly number[]): number[] {
  const ranks = [...given];
  for (let place = 1; place < ranks.length; place++) {
    if ((ranks[place] as number) - (ranks[place - 1] as number) >= LEAST_GAP) continue;
    const before = ranks[place - 1] as number;
    for (let last = place; ; last++) {
      const count = last - place + 2;
      // Below the last card there is room without end.
      const gap = ((ranks[last + 1] ?? before + count * STEP) - before) / count;
      if (gap < COMFORTABLE_GAP) continue;
      for (let moved = place; moved <= last; moved++) ranks[moved] = before + (moved - place + 1) * gap;
      break;
    }
  }
  return ranks;
}
