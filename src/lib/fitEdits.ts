import { KeptPlaces, tokensOf } from "./keptParts.ts";

/** `text` in place of `old`, which begins at `offset`. */
export interface TextEdit {
  offset: number;
  old: string;
  text: string;
}

const isWord = (text: string) => /[\p{L}\p{N}_]/u.test(text);
/** Those with words in them, without their blanks. */
const linesOf = (text: string) =>
  text
    .split("\n")
    .filter(isWord)
    .map((line) => ` ${tokensOf(line).join(" ")} `);

/** In the order of their places, which are those in the text before all of them. */
export function applyTo(text: string, edits: readonly TextEdit[]): string {
  let result = "";
  let at = 0;
  for (const { offset, old, text: news } of edits) {
    result += text.slice(at, offset) + news;
    at = offset + old.length;
  }
  return result + text.slice(at);
}

class Fitting {
  readonly #before: string;
  readonly #after: string;
  readonly #places: KeptPlaces;

  constructor(before: string, after: string) {
    this.#before = before;
    this.#after = after;
    this.#places = new KeptPlaces(before, after);
  }

  /** "gone": others have done the same. "changed": they have changed these very words. */
  fit({ offset, old, text }: TextEdit): TextEdit | "gone" | "changed" {
    if (!old) return this.#insert(offset, text);
    const range = isWord(old) ? this.#findWords(offset, old) : this.#findSigns(offset, old);
    if (range === "gone") return text ? "changed" : range;
    return range === "changed" ? range : { offset: range[0], old: this.#after.slice(...range), text };
  }

  #insert(offset: number, text: string): TextEdit | "gone" | "changed" {
    const [before, after] = [this.#before, this.#after];
    const isLineEnd = (place: number) => (before[place] ?? "\n") === "\n";
    const isBelow = text.startsWith("\n") && isLineEnd(offset);
    const isAbove = !isBelow && text.endsWith("\n") && isLineEnd(offset - 1);
    // A line may be told as beginning with its end.
    const gap = [isAbove ? offset - 1 : offset, isBelow ? offset + 1 : offset].map((place) =>
      this.#places.gapAt(place),
    );
    const [own, others] = [linesOf(text), gap.flatMap(linesOf)];
    const isThere =
      own.length > 0
        ? own.every((line) => others.some((other) => other.includes(line)))
        : gap.some((signs) => signs.trim() === text.trim());
    if (isThere && text.trim()) return "gone";
    // They would stand there twice.
    if (others.length > 0 && others.every((line) => own.includes(line))) return "changed";

    const isInWord = [before[offset - 1], before[offset]].every((letter = "") => isWord(letter));
    const line = [before.lastIndexOf("\n", offset - 1) + 1, before.indexOf("\n", offset)] as const;
    // What belongs into a word or a line needs that there.
    const [from, to] = isInWord ? [offset - 1, offset + 1] : [line[0], line[1] < 0 ? before.length : line[1]];
    const kept = this.#places.keptFrom(from, to).filter((at) => isWord(after[at] ?? ""));
    const isNeeded = isInWord || (!isAbove && !isBelow && isWord(before.slice(from, to)));
    if (isNeeded && kept.length < (isInWord ? 2 : 1)) return "changed";
    const place = this.#places.placeOf(offset);
    const end = after.indexOf("\n", place);
    // Whole lines stay whole, and come between others.
    if (isBelow) return { offset: end === -1 ? after.length : end, old: "", text };
    return { offset: isAbove ? after.lastIndexOf("\n", place - 1) + 1 : place, old: "", text };
  }

  /** Others may have put signs and blanks around the words, as formatters do, but no words among them. */
  #findWords(offset: number, old: string): [start: number, end: number] | "gone" | "changed" {
    const [before, after] = [this.#before, this.#after];
    const isOwn = (place: number) => {
      const origin = this.#places.originOf(place);
      return offset <= origin && origin < offset + old.length;
    };
    const words = this.#places
      .keptFrom(offset, offset + old.length)
      .filter((place) => isWord(after[place] ?? ""));
    const [first, last] = [words[0], words.at(-1)];
    if (first === undefined || last === undefined) return "gone";
    for (let place = first; place < last; place++)
      if (isWord(after[place] ?? "") && !isOwn(place)) return "changed";

    /** `own`: how far what he has typed goes on. `signs`: and what others have put there, up to the end of the line. */
    const lookAlong = (from: number, step: 1 | -1) => {
      let own = from;
      const origin = this.#places.originOf(from);
      for (let at = from + step; ; at += step) {
        const letter = after[at] ?? "\n";
        if (letter === "\n") return { own, signs: at - step, isFree: true };
        const isKept = this.#places.originOf(at) >= 0;
        const place = origin + at - from;
        const isSame = offset <= place && place < offset + old.length && before[place] === letter;
        if (own === at - step && (isOwn(at) || (!isKept && isSame))) own = at;
        else if (isKept && !isOwn(at)) return { own, signs: own, isFree: at === own + step };
        else if (!isKept && isWord(letter)) return { own, signs: own, isFree: false };
      }
    };
    const [left, right] = [lookAlong(first, -1), lookAlong(last, 1)];
    // A word that others have put something to is another one.
    const isOther = ({ own, isFree }: typeof left, step: 1 | -1) =>
      !isFree && /\S/.test(after[own] ?? "") && /\S/.test(after[own + step] ?? "");
    if (isOther(left, -1) || isOther(right, 1)) return "changed";
    const isPart = words.length < [...old].filter(isWord).length;
    if (isPart && !(left.isFree && right.isFree)) return "changed";
    const isAlone = [left.signs - 1, right.signs + 1].every((place) => (after[place] ?? "\n") === "\n");
    // Alone in a line, signs say nothing.
    const [start, end] = isAlone ? [left.signs, right.signs + 1] : [left.own, right.own + 1];

    const isLineEnd = (text: string, place: number) => (text[place] ?? "\n") === "\n";
    const lineEnds = (blanks: RegExp) => (blanks.exec(old)?.[0].split("\n").length ?? 1) - 1;
    const below = lineEnds(/\s*$/);
    let above = lineEnds(/^\s*/);
    // A formatter has given them a line of their own.
    const hadLine = /\n[^\S\n]*$|^[^\S\n]*$/.test(before.slice(0, offset)) || above > 0;
    if (!hadLine && isLineEnd(after, start - 1) && isLineEnd(after, end)) above++;
    return [
      right.isFree ? this.#past(start, -1, above) : start,
      left.isFree ? this.#past(end, 1, below) : end,
    ];
  }

  /** Over this many ends of lines, as far as there are any. */
  #past(place: number, step: 1 | -1, lineEnds: number): number {
    const letterAt = (at: number) => this.#after[step < 0 ? at - 1 : at] ?? "";
    let at = place;
    for (let left = lineEnds; left > 0; left--) {
      let next = at;
      while (/[^\S\n]/.test(letterAt(next))) next += step;
      if (letterAt(next) !== "\n") break;
      at = next + step;
    }
    return at;
  }

