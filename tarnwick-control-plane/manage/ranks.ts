import type { SQLInputValue } from "node:sqlite";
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

/** For a card that is put below all others. */
export const endOf = (db: Database, { table, where, values }: Column): number =>
  STEP +
  (db.get<{ rank: number | null }>(`SELECT max(rank) AS rank FROM ${table} WHERE ${where}`, ...values)
    ?.rank ?? 0);

/**
 * A card that is put between two others gets the mean of their ranks. The room between them is halved each time:
 * before it is used up, the whole column is numbered anew.
 */
export function keepApart(db: Database, { table, where, values }: Column): void {
  const narrowest = db.get<{ gap: number | null }>(
    `SELECT min(gap) AS gap FROM
       (SELECT rank - lag(rank) OVER (${BY_RANK}) AS gap FROM ${table} WHERE ${where})`,
    ...values,
  );
  if ((narrowest?.gap ?? STEP) >= LEAST_GAP) return;
  db.run(
    `UPDATE ${table} SET rank = ${STEP} * numbered.place FROM
       (SELECT id, row_number() OVER (${BY_RANK}) AS place FROM ${table} WHERE ${where}) AS numbered
     WHERE ${table}.id = numbered.id`,
    ...values,
  );
}
