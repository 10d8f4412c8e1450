/** Which lines of a text, of all that several have written since the last commit, are one writer's own. */
import { type Hunk, hunksBetween } from "../../src/lib/lineHunks.ts";
import type { FileText, MergedText } from "../../src/lib/mergeText.ts";
import type { Change } from "./history.ts";

/**
 * "before": others, before the writer first came. Against a later commit, that is also what the writer had yet to do.
 * "unclear": can't be told from what another did in the same place.
 */
type Writer = "own" | "others" | "before" | "unclear";

interface Line {
  text: string;
  isCommitted: boolean;
  /** Lines that are gone keep their place: somebody may bring them back. */
  isThere: boolean;
  /** Who has removed a committed line, or written another. */
  by: Writer;
  /** An undo has brought it: whoever replaces it corrects nobody. */
  isBack?: boolean | undefined;
}

/** What a writer has put in place of other lines. */
interface Step {
  writer: Writer;
  removed: readonly Line[];
  added: readonly string[];
  /** Whose the added lines are. */
  by: Writer;
  isUndo?: boolean | undefined;
}

type IsUnique = (text: string) => boolean;

const linesOf = (text: FileText): string[] => text?.split("\n") ?? [];

/** Of lines with words: brackets and the like are everywhere. */
function countsOf(texts: readonly string[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const text of texts) if (/\w/.test(text)) counts.set(text, (counts.get(text) ?? 0) + 1);
  return counts;
}

/** What others correct in somebody's lines, before they are committed, is still that work. */
function authorOf({ writer, removed }: Omit<Step, "by">, isUnique: IsUnique): Writer {
  const authors = new Set(removed.flatMap(({ isCommitted, by }) => (isCommitted ? [] : by)));
  if (writer === "before") return writer;
  if (writer === "own") return [...authors].every((by) => by === "own") ? "own" : "unclear";
  if (!authors.has("own") && !authors.has("unclear")) return writer;
  const isCorrection = removed.every(
    ({ isCommitted, by, isBack }) => !isCommitted && by === "own" && !isBack,
  );
  return isCorrection && removed.some(({ text }) => isUnique(text)) ? "own" : "unclear";
}

/**
 * Whether a place is sure on one side: nobody else has changed anything up to the next line that the text has only once.
 * Alike lines may belong to another place. `side`: the nearest line is the last.
 */
function isSure(side: readonly Line[], writer: Writer, isUnique: IsUnique): boolean {
  let [isNext, isChanged] = [true, false];
  for (let at = side.length - 1; at >= 0; at--) {
    const { text, isThere, isCommitted, by } = side[at] as Line;
    if (isThere && isNext && isUnique(text)) return true;
    if (isThere !== isCommitted && by !== writer) isChanged = true;
    if (isThere && isUnique(text)) return !isChanged;
    if (isThere) isNext = false;
  }
  return !isChanged;
}

/** Whether the lines on one side are the writer's own up to one that the text has only once. `side`: the nearest is the last. */
function isWithinOwn(side: readonly Line[], isUnique: IsUnique): boolean {
  const end = side.findLast(
    ({ text, isThere, isCommitted, by }) => isThere && (isCommitted || by !== "own" || isUnique(text)),
  );
  return end !== undefined && !end.isCommitted && end.by === "own";
}

/**
 * Whether it makes no difference which of several alike lines a step has touched: it only adds lines, or replaces such as
 * were there once, or each line by another. `isMark`: tells those that were there once and are no longer.
 */
function isPlain(
  lines: readonly Line[],
  old: readonly string[],
  hunks: readonly Hunk[],
  isMark: IsUnique,
): boolean {
  const gone = new Set(lines.flatMap(({ isThere, text }) => (isThere ? [] : text)));
  const bringsBack = hunks.some((hunk) => hunk.lines.some((text) => gone.has(text)));
  const edges = hunks.flatMap(({ start, end }) => (start < end ? [old[start], old[end - 1]] : []));
  const isLineByLine = hunks.every(({ start, end, lines: added }) => end - start === added.length);
  return !bringsBack && (edges.every((text = "") => isMark(text)) || isLineByLine);
}

