import type { ColumnPart, EarlierCards } from "../../src/lib/newest.ts";

export interface ClosedCard {
  id: string;
  closed_at: string | null;
}

/** Several may be closed at the same moment. */
const closingOf = ({ id, closed_at }: ClosedCard) => `${closed_at} ${id}`;

/** The part of a column that a window shows, in the order of the column. */
export function lastClosed<Card extends ClosedCard>(
  cards: readonly Card[],
  { newest, since }: ColumnPart,
): { shown: Card[]; earlier: EarlierCards | undefined } {
  const until =
    since ??
    cards
      .map(closingOf)
      .sort()
      .at(-newest - 1) ??
    "";
  const shown = cards.filter((card) => closingOf(card) > until);
  const count = cards.length - shown.length;
  return { shown, earlier: count > 0 ? { count, until } : undefined };
}
