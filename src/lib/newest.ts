/** Lists that grow for years come with their newest entries, and bring earlier ones when asked. */

export const NEWEST = 100;
const MORE = 500;

/** How many to ask for after so many. */
export const withEarlier = (newest: number): number => newest + MORE;

/**
 * The part of a long column that a board shows: the cards that were closed last, wherever they were put. What others
 * close later joins it, and nothing leaves it.
 */
export interface ColumnPart {
  /** How many cards, as long as nothing says since when. */
  newest: number;
  /** The `until` of what isn't in it. */
  since?: string | undefined;
}

/** What a board doesn't show of a column. */
export interface EarlierCards {
  count: number;
  /** Sorts after the closing of each of them, and before that of all others. */
  until: string;
}

/** What the button says while so many earlier ones aren't there. */
export const earlierText = (count: number): string =>
  count > MORE ? `Show ${MORE} of ${count} earlier` : `Show ${count} earlier`;
