const COMMON = new Set(
  "a an and are as at be by do does for from how i in is it of on or that the this to we what when where which who why with".split(
    " ",
  ),
);

/** A full-text query for whatever holds any word of the text; null when only common words are left. */
export function anyOfWords(text: string): string | null {
  const found = text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  const words = [...new Set(found)].filter((word) => !COMMON.has(word)).slice(0, 64);
  return words.length ? words.map((word) => `"${word}"`).join(" OR ") : null;
}
