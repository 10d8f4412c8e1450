/** Which parts of a text stand in a later version of it, and where. */
import { diffArrays } from "diff";
import { hunksBetween, sameEnds } from "./lineHunks.ts";

/** `length` letters from `before` on stand at `after`. From the top downwards in both texts. */
export interface KeptPart {
  before: number;
  after: number;
  length: number;
}

const TIME_LIMIT_MS = 200;
/** To compare each of many lines with each of many others would take too long. */
const MOST_PAIRS = 40_000;
/** Of two lines, from which on the one is the other, changed. */
const ALIKE = 0.5;

const WORDS = /[\p{L}\p{N}_]+|[^\s\p{L}\p{N}_]/gu;
/** Words and signs. */
export const tokensOf = (text: string): string[] => text.match(WORDS) ?? [];
const linesOf = (text: string): string[] => text.match(/[^\n]*\n|[^\n]+/g) ?? [];
const withoutBlanks = (line: string) => line.replace(/\s+/g, "");
const lengthOf = (parts: readonly string[]) => parts.reduce((sum, { length }) => sum + length, 0);

/** From 0 to 1. */
function likeness(words: readonly string[], others: readonly string[]): number {
  const rest = [...others];
  for (const word of words) {
    const at = rest.indexOf(word);
    if (at >= 0) rest.splice(at, 1);
  }
  return words.length && others.length
    ? (2 * (others.length - rest.length)) / (words.length + others.length)
    : 0;
}

/** Lines that were changed, not written anew: the pairs, in order, that are most alike all together. */
function pairLines(before: readonly string[], after: readonly string[]): [number, number][] {
  if (before.length * after.length > MOST_PAIRS) return [];
  const tokens = after.map(tokensOf);
  const alike = before.map((line) => {
    const own = tokensOf(line);
    return tokens.map((others) => likeness(own, others));
  });
  // The most from each pair on downwards.
  const best = Array.from({ length: before.length + 1 }, () => Array<number>(after.length + 1).fill(0));
  const bestAt = (row: number, column: number) => best[row]?.[column] ?? 0;
  const pairedAt = (row: number, column: number) => {
    const own = alike[row]?.[column] ?? 0;
    return own < ALIKE ? 0 : own + bestAt(row + 1, column + 1);
  };
  for (let row = before.length - 1; row >= 0; row--)
    for (let column = after.length - 1; column >= 0; column--)
      (best[row] as number[])[column] = Math.max(
        pairedAt(row, column),
        bestAt(row + 1, column),
        bestAt(row, column + 1),
      );
  const pairs: [number, number][] = [];
  let [row, column] = [0, 0];
  while (bestAt(row, column) > 0)
    if (pairedAt(row, column) === bestAt(row, column)) pairs.push([row++, column++]);
    else if (bestAt(row + 1, column) === bestAt(row, column)) row++;
    else column++;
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
    const wordsOf = (text: string) => [...text.matchAll(WORDS)];
    const [words, others] = [wordsOf(before), wordsOf(after)];
    const changes = diffArrays(
      words.map(([word]) => word),
      others.map(([word]) => word),
      { timeout: TIME_LIMIT_MS },
    );
    let [own, other] = [0, 0];
    let ends: readonly [number, number] = [0, 0];
    let isRow = true;
    for (const { added, removed, count } of changes ?? []) {
      if (added || removed) {
        if (added) other += count;
        else own += count;
        isRow = false;
        continue;
      }
      for (let left = count; left > 0; left--) {
        const [word, same] = [words[own++], others[other++]];
        if (!word || !same) continue;
        const blanks = before.slice(ends[0], word.index);
        if (isRow && blanks === after.slice(ends[1], same.index))
          this.keep(from + ends[0], to + ends[1], blanks.length);
        this.keep(from + word.index, to + same.index, word[0].length);
        ends = [word.index + word[0].length, same.index + same[0].length];
        isRow = true;
      }
    }
    const rest = before.slice(ends[0]);
    if (isRow && rest === after.slice(ends[1])) this.keep(from + ends[0], to + ends[1], rest.length);
  }

  /** Lines none of which stands in both. */
  compareChanged(before: string[], after: string[], [from, to]: readonly [number, number]): void {
    let [row, column] = [0, 0];
    const places = (): [number, number] => [
      from + lengthOf(before.slice(0, row)),
      to + lengthOf(after.slice(0, column)),
    ];
    for (const [own, other] of [...pairLines(before, after), [before.length, after.length] as const]) {
      // One line may have become several, and the other way round.
      this.compareWords(before.slice(row, own).join(""), after.slice(column, other).join(""), places());
      [row, column] = [own, other];
      this.compareWords(before[row] ?? "", after[column] ?? "", places());
      [row, column] = [own + 1, other + 1];
    }
  }
}

/** Lines that are only indented otherwise, and words in lines that were changed, are kept as well. */
export function keptParts(before: string, after: string): KeptPart[] {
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
  const hunks = hunksBetween(middle.map(withoutBlanks), otherMiddle.map(withoutBlanks));
  for (const { start, end, lines: news } of hunks) {
    keepUpTo(start);
    const [olds, own] = [middle.slice(start, end), otherMiddle.slice(column, column + news.length)];
    comparison.compareChanged(olds, own, [from, to]);
    row = end;
    column += news.length;
    from += lengthOf(olds);
    to += lengthOf(own);
  }
  keepUpTo(middle.length);
  comparison.keep(before.length - tail, after.length - tail, tail);
  return comparison.parts;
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

  /** The last letter before a place that is kept, and the first one from there on. */
  #around(place: number): [left: KeptPart | undefined, right: KeptPart | undefined] {
    const next = this.#parts.findIndex(({ before, length }) => before + length > place);
    const part = this.#parts[next];
    const isWithin = part && part.before < place;
    const last = isWithin ? part : this.#parts.at(next === -1 ? -1 : next - 1);
    const shifted = (shift: number, { before, after }: KeptPart) => ({
      before: before + shift,
      after: after + shift,
      length: 1,
    });
    return [
      last && (next !== 0 || isWithin)
        ? shifted(Math.min(place - last.before, last.length) - 1, last)
        : undefined,
      part && shifted(Math.max(0, place - part.before), part),
    ];
  }

  /** Behind the letter in its line behind which it stood, or before the one before which it did. */
  placeOf(place: number): number {
    const [before, after] = [this.#before, this.#after];
    const [left, right] = this.#around(place);
    const start = before.lastIndexOf("\n", place - 1) + 1;
    const lineEnd = before.indexOf("\n", place);
    const end = lineEnd === -1 ? before.length : lineEnd;
    if (left && left.before >= start) {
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

  /** What stands between the kept letters around a place. */
  gapAt(place: number): string {
    const [left, right] = this.#around(place);
    return this.#after.slice(left ? left.after + 1 : 0, right?.after ?? this.#after.length);
  }

  /** Where a letter of the later text stood, or -1. */
  originOf(place: number): number {
    const part = this.#parts.findLast(({ after }) => after <= place);
    return part && place < part.after + part.length ? part.before + place - part.after : -1;
  }

  /** Where the letters from one place up to another stand now, as far as they are kept. */
  keptFrom(start: number, end: number): number[] {
    return this.#parts.flatMap(({ before, after, length }) => {
      const [from, to] = [Math.max(start, before), Math.min(end, before + length)];
      return Array.from({ length: Math.max(0, to - from) }, (_, index) => after + from - before + index);
    });
  }
}