/** Puts a step's lines between others. Those that were there once, and are back, keep their place. */
function addLines(
  between: Line[],
  { writer, removed, added, by, isUndo }: Step,
  movedFrom: ReadonlyMap<string, Writer>,
  isUnique: IsUnique,
): void {
  const gone = between.filter(({ isThere }) => !isThere);
  const hunks = hunksBetween(
    gone.map(({ text }) => text),
    added,
  );
  const back = gone.filter((_, index) => !hunks.some(({ start, end }) => index >= start && index < end));
  const hasNews = hunks.some(({ lines }) => lines.length > 0);
  // Only an alike line of something new may have come where another has removed one.
  const others = back.filter((line) => line.isCommitted && line.by !== writer);
  const isKnown = others.every((line) => line.by === "before") && others.some(({ text }) => isUnique(text));
  const isUnclear = by === "unclear" || (others.length > 0 && !isKnown);
  // What the last commit has replaced as well is nobody's unfinished line.
  if (isKnown && writer === "own")
    for (const line of removed) if (!line.isCommitted && line.by === "before") line.by = writer;
  const authorOfLine = (text: string) => (isUnclear ? "unclear" : (movedFrom.get(text) ?? by));
  for (const line of back) {
    line.isThere = true;
    line.isBack = isUndo;
    if (hasNews && (isUnclear || !line.isCommitted)) line.by = authorOfLine(line.text);
  }
  for (const { start, end, lines } of hunks.toReversed()) {
    const [last, next] = [gone[start - 1], gone[end]];
    const top = last ? between.indexOf(last) + 1 : 0;
    const bottom = next ? between.indexOf(next) : between.length;
    const replaced = between.slice(top, bottom).filter((line) => removed.includes(line));
    const news = lines.map((text): Line => {
      return { text, isCommitted: false, isThere: true, by: authorOfLine(text), isBack: isUndo };
    });
    const isLineByLine = replaced.length === news.length;
    for (const [index, line] of news.entries()) {
      const above = isLineByLine ? replaced[index] : (news[index - 1] ?? replaced.at(-1));
      between.splice(above ? between.indexOf(above) + 1 : top, 0, line);
    }
  }
}

/**
 * Takes from one side of a place what the last commit has there, and the writer had yet to do: nothing tells on which side
 * of others' lines it comes.
 */
function takeToCome(side: Line[], added: readonly string[]): Line[] {
  const isToCome = (line: Line) =>
    line.isCommitted && !line.isThere && line.by === "before" && added.includes(line.text);
  let from = side.length;
  while (from > 0 && (!side[from - 1]?.isCommitted || isToCome(side[from - 1] as Line))) from--;
  const beside = side.splice(from);
  for (const line of beside) if (!isToCome(line)) side.push(line);
  return beside.filter(isToCome);
}

/** Takes the lines behind one, or all, in their order. */
function takeBehind(lines: Line[], above: Line | undefined): Line[] {
  let from = lines.length;
  while (from > 0 && lines[from - 1] !== above) from--;
  return lines.splice(from);
}

/**
 * Brackets and blank lines belong to what stands above them: where that was replaced, so were they, though they look the
 * same.
 */
function withBrackets(hunks: readonly Hunk[], old: readonly string[]): Hunk[] {
  const whole: Hunk[] = [];
  for (const [index, hunk] of hunks.entries()) {
    const above = whole.at(-1)?.end === hunk.start ? whole.pop() : undefined;
    const start = above?.start ?? hunk.start;
    const lines = [...(above?.lines ?? []), ...hunk.lines];
    const next = hunks[index + 1]?.start ?? old.length;
    let { end } = hunk;
    if (start < end && lines.length > 0) while (end < next && !/\w/.test(old[end] ?? "")) end++;
    whole.push({ start, end, lines: [...lines, ...old.slice(hunk.end, end)] });
  }
  return whole;
}

/** Notes what a writer has made of the text. */
function write(lines: Line[], next: readonly string[], writer: Writer, isUndo?: boolean): void {
  const present = lines.filter(({ isThere }) => isThere);
  const old = present.map(({ text }) => text);
  const differing = hunksBetween(old, next);
  // Against a later commit, others' unfinished blocks stand where the writer's own are by now.
  const hunks = writer === "before" ? withBrackets(differing, old) : differing;
  const [before, after] = [countsOf(old), countsOf(next)];
  const isUnique: IsUnique = (text) => before.get(text) === 1 && after.get(text) === 1;
  const wasUnique: IsUnique = (text) => before.get(text) === 1;
  const isMark: IsUnique = (text) => wasUnique(text) && !after.has(text);
  const isOthersPlain = writer !== "own" && isPlain(lines, old, hunks, isMark);
  // Whoever moves a line hasn't written it.
  const movedFrom = new Map(
    hunks
      .flatMap(({ start, end }) => present.slice(start, end))
      .flatMap(({ text, isCommitted, by }) => (!isCommitted && isUnique(text) ? [[text, by]] : [])),
  );
  // What lies below the place, the nearest line last.
  const rest: Line[] = [];
  const putBelow = (some: readonly Line[]) => {
    for (const line of some.toReversed()) rest.push(line);
  };
  for (const { start, end, lines: added } of hunks.toReversed()) {
    const [above, below] = [present[start - 1], present[end]];
    if (below) {
      putBelow(takeBehind(lines, below));
      putBelow(lines.splice(-1));
    }
    let between = takeBehind(lines, above);
    const removed = present.slice(start, end);
    const isSureBeside = (line: Line | undefined, side: readonly Line[]) =>
      (line && isMark(line.text)) || isSure(side, writer, isUnique);
    const isClear = isOthersPlain || (isSureBeside(removed[0], lines) && isSureBeside(removed.at(-1), rest));
    const isAmongOwn = isOthersPlain && [lines, rest].some((side) => isWithinOwn(side, wasUnique));
    const step = { writer, removed, added };
    const by = isClear ? authorOf(step, (text) => isAmongOwn || wasUnique(text)) : "unclear";
    if (writer === "own")
      between = [...takeToCome(lines, added), ...between, ...takeToCome(rest, added).reverse()];
    addLines(between, { ...step, by, isUndo }, movedFrom, (text) => after.get(text) === 1);
    for (const line of removed) {
      line.isThere = false;
      if (line.isCommitted) line.by = writer;
    }
    putBelow(between);
  }
  for (const line of rest.reverse()) lines.push(line);
}

