/** What ends a block of code or mathematics, where the same signs begin it; and an element that can't go without its end. */
const ENDS =
  /`{3,}|~{3,}|\${2,}|<\/(?!(?:li|p|d[dt]|t[drh]|thead|tbody|tfoot|caption|colgroup|option|optgroup|r[tp])\b)/gi;
const countEnds = (text: string) => text.match(ENDS)?.length ?? 0;

/**
 * Whether a formatter has taken a text for a whole one that is still being written. It ends blocks with the text, whatever comes
 * below, and the first line of a page's settings, which have no end yet, is a rule to it.
 */
export function hasEndedBlocks(text: string, formatted: string): boolean {
  const isRule = /^---[^\S\n]*\n.*\S/.test(text) && formatted.startsWith("***");
  return isRule || countEnds(formatted) > countEnds(text);
}
