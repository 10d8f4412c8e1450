import { KeptPlaces } from "./keptParts.ts";

const lineEndFrom = (text: string, place: number) => {
  const end = text.indexOf("\n", place);
  return end === -1 ? text.length : end;
};

/**
 * What a formatter has made of a text, with the blanks at whose end somebody is about to type: it takes away an empty line, or
 * the blank behind a word, and the next words would stand elsewhere.
 */
export function keepBlanks(before: string, after: string, caret: number): string {
  const start = before.lastIndexOf("\n", caret - 1) + 1;
  const typed = before.slice(start, caret).trimEnd();
  const blanks = before.slice(start + typed.length, caret);
  const isAtEnd = before.slice(caret, lineEndFrom(before, caret)).trim() === "";
  if (!isAtEnd || before === after || (typed && !blanks)) return after;
  const end = before.slice(0, start + typed.length).trimEnd().length;
  // Nothing above an empty line tells where it belongs.
  if (end === 0) return after;
  const place = new KeptPlaces(before, after).placeBehind(end);
  if (typed)
    return /\s/.test(after[place] ?? "") && !/[\r\n]/.test(after[place] ?? "")
      ? after
      : after.slice(0, place) + blanks + after.slice(place);
  const lineEnd = lineEndFrom(after, place);
  const next = lineEndFrom(after, lineEnd + 1);
  const isEmpty =
    lineEnd < after.length && after.slice(lineEnd + 1, next).trim() === "" && next < after.length;
  if (isEmpty) return after.slice(0, lineEnd + 1) + blanks + after.slice(next);
  const newLine = before.slice(0, start).endsWith("\r\n") ? "\r\n" : "\n";
  const textEnd = after.slice(0, lineEnd).trimEnd().length;
  return after.slice(0, textEnd) + newLine + blanks + after.slice(textEnd);
}