/**
 * The committed lines, with the writer's own between those that have stayed. Where something is unclear, all stays up to the
 * next line that is there only once.
 */
function ownLines(lines: readonly Line[]): { texts: string[]; clashes: boolean } {
  const counts = countsOf(lines.map(({ text }) => text));
  const texts: string[] = [];
  let clashes = false;
  let place: Line[] = [];
  const endPlace = () => {
    const isClear = place.every(({ by }) => by !== "unclear");
    if (!isClear && place.some(({ isCommitted, isThere }) => isCommitted !== isThere)) clashes = true;
    for (const { text, by, isCommitted, isThere } of place) {
      const isOwn = isClear && by === "own";
      if (isCommitted ? isThere || !isOwn : isThere && isOwn) texts.push(text);
    }
    place = [];
  };
  for (const line of lines) {
    place.push(line);
    const { isCommitted, isThere, by, text } = line;
    if (isCommitted && isThere && by !== "unclear" && counts.get(text) === 1) endPlace();
  }
  endPlace();
  return { texts, clashes };
}

/**
 * Where lines were moved, and only one of the two places is clear, they would be lost, or there twice. Of alike lines, the
 * writer may have removed some while others have added more.
 */
function isWhole(
  texts: readonly string[],
  committed: readonly string[],
  now: readonly string[],
  changes: readonly Change[],
): boolean {
  const [made, old, next] = [countsOf(texts), countsOf(committed), countsOf(now)];
  const before = countsOf(changes.flatMap((change) => linesOf(change.before)));
  const after = countsOf(changes.flatMap((change) => linesOf(change.after)));
  return [...old.keys(), ...next.keys()].every((text) => {
    const countIn = (counts: ReadonlyMap<string, number>) => counts.get(text) ?? 0;
    const [count, first, last] = [countIn(made), countIn(old), countIn(next)];
    const most = Math.max(first, last);
    const isBetween = count >= Math.min(first, last) && count <= most;
    return isBetween || (most > 1 && count - first === countIn(after) - countIn(before));
  });
}

/**
 * Brackets and blank lines alone don't tell whose they are. They are taken only where the present text differs from the
 * committed one in just the same way: others may have more to come there.
 */
function withoutStray(texts: string[], committed: readonly string[], now: readonly string[]): string[] {
  const places = new Set(hunksBetween(committed, now).map((hunk) => JSON.stringify(hunk)));
  const hunks = hunksBetween(committed, texts);
  const sure = hunks.filter(
    (hunk) =>
      countsOf([...committed.slice(hunk.start, hunk.end), ...hunk.lines]).size > 0 ||
      places.has(JSON.stringify(hunk)),
  );
  if (sure.length === hunks.length) return texts;
  const left = [...committed];
  for (const { start, end, lines } of sure.toReversed()) left.splice(start, end - start, ...lines);
  return left;
}

/**
 * The committed text with one writer's changes as others have left them: what they have corrected is in it as corrected, and
 * what they have taken back isn't. `clashes`: some can't be told from those of others, and aren't in it.
 */
export function withOwnLines(committed: FileText, changes: readonly Change[], now: FileText): MergedText {
  const old = linesOf(committed);
  const lines = old.map((text): Line => ({ text, isCommitted: true, isThere: true, by: "before" }));
  let exists = committed !== null;
  let last = committed;
  for (const [index, { before, after, isUndo }] of changes.entries()) {
    if (before !== last) write(lines, linesOf(before), index === 0 ? "before" : "others");
    write(lines, linesOf(after), "own", isUndo);
    if (before === null || after === null) exists = after !== null;
    last = after;
  }
  write(lines, linesOf(now), "others");
  if (!exists) return { text: null, clashes: now !== null };
  const { texts, clashes } = ownLines(lines);
  const present = linesOf(now);
  if (now === null || !isWhole(texts, old, present, changes)) return { text: committed, clashes: true };
  const sure = withoutStray(texts, old, present);
  return { text: sure.join("\n"), clashes: clashes || sure !== texts };
}
