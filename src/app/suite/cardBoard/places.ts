/** Where a card stands or would stand, whether it is moved by pointer or by keys. */
import type { EarlierCards } from "../../../lib/newest.ts";
import { rankAt, rankBetween, type Spot } from "../../../lib/ranks.ts";

export interface BoardCard {
  id: string;
  /** Cards of a column stand in rising order. */
  rank: number;
}

export interface BoardColumn<Card extends BoardCard> {
  id: string;
  name: string;
  /** Shown beside the name. Default: the number of cards. */
  summary?: string;
  cards: readonly Card[];
  /** Cards above these that aren't there yet. */
  earlier?: EarlierCards | undefined;
}

export interface Place {
  column: string;
  /** Among the other cards of the column. */
  index: number;
}

/** Where a card was put. Unlike its index this stays true while others move cards. */
export interface BoardSpot extends Spot {
  column: string;
}

type Columns<Card extends BoardCard> = readonly BoardColumn<Card>[];

const othersIn = <Card extends BoardCard>(columns: Columns<Card>, column: string, moved: string) =>
  columns.find(({ id }) => id === column)?.cards.filter(({ id }) => id !== moved) ?? [];

export function placeOf<Card extends BoardCard>(columns: Columns<Card>, id: string): Place | null {
  for (const { id: column, cards } of columns) {
    const index = cards.findIndex((card) => card.id === id);
    if (index >= 0) return { column, index };
  }
  return null;
}

export const isSamePlace = (one: Place, other: Place | null): boolean =>
  one.column === other?.column && one.index === other.index;

export function spotAt<Card extends BoardCard>(
  columns: Columns<Card>,
  moved: string,
  { column, index }: Place,
): BoardSpot {
  const others = othersIn(columns, column, moved);
  const above = others[index - 1];
  const below = others[index];
  return { column, rank: rankBetween(above?.rank, below?.rank), above: above?.id, below: below?.id };
}

/** The columns as they are once the card has been put there. */
export function withCardAt<Card extends BoardCard>(
  columns: Columns<Card>,
  moved: string,
  spot: BoardSpot,
): Columns<Card> {
  const card = columns.flatMap(({ cards }) => cards).find(({ id }) => id === moved);
  if (!card) return columns;
  return columns.map((column) => {
    const others = othersIn(columns, column.id, moved);
    if (column.id !== spot.column) return { ...column, cards: others };
    const rank = rankAt(spot, others);
    const above = others.filter((other) => other.rank <= rank).length;
    return { ...column, cards: others.toSpliced(above, 0, { ...card, rank }) };
  });
}

/** One step by an arrow key; the same place at the edges and for every other key. */
export function stepPlace<Card extends BoardCard>(
  columns: Columns<Card>,
  moved: string,
  place: Place,
  key: string,
): Place {
  const rows = { ArrowUp: -1, ArrowDown: 1 }[key] ?? 0;
  const sideways = { ArrowLeft: -1, ArrowRight: 1 }[key] ?? 0;
  const from = columns.findIndex(({ id }) => id === place.column);
  const column = columns[from + sideways]?.id ?? place.column;
  const last = othersIn(columns, column, moved).length;
  return { column, index: Math.min(last, Math.max(0, place.index + rows)) };
}
