/** Lists that grow for years come with their newest entries, and bring earlier ones when asked. */

export const NEWEST = 100;
const MORE = 500;

/** How many to ask for after so many. */
export const withEarlier = (newest: number): number => newest + MORE;

/** What the button says while so many earlier ones aren't there. */
export const earlierText = (count: number): string =>
  count > MORE ? `Show ${MORE} of ${count} earlier` : `Show ${count} earlier`;
