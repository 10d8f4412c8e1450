/** Which parts of a text stand in a later version of it, and where. */
import { diffArrays } from "diff";
import { commonLines } from "./commonLines.ts";
import { type Hunk, hunksBetween, sameEnds } from "./lineHunks.ts";

/** `length` letters from `before` on stand at `after`. From the top downwards in both texts. */
interface KeptPart {
  before: number;
  after: number;
  length: number;
}

const TIME_LIMIT_MS = 200;
const MANY_WORDS = 1000;

/** Some scripts put no blanks between words: each of their letters counts as one. */
const WORDS = /[\p{Lu}\p{Ll}\p{Lt}\p{Lm}\p{M}\p{N}_]+|\S/gu;
const isWord = (text: string): boolean => /[\p{L}\p{N}_]/u.test(text);
const linesOf = (text: string): string[] => text.match(/[^\n]*\n|[^\n]+/g) ?? [];
const withoutBlanks = (line: string) => line.replace(/\s+/g, "");
const lengthOf = (parts: readonly string[]) => parts.reduce((sum, { length }) => sum + length, 0);

/** Signs say little: the first that are alike, between the same words, belong together. */
function pairSigns(before: readonly string[], after: readonly string[]): [number, number][] {
  let next = 0;
  return before.flatMap((sign, index): [number, number][] => {
    const found = after.indexOf(sign, next);
    if (found < 0) return [];
    next = found + 1;
    return [[index, found]];
  });
}

/** Long texts are compared piece by piece, between the words that both have once. */
function pairWords(before: readonly string[], after: readonly string[]): [number, number][] {
  const pairs: [number, number][] = [];
  const marks = before.length > MANY_WORDS ? commonLines(before, after) : [];
  let [from, to] = [0, 0];
  for (const mark of [...marks, [before.length, after.length] as const]) {
    const parts = [before.slice(from, mark[0]), after.slice(to, mark[1])] as const;
    for (const { added, removed, count } of diffArrays(...parts, { timeout: TIME_LIMIT_MS }) ?? []) {
      if (!added && !removed) for (let at = 0; at < count; at++) pairs.push([from + at, to + at]);
      if (!added) from += count;
      if (!removed) to += count;
    }
    if (mark[0] < before.length) pairs.push([mark[0], mark[1]]);
    [from, to] = [mark[0] + 1, mark[1] + 1];
  }
  return pairs;
}

/** Pairs the places of words and signs. */
function pairTokens(before: readonly string[], after: readonly string[]): [number, number][] {
  const placesOfWords = (tokens: readonly string[]) =>
    tokens.flatMap((token, index) => (isWord(token) ? [index] : []));
  const [words, others] = [placesOfWords(before), placesOfWords(after)];
  const pairs: [number, number][] = [];
  let [row, column] = [0, 0];
  const pairUpTo = (end: number, otherEnd: number) => {
    for (const [index, found] of pairSigns(before.slice(row, end), after.slice(column, otherEnd)))
      pairs.push([row + index, column + found]);
  };
  const textOf = (tokens: readonly string[], places: readonly number[]) =>
    places.map((place) => tokens[place] ?? "");
  for (const [own, other] of pairWords(textOf(before, words), textOf(after, others))) {
    const [word, same] = [words[own] ?? 0, others[other] ?? 0];
    pairUpTo(word, same);
    pairs.push([word, same]);
    [row, column] = [word + 1, same + 1];
  }
  pairUpTo(before.length, after.length);
  return pairs;
}

class Comparison {
  readonly parts: KeptPart[] = [];

  keep(before: number, after: number, length: number): void {
    const last = this.parts.at(-1);
    if (last && last.before + last.length === before && last.after + last.length === after)
      last.length += length;
    else if (length > 0) this.parts.push({ before, after, length });
  }

