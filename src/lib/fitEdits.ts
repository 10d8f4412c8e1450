import { isWord, KeptPlaces, tokensOf } from "./keptParts.ts";

/** `text` in place of `old`, which begins at `offset`. */
export interface TextEdit {
  offset: number;
  old: string;
  text: string;
}

type Range = readonly [start: number, end: number];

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

const senseOf = (text: string) =>
  tokensOf(text)
    .filter((token) => !/[,;'"`()]/.test(token))
    .join(" ");
/** Whether only that differs which formatters change. An operator is no such sign. */
export const isFormatted = (text: string, other: string): boolean => senseOf(text) === senseOf(other);
/** Those with words in them, without their blanks. */
const linesOf = (text: string) =>
  text
    .split("\n")
    .filter(isWord)
    .map((line) => ` ${tokensOf(line).join(" ")} `);

const isLineEnd = (text: string, place: number) => (text[place] ?? "\n") === "\n";
/** With the end of the last one. */
function linesAround(text: string, [start, end]: Range): Range {
  const last = isLineEnd(text, end - 1) && end > start ? end - 1 : text.indexOf("\n", end);
  return [text.lastIndexOf("\n", start - 1) + 1, last === -1 ? text.length : Math.min(last + 1, text.length)];
}
const indentOf = (text: string) => /^[^\S\n]*/.exec(text)?.[0] ?? "";

class Fitting {
  readonly #before: string;
  readonly #after: string;
  readonly #places: KeptPlaces;
  readonly #followsLines: boolean;

  constructor(before: string, after: string, followsLines: boolean) {
    this.#followsLines = followsLines;
    this.#before = before;
    this.#after = after;
    this.#places = new KeptPlaces(before, after);
  }

  /** Where nobody has touched its words and what stands on both sides. */
  fitUntouched({ offset, old, text }: TextEdit): TextEdit | null {
    const [before, after] = [this.#before, this.#after];
    const end = offset + old.length;
    const kept = this.#places.keptFrom(offset, end);
    const [last] = this.#places.keptFrom(offset - 1, offset);
    const [next] = this.#places.keptFrom(end, end + 1);
    const isBeside = (at: number, origin: number) =>
      this.#places.originOf(at) === origin || (isLineEnd(after, at) && isLineEnd(before, origin));
    // Signs that others have put behind the rest of the line stay with that.
    const isRest = (place: number) =>
      isLineEnd(before, end) &&
      !isWord(after.slice(place, linesAround(after, [place, place])[1])) &&
      isWord(after.slice(linesAround(after, [place, place])[0], place - old.length));
    const isSame = (place: number | undefined): place is number =>
      place !== undefined &&
      after.startsWith(old, place) &&
      isBeside(place - 1, offset - 1) &&
      (isBeside(place + old.length, end) || isRest(place + old.length));
    if (kept.length < old.length) return null;
    // Others may have written lines right above or right below.
    const places = old ? [kept[0]] : [last === undefined ? 0 : last + 1, next ?? after.length];
    const place = places.find(isSame);
    return place === undefined ? null : { offset: place, old, text: this.#indent(text, offset, place) };
  }

  /** Signs with which a line begins, as those of a comment do, whatever others have made of its words. */
  fitFirstSigns({ offset, old, text }: TextEdit): TextEdit | null {
    const [before, after] = [this.#before, this.#after];
    const line = linesAround(before, [offset, offset]);
    const isFirst = (start: number, place: number, all: string) => all.slice(start, place).trim() === "";
    if (!old.trim() || isWord(old) || old.includes("\n") || !isFirst(line[0], offset, before)) return null;
    const [place] = this.#places.keptFrom(offset, offset + old.length);
    if (place === undefined || !after.startsWith(old, place)) return null;
    const [start, end] = linesAround(after, [place, place]);
    const isHere = (kept: number) => start <= kept && kept < end && isWord(after[kept] ?? "");
    const isSameLine = this.#isRewritten(line) || this.#places.keptFrom(...line).some(isHere);
    return isSameLine && isFirst(start, place, after) ? { offset: place, old, text } : null;
  }

  /**
   * Whole lines that were only put in or only taken out, wherever others have moved them, and whatever they have made of the lines
   * around them. Such lines may be told as beginning with the end of the one above, or as ending with their own.
   */
  fitLines({ offset, old, text }: TextEdit): TextEdit | "gone" | null {
    const [before, after] = [this.#before, this.#after];
    const changed = old || text;
    const isBelow =
      changed.startsWith("\n") && isLineEnd(before, offset) && isLineEnd(before, offset + old.length);
    const isAbove = !isBelow && changed.endsWith("\n") && isLineEnd(before, offset - 1);
    if ((old && text) || !(isBelow || isAbove)) return null;
    const start = isBelow ? offset + 1 : offset;
    const lines = isBelow ? changed.slice(1) : changed.slice(0, -1);
    const place = old ? this.#placeOfCopy(start, lines) : this.#placeBetweenLines(start, isBelow);
    if (place === undefined || place === "gone") return place ?? null;
    const isAtEnd = place + (old ? lines.length : 0) === after.length;
    if (old) {
      const fromAbove = place > 0 && (isBelow || isAtEnd);
      const whole = fromAbove ? `\n${lines}` : lines + (isAtEnd ? "" : "\n");
      return { offset: fromAbove ? place - 1 : place, old: whole, text };
    }
    const fitted = this.#indent(text, offset, place);
    const own = isBelow ? fitted.slice(1) : fitted.slice(0, -1);
    // Behind a last line without an end.
    if (!isLineEnd(after, place - 1)) return { offset: place, old, text: `\n${own}` };
    const fromAbove = isBelow && place > 0;
    return { offset: fromAbove ? place - 1 : place, old, text: fromAbove ? `\n${own}` : `${own}\n` };
  }

  /** Of lines that stand there several times, one is as good as the other. "gone": others have taken one away. */
  #placeOfCopy(start: number, lines: string): number | "gone" | undefined {
    const before = this.#before;
    const whole = `${lines}\n`;
    if (!isWord(lines)) return this.#placeOfLines(start, lines);
    let first = start;
    while (before.startsWith(whole, first - whole.length) && first >= whole.length) first -= whole.length;
    const copies: number[] = [];
    for (let copy = first; before.startsWith(whole, copy); copy += whole.length) copies.push(copy);
    const isGone = (copy: number) =>
      this.#places.keptFrom(copy, copy + lines.length).length === 0 && !isWord(this.#places.gapAt(copy + 1));
    if (copies.length > 1 && copies.some(isGone)) return "gone";
    return [start, ...copies]
      .map((copy) => this.#placeOfLines(copy, lines))
      .find((place) => place !== undefined);
  }

  /** Where lines of his still stand as they are. */
  #placeOfLines(start: number, lines: string): number | undefined {
    const [before, after] = [this.#before, this.#after];
    const end = start + lines.length;
    const [first] = this.#places.keptFrom(start, end);
    const [last] = this.#places.keptFrom(start - 1, start);
    const [next] = this.#places.keptFrom(end, end + 1);
    // Lines without a word are known by what stands beside them.
    const places = isWord(before.slice(start, end))
      ? [first]
      : [
          first,
          last === undefined ? undefined : last + 1,
          next === undefined ? undefined : next - lines.length,
        ];
    return places.find(
      (place) =>
        place !== undefined &&
        after.startsWith(lines, place) &&
        isLineEnd(after, place - 1) &&
        isLineEnd(after, place + lines.length),
    );
  }

  /** The start of a line, between the two that still enclose the place, or beside the one that is left of them. */
  #placeBetweenLines(start: number, isBelow: boolean): number | undefined {
    const [before, after] = [this.#before, this.#after];
    const above = linesAround(before, [start - 1, start - 1]);
    const below = linesAround(before, [start, start]);
    const keptOf = (line: Range) =>
      this.#places.keptFrom(...line).filter((place) => /\S/.test(after[place] ?? ""));
    const last = start > 0 ? keptOf(above).at(-1) : undefined;
    const isAtEnd = start === before.length;
    const next = isAtEnd ? after.length : start < before.length ? keptOf(below)[0] : undefined;
    const ends = [
      last === undefined ? undefined : linesAround(after, [last, last])[1],
      next === undefined ? undefined : linesAround(after, [next, next])[0],
    ];
    return (isBelow ? ends : ends.reverse()).find((place) => place !== undefined);
  }

  /** Whole lines come back as deep as the line above them stands by now. */
  #indent(text: string, offset: number, place: number): string {
    const isBelow = text.startsWith("\n") && isLineEnd(this.#before, offset);
    const isLines = isWord(text) && (isBelow || (text.endsWith("\n") && isLineEnd(this.#before, offset - 1)));
    const lineAbove = (all: string, end: number) => all.slice(0, end).trimEnd().split("\n").at(-1) ?? "";
    const [own, other] = [lineAbove(this.#before, offset), lineAbove(this.#after, place)];
    const [from, to] = [indentOf(own), indentOf(other)];
    if (!isLines || from === to || own.trim() !== other.trim()) return text;
    if (to.startsWith(from)) return text.replace(/^(?=[^\S\n]*\S)/gm, to.slice(from.length));
    const less = from.startsWith(to) ? from.length - to.length : 0;
    return text.replace(/^[^\S\n]+/gm, (blanks) => blanks.slice(Math.min(less, blanks.length)));
  }

  /** The lines around a range, where others have only changed signs and blanks in them, as formatters do. */
  findFormatted(range: Range): { before: Range; after: Range } | null {
    const [before, after] = [this.#before, this.#after];
    let lines = linesAround(before, range);
    // One line may have become several, and the other way round.
    for (let tries = 0; tries < 10; tries++) {
      const kept = this.#places.keptFrom(...lines).filter((place) => isWord(after[place] ?? ""));
      const [first, last] = [kept[0], kept.at(-1)];
      if (first === undefined || last === undefined) return null;
      const others = this.#withSigns(linesAround(after, [first, last]), lines);
      const origins = [];
      for (let place = others[0]; place < others[1]; place++)
        if (isWord(after[place] ?? "")) origins.push(this.#places.originOf(place));
      const [start, end] = linesAround(before, [origins[0] ?? 0, origins.at(-1) ?? 0]);
      if (origins.includes(-1)) return null;
      if (start >= lines[0] && end <= lines[1])
        return isFormatted(before.slice(...lines), after.slice(...others))
          ? { before: lines, after: others }
          : null;
      lines = [Math.min(start, lines[0]), Math.max(end, lines[1])];
    }
    return null;
  }

  /** With the lines above and below that hold nothing but signs, and belong to these. */
  #withSigns([start, end]: Range, own: Range): Range {
    const after = this.#after;
    const isOnlySigns = (line: Range) => {
      const text = after.slice(...line);
      return text.trim() !== "" && !isWord(text);
    };
    const isFromElsewhere = ([from, to]: Range) => {
      for (let place = from; place < to; place++) {
        const origin = this.#places.originOf(place);
        if (origin >= 0 && (origin < own[0] || own[1] <= origin)) return true;
      }
      return false;
    };
    const bracketsIn = (text: string) => text.match(/[)\]}]/g) ?? [];
    const brackets = bracketsIn(this.#before.slice(...own));
    let [from, to] = [start, end];
    for (;;) {
      const above = linesAround(after, [from - 1, from - 1]);
      const below = linesAround(after, [to, to]);
      // One bracket in a line of its own looks like the next one.
      const closing = bracketsIn(after.slice(...below));
      const closed = bracketsIn(after.slice(from, to));
      const isOpen = (bracket: string) =>
        brackets.filter((one) => one === bracket).length > closed.filter((one) => one === bracket).length;
      const isOwn = closing.length > 0 ? closing.every(isOpen) : !isFromElsewhere(below);
      if (to < after.length && isOnlySigns(below) && isOwn) to = below[1];
      else if (from > 0 && isOnlySigns(above) && !isFromElsewhere(above)) from = above[0];
      else return [from, to];
    }
  }

  /** As the lines were for the user, with the edits in them, but indented as they are by now. */
  fitFormatted({ before, after }: { before: Range; after: Range }, edits: readonly TextEdit[]): TextEdit {
    const [own, old] = [this.#before.slice(...before), this.#after.slice(...after)];
    const shifted = edits.map((edit) => ({ ...edit, offset: edit.offset - before[0] }));
    const [from, to] = [indentOf(own), indentOf(old)];
    const text = applyTo(own, shifted)
      .split("\n")
      .map((line) => (line.startsWith(from) && line !== from ? to + line.slice(from.length) : line))
      .join("\n");
    return { offset: after[0], old, text };
  }

  /** "gone": others have done the same. "changed": they have changed these very words. */
  fit({ offset, old, text }: TextEdit): TextEdit | "gone" | "changed" {
    if (!old) return this.#insert(offset, text);
    const range = this.#findWords(offset, old);
    if (range === "gone") return text ? "changed" : range;
    if (range === "changed") return range;
    const now = this.#after.slice(...range);
    // Other words come in the place of these, and would bring their old signs back.
    return text && !isFormatted(old, now) ? "changed" : { offset: range[0], old: now, text };
  }

  /** Whether it takes out the end of a line behind which others have written. */
  joins({ offset, old, text }: TextEdit): boolean {
    let same = 0;
    while (same < text.length && old[same] === text[same]) same++;
    const gone = old.slice(same);
    if (same < text.length || !gone.includes("\n") || gone.trim()) return false;
    const after = this.#after;
    const [start, end] = [offset + same, offset + old.length];
    const next = end + indentOf(after.slice(end)).length;
    const isBehind = after.slice(linesAround(after, [start, start])[0], start).trim() !== "";
    return isBehind && !isLineEnd(after, next) && this.#places.originOf(next) === -1;
  }

  /** Whether others have done the same. */
  isThere(edit: TextEdit): boolean {
    return this.#isWritten(edit) || this.#isIn(edit);
  }

  /** The lines stand there as they would with the edit, and no longer as they were. */
  #isIn(edit: TextEdit): boolean {
    const [before, after] = [this.#before, this.#after];
    const lines = linesAround(before, [edit.offset, edit.offset + edit.old.length]);
    const own = before.slice(...lines);
    const edited = applyTo(own, [{ ...edit, offset: edit.offset - lines[0] }]);
    const [first = this.#places.placeOf(lines[0])] = this.#places.keptFrom(...lines);
    const [start] = linesAround(after, [first, first]);
    const end = start + edited.length;
    const isEnd = end === after.length ? lines[1] === before.length : this.#places.originOf(end) === lines[1];
    return edited.trim() !== "" && isEnd && after.startsWith(edited, start) && !after.startsWith(own, start);
  }

  /** The same lines of words. A line may be told as beginning with its end. */
  #isWritten({ offset, old, text }: TextEdit): boolean {
    const own = linesOf(text);
    if (old || own.length === 0) return false;
    const places = /^\n|\n$/.test(text) ? [offset - 1, offset, offset + 1] : [offset];
    const others = places.flatMap((place) => linesOf(this.#places.gapAt(place)));
    return own.every((line) => others.some((other) => other.includes(line)));
  }

  #insert(offset: number, text: string): TextEdit | "changed" {
    const [before, after] = [this.#before, this.#after];
    const isBelow = text.startsWith("\n") && isLineEnd(before, offset);
    const isAbove = !isBelow && text.endsWith("\n") && isLineEnd(before, offset - 1);
    const line = linesAround(before, [offset, offset]);
    const kept = this.#places.keptFrom(...line).filter((place) => isWord(after[place] ?? ""));
    // What belongs into a line needs that there.
    const isInLine = !isAbove && !isBelow && isWord(before.slice(...line));
    const isAtEnd = this.#followsLines && isLineEnd(before, offset) && this.#isRewritten(line);
    if (isInLine && kept.length === 0 && !isAtEnd) return "changed";
    if (this.#places.isInChangedWord(offset) || this.#isPartOfChangedWord(offset, text)) return "changed";
    const place = this.#places.placeOf(offset);
    const end = after.indexOf("\n", place);
    // Whole lines stay whole, and come between others.
    if (isBelow) return { offset: end === -1 ? after.length : end, old: "", text };
    return { offset: isAbove ? after.lastIndexOf("\n", place - 1) + 1 : place, old: "", text };
  }

  #isPartOfChangedWord(offset: number, text: string): boolean {
    const isPart = (letter: string | undefined, place: number) =>
      isWord(letter ?? "") &&
      isWord(this.#before[place] ?? "") &&
      this.#places.keptFrom(place, place + 1).length === 0;
    return isPart(text[0], offset - 1) || isPart(text.at(-1), offset);
  }

  /** Whether one line stands in its place, between the same ones. */
  #isRewritten([start, end]: Range): boolean {
    const [last] = start > 0 ? this.#places.keptFrom(start - 1, start) : [-1];
    const [next] = end < this.#before.length ? this.#places.keptFrom(end, end + 1) : [this.#after.length];
    const line = last === undefined || next === undefined ? "" : this.#after.slice(last + 1, next);
    return isWord(line) && !line.slice(0, -1).includes("\n");
  }

  /** Where others have written into the same lines: his words, with none of theirs among them. */
  #findWords(offset: number, old: string): Range | "gone" | "changed" {
    const after = this.#after;
    const isOwn = (place: number) => {
      const origin = this.#places.originOf(place);
      return offset <= origin && origin < offset + old.length;
    };
    const kept = this.#places.keptFrom(offset, offset + old.length);
    const words = kept.filter((place) => isWord(after[place] ?? ""));
    const [first, last] = [words[0], words.at(-1)];
    // Signs say nothing without what stands beside them.
    if (first === undefined || last === undefined)
      return isWord(old) || kept.length === 0 ? "gone" : "changed";
    if (!this.#isLinewise(offset, old)) return "changed";
    for (let place = first; place < last; place++)
      if (isWord(after[place] ?? "") && !isOwn(place)) return "changed";

    // What he has typed beside them: its signs, and blanks that are there still.
    const [from = 0, to = 0] = [first, last].map((place) => this.#places.originOf(place) - offset);
    let lead = /[^\p{L}\p{N}_]*$/u.exec(old.slice(0, from))?.[0] ?? "";
    let trail = /^[^\p{L}\p{N}_]*/u.exec(old.slice(to + 1))?.[0] ?? "";
    let [start, end] = [first, last + 1];
    for (; lead && after[start - 1] === lead.at(-1); lead = lead.slice(0, -1)) start--;
    for (; trail && after[end] === trail[0]; trail = trail.slice(1)) end++;
    // A word to which others have put something is another one.
    const isPart = (one: string | undefined, other: string | undefined) =>
      /\S/.test(one ?? "") && /\S/.test(other ?? "");
    const isJoined = (place: number) =>
      isPart(after[place - 1], after[place]) &&
      (this.#places.originOf(place - 1) === -1 || this.#places.originOf(place) === -1);
    if (isJoined(start) || isJoined(end)) return "changed";
    // Others' words in a line need its end.
    const isCut = isLineEnd(after, start) && start < first && !isLineEnd(after, end);
    return [isCut ? start + 1 : start, end];
  }

  /** Whether others have taken away whole lines of it only, if any. */
  #isLinewise(offset: number, text: string): boolean {
    let start = offset;
    return text.split("\n").every((line) => {
      const kept = this.#places.keptFrom(start, start + line.length);
      start += line.length + 1;
      const words = kept.filter((place) => isWord(this.#after[place] ?? ""));
      return words.length === 0 || words.length === line.split("").filter(isWord).length;
    });
  }
}

export const BRACKETS = ["()", "[]", "{}"].map((pair) => pair.split("") as [string, string]);
/** How many of each pair stay open. */
export const openIn = (text: string, pairs = BRACKETS): string =>
  pairs.map(([open, close]) => text.split(open).length - text.split(close).length).join();

/**
 * The same edits in a later text, which others have written in meanwhile, without those that they have made as well. null: they
 * have changed the words that these are about. `followsLines`: what stood behind a line also goes behind another one that others have
 * put in its place. `isPartial`: each may do without the others.
 */
export function fitEdits(
  edits: readonly TextEdit[],
  before: string,
  after: string,
  { followsLines = true, isPartial = false } = {},
): TextEdit[] | null {
  const fitting = new Fitting(before, after, followsLines);
  const fitted: { edit: TextEdit; from: readonly TextEdit[] }[] = [];
  const rest = [...edits];
  const left: TextEdit[] = [];
  for (let edit = rest.shift(); edit; edit = rest.shift()) {
    if (fitting.isThere(edit)) continue;
    const untouched = fitting.fitLines(edit) ?? fitting.fitUntouched(edit) ?? fitting.fitFirstSigns(edit);
    if (untouched === "gone") continue;
    if (untouched) {
      fitted.push({ edit: untouched, from: [edit] });
      continue;
    }
    let from = [edit];
    let lines = fitting.findFormatted([edit.offset, edit.offset + edit.old.length]);
    // All that happens in these lines does so together.
    while (lines && fitted.at(-1)?.from.some(({ offset }) => offset >= (lines?.before[0] ?? 0)))
      from = [...(fitted.pop()?.from ?? []), ...from];
    while (lines && rest[0] && rest[0].offset < lines.before[1]) {
      const next = rest.shift() as TextEdit;
      from.push(next);
      lines = fitting.findFormatted([
        lines.before[0],
        Math.max(lines.before[1], next.offset + next.old.length),
      ]);
    }
    const found = lines
      ? fitting.fitFormatted(lines, from)
      : from.length === 1
        ? fitting.fit(edit)
        : "changed";
    if (found === "gone") continue;
    if (found === "changed" && !isPartial) return null;
    if (found === "changed") left.push(...from);
    else fitted.push({ edit: found, from });
  }
  // One of a pair mustn't stay without the other.
  const [olds, news] = [left.map(({ old }) => old).join(""), left.map(({ text }) => text).join("")];
  if (openIn(olds) !== openIn(news)) return null;
  const found = fitted.map(({ edit }) => edit);
  const isApart = found.every(({ offset }, index) => {
    const last = found[index - 1];
    return !last || last.offset + last.old.length <= offset;
  });
  return isApart && !found.some((edit) => fitting.joins(edit)) ? found : null;
}
