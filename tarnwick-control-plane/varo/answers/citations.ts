/** Marks such as [2] in an answer name the passage that says what stands before them. */
import { isSameWord, tellingWords } from "../../shared/searchWords.ts";

/** A model may name a passage that says something else, or that doesn't exist: such a mark is left out. */
export async function* checkCitations(
  pieces: AsyncIterable<string>,
  passages: readonly string[],
  onCite: (n: number) => void,
): AsyncGenerator<string> {
  let said = "";
  let held = "";
  const settle = (text: string) =>
    text.replace(/((?<!\s)\s*)\[(\d{1,2})\]/g, (mark, _space, digits: string, at: number) => {
      const claim = lastSentence(said + withoutMarks(text.slice(0, at)));
      const passage = passages[Number(digits) - 1];
      if (passage === undefined || !holds(passage, claim)) return "";
      onCite(Number(digits));
      return mark;
    });
  for await (const piece of pieces) {
    held += piece;
    // A mark may arrive in several pieces.
    const end = held.search(/(?<!\s)\s*(\[\d{0,2})?$/);
    const ready = held.slice(0, end);
    held = held.slice(end);
    const text = settle(ready);
    said += withoutMarks(ready);
    if (text) yield text;
  }
  if (held) yield settle(held);
}

export const withoutMarks = (text: string): string => text.replace(/(?<!\s)\s*\[\d{1,2}\]/g, "");

const lastSentence = (text: string): string =>
  text
    .trimEnd()
    .split(/[.!?]\s+|\n/)
    .at(-1) ?? "";

const NUMBER = /\d+(?:[.,:]\d+)*/g;
const LEAST_SHARE = 0.25;

/** Whether the passage can be where the claim comes from: it has its numbers and a good part of its words. */
export function holds(passage: string, claim: string): boolean {
  const text = claim.replace(/^\s*\d+[.)]\s/, "");
  const numbers: readonly string[] = passage.match(NUMBER) ?? [];
  if ((text.match(NUMBER) ?? []).some((number) => !numbers.includes(number))) return false;
  const words = tellingWords(text);
  const known = tellingWords(passage);
  const found = words.filter((word) => known.some((other) => isSameWord(word, other)));
  return found.length >= words.length * LEAST_SHARE;
}