  /** Words and signs, and the blanks between those that still stand side by side. */
  compareWords(before: string, after: string, [from, to]: readonly [number, number]): void {
    const [words, others] = [[...before.matchAll(WORDS)], [...after.matchAll(WORDS)]];
    const tokensOf = (found: readonly RegExpExecArray[]) => found.map(([token]) => token);
    const ends = { before: 0, after: 0, row: 0, column: 0 };
    const keepBlanks = (end: number, otherEnd: number) => {
      const blanks = before.slice(ends.before, end);
      if (blanks === after.slice(ends.after, otherEnd))
        this.keep(from + ends.before, to + ends.after, blanks.length);
    };
    for (const [row, column] of pairTokens(tokensOf(words), tokensOf(others))) {
      const [word, same] = [words[row], others[column]];
      if (!word || !same) continue;
      if (row === ends.row && column === ends.column) keepBlanks(word.index, same.index);
      const { length } = word[0];
      this.keep(from + word.index, to + same.index, length);
      Object.assign(ends, { before: word.index + length, after: same.index + length });
      Object.assign(ends, { row: row + 1, column: column + 1 });
    }
    if (ends.row === words.length && ends.column === others.length) keepBlanks(before.length, after.length);
  }
}

interface ChangedLines {
  start: number;
  end: number;
  /** How many stand there afterwards. */
  count: number;
}

/**
 * Blank lines and those of signs don't tell which of the lines around them belong together as soon as some were added or taken
 * away: then only the words do.
 */
function joinAcrossSigns(hunks: readonly Hunk[], before: readonly string[]): ChangedLines[] {
  const runs: ChangedLines[][] = [];
  for (const { start, end, lines } of hunks) {
    const hunk = { start, end, count: lines.length };
    const last = runs.at(-1);
    if (last && !before.slice(last.at(-1)?.end, start).some(isWord)) last.push(hunk);
    else runs.push([hunk]);
  }
  return runs.flatMap((run) => {
    const [start, end] = [run[0]?.start ?? 0, run.at(-1)?.end ?? 0];
    const growth = run.reduce((sum, hunk) => sum + hunk.count - (hunk.end - hunk.start), 0);
    return growth === 0 ? run : [{ start, end, count: end - start + growth }];
  });
}

/** Lines that are only indented otherwise, and words in lines that were changed, are kept as well. */
function compare(before: string, after: string): KeptPart[] {
  const comparison = new Comparison();
  if (before === after) {
    comparison.keep(0, 0, before.length);
    return comparison.parts;
  }
  const [lines, others] = [linesOf(before), linesOf(after)];
  const [top, bottom] = sameEnds(lines, others);
  const head = lengthOf(lines.slice(0, top));
  const tail = lengthOf(lines.slice(lines.length - bottom));
  comparison.keep(0, 0, head);
  const [middle, otherMiddle] = [
    lines.slice(top, lines.length - bottom),
    others.slice(top, others.length - bottom),
  ];
  let [row, column, from, to] = [0, 0, head, head];
  const keepUpTo = (end: number) => {
    for (; row < end; row++, column++) {
      const [line = "", other = ""] = [middle[row], otherMiddle[column]];
      if (line === other) comparison.keep(from, to, line.length);
      else comparison.compareWords(line, other, [from, to]);
      from += line.length;
      to += other.length;
    }
  };
  const texts = middle.map(withoutBlanks);
  const hunks = hunksBetween(texts, otherMiddle.map(withoutBlanks));
  for (const { start, end, count } of joinAcrossSigns(hunks, texts)) {
    keepUpTo(start);
    const [olds, own] = [middle.slice(start, end), otherMiddle.slice(column, column + count)];
    comparison.compareWords(olds.join(""), own.join(""), [from, to]);
    row = end;
    column += count;
    from += lengthOf(olds);
    to += lengthOf(own);
  }
  keepUpTo(middle.length);
  comparison.keep(before.length - tail, after.length - tail, tail);
  return comparison.parts;
}

