import { withoutAccents } from "../../src/lib/withoutAccents.ts";

const COMMON = new Set(
  "a an and are as at be by do does for from how i in is it of on or that the this to we what when where which who why with".split(
    " ",
  ),
);

const wordsOf = (text: string): string[] => [
  ...new Set(text.toLocaleLowerCase("en").match(/[\p{L}\p{N}]+/gu)),
];

/** The words that say what a text is about. */
export const tellingWords = (text: string): string[] => wordsOf(text).filter((word) => !COMMON.has(word));

/** "printers" and "printer" are the same. */
export const isSameWord = (one: string, other: string): boolean => {
  const [short, long] = one.length < other.length ? [one, other] : [other, one];
  return short === long || (short.length >= 4 && long.startsWith(short) && long.length - short.length <= 3);
};

/** Scripts that are written without spaces: in an index, each character counts as a word. */
const UNSPACED = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}]/gu;
export const withSpaces = (text: string): string => text.replace(UNSPACED, " $& ");

/** The form in which the index holds people's messages, and in which they are searched. */
export const foundWords = (text: string): string => withSpaces(withoutAccents(text));

/** Whether all that was typed into a search field, the last word perhaps half of it, stands in the text. */
export function holdsAll(text: string, search: string): boolean {
  const searched = text.toLocaleLowerCase("en");
  return wordsOf(search).every((word) => searched.includes(word));
}

/** A full-text query for whatever holds any word of the text; null when only common words are left. */
export function anyOfWords(text: string): string | null {
  const words = tellingWords(text).slice(0, 64);
  return words.length ? words.map((word) => `"${word}"`).join(" OR ") : null;
}