  /** Signs say nothing without what stands beside them. */
  #findSigns(offset: number, old: string): [start: number, end: number] | "gone" | "changed" {
    const kept = this.#places.keptFrom(offset, offset + old.length);
    const [start] = kept;
    if (start === undefined) return "gone";
    const end = start + old.length;
    const isBeside = (place: number, origin: number) =>
      this.#places.originOf(place) === origin ||
      ((this.#after[place] ?? "\n") === "\n" && (this.#before[origin] ?? "\n") === "\n");
    const isWhole = kept.length === old.length && kept.at(-1) === end - 1;
    if (isWhole && isBeside(start - 1, offset - 1) && isBeside(end, offset + old.length)) return [start, end];
    return old.trim() ? "changed" : "gone";
  }
}

/**
 * The same edits in a later text, which others have written in meanwhile, without those that they have made as well. null: they
 * have changed the words that these are about.
 */
export function fitEdits(edits: readonly TextEdit[], before: string, after: string): TextEdit[] | null {
  const fitting = new Fitting(before, after);
  const fitted: TextEdit[] = [];
  for (const edit of edits) {
    const found = fitting.fit(edit);
    if (found === "gone") continue;
    const last = fitted.at(-1);
    if (found === "changed" || (last && last.offset + last.old.length > found.offset)) return null;
    fitted.push(found);
  }
  return fitted;
}
