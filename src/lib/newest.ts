/** Lists that grow for years come with their newest entries, and bring earlier ones when asked. */

export const NEWEST = 100;
const MORE = 500;

/** How many to ask for after so many. */
export const withEarlier = (newest: number): number => newest + MORE;

/** The part of a long column that a board shows. It begins where it began, whatever is added below. */
export interface ColumnPart {
  /** How many of the last cards, as long as nothing says where it begins. */
  newest: number;
  /** The rank of the last card above it. */
  after?: number | undefined;
}

/** What a board doesn't show of a column: the cards above its part. */
export interface EarlierCards {
  count: number;
  /** Of the last one. */
  rank: number;
}

/** What the button says while so many earlier ones aren't there. */
export const earlierText = (count: number): string =>
  count > MORE ? `Show ${MORE} of ${count} earlier` : `Show ${count} earlier`;