let last: { before: string; after: string; parts: readonly KeptPart[] } | undefined;
/** Whoever changes a text asks for its carets, its words and its view, one after the other. */
function keptParts(before: string, after: string): readonly KeptPart[] {
  if (last?.before !== before || last.after !== after)
    last = { before, after, parts: compare(before, after) };
  return last.parts;
}

/** Finds the places of a text in the later one. */
export class KeptPlaces {
  readonly #before: string;
  readonly #after: string;
  readonly #parts: readonly KeptPart[];

  constructor(before: string, after: string) {
    this.#before = before;
    this.#after = after;
    this.#parts = keptParts(before, after);
  }

  /** Of the last part that begins up to a place; -1 if there is none. */
  #indexUpTo(place: number, side: "before" | "after"): number {
    let [low, high] = [0, this.#parts.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((this.#parts[middle]?.[side] ?? 0) <= place) low = middle + 1;
      else high = middle;
    }
    return low - 1;
  }

  /** The last letter before a place that is kept, and the first one from there on. */
  #around(place: number): [left: KeptPart | undefined, right: KeptPart | undefined] {
    const index = this.#indexUpTo(place, "before");
    const found = this.#parts[index];
    const next = found && found.before + found.length > place ? index : index + 1;
    const part = this.#parts[next];
    const isWithin = part && part.before < place;
    const last = isWithin ? part : this.#parts[next - 1];
    const shifted = (shift: number, { before, after }: KeptPart) => ({
      before: before + shift,
      after: after + shift,
      length: 1,
    });
    return [
      last && shifted(Math.min(place - last.before, last.length) - 1, last),
      part && shifted(Math.max(0, place - part.before), part),
    ];
  }

  /** At the end of its line, or else beside the letter beside which it stood. */
  placeOf(place: number): number {
    const [before, after] = [this.#before, this.#after];
    const [left, right] = this.#around(place);
    const start = before.lastIndexOf("\n", place - 1) + 1;
    const lineEnd = before.indexOf("\n", place);
    const end = lineEnd === -1 ? before.length : lineEnd;
    const isLeft = left !== undefined && left.before >= start;
    const isBeside = isLeft && left.before === place - 1;
    // Behind a word, also when others have made another one of it, or put signs there.
    const isBeforeBlanks = right !== undefined && before.slice(place, right.before).trim() === "";
    if (isLeft && place === end && /\S/.test(before[place - 1] ?? ""))
      return this.#behindNews(left.after + 1);
    if (isLeft && (isBeside || !isBeforeBlanks || right.before > end)) {
      let [own, other] = [left.before + 1, left.after + 1];
      for (; own < place && before[own] === after[other]; own++) other++;
      return other;
    }
    if (right && right.before <= end) {
      let [own, other] = [right.before, right.after];
      for (; own > place && before[own - 1] === after[other - 1]; own--) other--;
      return other;
    }
    // The line is gone, or was written anew. Whoever is at the end of the text stays there.
    const below = right?.after ?? after.length;
    if (place === before.length && place === start) return below;
    let at = left ? left.after + 1 : 0;
    const rows = before.slice(left ? left.before + 1 : 0, start).split("\n").length - 1;
    const lines = after.slice(at, below).split("\n");
    if (rows >= lines.length) return below;
    for (const line of lines.slice(0, rows)) at += line.length + 1;
    const length = lines[rows]?.length ?? 0;
    return at + (place > start && place === end ? length : Math.min(place - start, length));
  }

  /** Behind what others have put into a line, up to the next letter that was there. */
  #behindNews(place: number): number {
    let end = place;
    for (let at = place; at < this.#after.length && this.#after[at] !== "\n" && this.#originOf(at) < 0; at++)
      if (/\S/.test(this.#after[at] ?? "")) end = at + 1;
    return end;
  }

  /** Where a letter of the later text stood, or -1. */
  #originOf(place: number): number {
    const part = this.#parts[this.#indexUpTo(place, "after")];
    return part && place < part.after + part.length ? part.before + place - part.after : -1;
  }
}
