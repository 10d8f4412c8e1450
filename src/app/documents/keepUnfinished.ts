import { applyTo, BRACKETS, openIn, type TextEdit } from "../../lib/fitEdits.ts";
import { isWord, KeptPlaces } from "../../lib/keptParts.ts";
import { hasEndedBlocks } from "./endedBlocks.ts";
import { changesBeginning, hangingLines } from "./hangingLines.ts";
import { wordsOf } from "./sameText.ts";
import { editsBetween } from "./textEdits.ts";

const signsOf = (text: string) => text.replace(/\s+/g, "");
const lineOf = (text: string) => text.split("\n", 1)[0] ?? "";
const withOneQuote = (text: string) => text.replace(/["`]/g, "'");

/** What stands between the words on both sides of a caret. */
interface Gap {
  start: number;
  end: number;
  /** Whether one can type on there as if nobody had formatted the text. */
  isFinished: boolean;
  /** Where the formatter has ended the line with a sign, which would come before the next words. */
  lineEnd?: number;
}

/** Where a text goes on behind the first signs that are these; -1 where others come first. */
function behindSigns(text: string, signs: string): number {
  let place = 0;
  for (const sign of signs) {
    while (/\s/.test(text[place] ?? "")) place++;
    if (text[place] !== sign) return -1;
    place++;
  }
  return place;
}

/** Those around a caret, as far as they count where one types. */
function keepsBlanks(left: string, right: string, rest: string): boolean {
  const blanksOf = (text: string) => /^\s*/.exec(text)?.[0] ?? "";
  const [before, behind, others] = [/\s*$/.exec(left)?.[0] ?? "", blanksOf(right), blanksOf(rest)];
  if (behind.includes("\n") && !others.includes("\n") && rest.trim() === "") return false;
  // A closing sign is typed over only where it comes next.
  if (!before && !behind) return others === "" || others.includes("\n");
  if (!before && behind.includes("\n")) return true;
  const isWithinLine = others !== "" && !`${before}${behind}${others}`.includes("\n");
  return isWithinLine || others === before + behind;
}

function gapAt(before: string, after: string, kept: KeptPlaces, caret: number): Gap {
  let [start, end] = [caret, caret];
  while (start > 0 && !isWord(before[start - 1] ?? "")) start--;
  while (end < before.length && !isWord(before[end] ?? "")) end++;
  const [last] = start > 0 ? kept.keptFrom(start - 1, start) : [-1];
  const [next] = end < before.length ? kept.keptFrom(end, end + 1) : [after.length];
  if (last === undefined || next === undefined) return { start, end, isFinished: false };

  const [left, right] = [before.slice(start, caret), before.slice(caret, end)];
  const now = after.slice(last + 1, next);
  // A string keeps its meaning, and a line may need no sign at its end.
  const isAtLineEnd = lineOf(before.slice(caret)).trim() === "";
  const variantsOf = (signs: string) => (isAtLineEnd ? [signs, signs.replace(/;$/, "")] : [signs]);
  const places = variantsOf(withOneQuote(signsOf(left))).map((each) => behindSigns(withOneQuote(now), each));
  const place = places.find((each) => each >= 0);
  if (place === undefined) return { start, end, isFinished: false };
  // Half a piece can mean something else than the whole one, as a selector does that is taken for a property: other signs
  // before it show that, and blanks behind a colon.
  const begun = before.slice(before.lastIndexOf("\n", caret - 1) + 1, caret);
  const shown = after.slice(0, last + 1 + place);
  const changed = shown.slice(shown.lastIndexOf("\n") + 1);
  const [all, line] = [shown.slice(-10 * begun.length - 100), changed].map((text) =>
    withOneQuote(signsOf(text)),
  );
  const isSame = variantsOf(withOneQuote(signsOf(begun))).some(
    (own) => all?.endsWith(own) && own.endsWith(line ?? ""),
  );
  if (!isSame || !changed.endsWith(/:[^;{}]*$/.exec(begun)?.[0] ?? ""))
    return { start: Math.min(start, caret - begun.length), end, isFinished: false };

  const rest = now.slice(place);
  // Closing signs are typed over where they stand.
  const [closing, following] = [signsOf(lineOf(right)), signsOf(lineOf(rest))];
  const isEnded = [";", ","].some((sign) => following === closing + sign);
  return {
    start,
    end,
    isFinished: keepsBlanks(left, right, rest) && (isEnded || closing === following),
    ...(isEnded && { lineEnd: last + place + lineOf(rest).trimEnd().length }),
  };
}

const PAIRS = [...BRACKETS, ["~~~", "```"] as [string, string]];
/** Of both, one must not be left without the other; and how many rules there are. */
const pairsIn = (text: string) =>
  [openIn(text, PAIRS), text.match(/^(?:[-*_][^\S\n]*){3,}$/gm)?.length].join();

/** What one edit takes away may come back with another, which must not be left alone then. */
function isBalanced(edits: readonly TextEdit[]): boolean {
  const old = edits.map((edit) => edit.old).join("\n");
  const text = edits.map((edit) => edit.text).join("\n");
  return pairsIn(old) === pairsIn(text) && wordsOf(old) === wordsOf(text);
}

const isWithin =
  (ranges: readonly { start: number; end: number }[]) =>
  ({ offset, old }: TextEdit) =>
    ranges.some(({ start, end }) => offset <= end && start <= offset + old.length);

/** Whether a letter stands further in than at the beginning of its line. */
function isIndented(places: KeptPlaces, after: string, letter: number): boolean {
  const [place = 0] = places.keptFrom(letter, letter + 1);
  return /^[^\S\n]+$/.test(after.slice(after.lastIndexOf("\n", place - 1) + 1, place));
}

/**
 * What a formatter has made of a text, but for the pieces in which somebody is typing: it would take signs and blanks away on which
 * the next words rely, or put some before them.
 */
export function keepUnfinished(before: string, after: string, carets: readonly number[]): string {
  if (before === after || carets.length === 0) return after;
  if (hasEndedBlocks(before, after) && wordsOf(before) === wordsOf(after)) return before;
  const places = new KeptPlaces(before, after);
  const gaps = carets.map((caret) => gapAt(before, after, places, caret));
  let text = after;
  const lineEnds = gaps.flatMap(({ isFinished, lineEnd }) =>
    isFinished && lineEnd !== undefined ? [lineEnd] : [],
  );
  for (const place of [...new Set(lineEnds)].sort((a, b) => b - a))
    text = text.slice(0, place) + text.slice(place + 1);
  // So does the end that a last line gets.
  if (carets.includes(before.length) && !before.endsWith("\n")) text = text.replace(/\n$/, "");
  const unfinished = gaps.filter(({ isFinished }) => !isFinished);
  const linesAround = (place: number) =>
    hangingLines(before, place, (start) => isIndented(places, after, start)) ?? [];
  const hanging = carets.flatMap(linesAround);
  if (unfinished.length === 0 && hanging.length === 0) return text;
  const edits = editsBetween(before, text);
  const isInGap = isWithin(unfinished);
  const beginnings = edits.filter((edit) => changesBeginning(before, edit));
  hanging.push(...beginnings.filter(isInGap).flatMap(({ offset }) => linesAround(offset)));
  const isInLines = isWithin(hanging.filter((lines) => beginnings.some(isWithin([lines]))));
  const isIn = (edit: TextEdit) => isInGap(edit) || isInLines(edit);
  const left = edits.filter(isIn);
  return isBalanced(left)
    ? applyTo(
        before,
        edits.filter((edit) => !isIn(edit)),
      )
    : before;
}
