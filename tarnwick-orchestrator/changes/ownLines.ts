/** Which lines of a text, of all that several have written since the last commit, are one writer's own. */
// All versions of a long file take a while, in which agents and windows would wait.
import { setImmediate as letOthersGoOn } from "node:timers/promises";
import { type Hunk, hunksBetween, hunksFromBelow, sameEnds } from "../../src/lib/lineHunks.ts";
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
  /** What was put in its place. */
  heirs?: readonly Line[];
  /** How the writer had it before others went on below it, which took a comma: theirs isn't committed with it. */
  written?: string;
  /** Others have removed it, and written an alike one: it may be the same. */
  isMoved?: boolean;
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

/** With how often it has each line. */
interface Text {
  lines: readonly string[];
  counts: ReadonlyMap<string, number>;
}

/** What a writer has made of the text before. */
interface Version {
  text: Text;
  writer: Writer;
  isUndo?: boolean | undefined;
}

type IsUnique = (text: string) => boolean;
type Compare = typeof hunksBetween;

const isEnded = (text: string): boolean => text.endsWith("\n");

/** Whoever goes on behind the last line replaces nothing, whether it had an end or not. */
function linesOf(text: FileText): string[] {
  if (!text) return [];
  const end = isEnded(text) ? "" : (/\r?\n/.exec(text)?.[0] ?? "\n");
  return (text + end).split("\n").slice(0, -1);
}
const hasWord = (text: string) => /\w/.test(text);
const differs = ({ isCommitted, isThere }: Line) => isCommitted !== isThere;

/** Of lines with words: brackets and the like are everywhere. */
function countsOf(texts: readonly string[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const text of texts) if (hasWord(text)) counts.set(text, (counts.get(text) ?? 0) + 1);
  return counts;
}

/** Most of a text is as in the last one: it is neither counted nor kept again. */
function readText(text: FileText, last: Text = { lines: [], counts: new Map() }): Text {
  const all = linesOf(text);
  const [top, bottom] = sameEnds(last.lines, all);
  const below = last.lines.length - bottom;
  const news = all.slice(top, all.length - bottom);
  const counts = new Map(last.counts);
  for (const [line, count] of countsOf(last.lines.slice(top, below)))
    counts.set(line, (counts.get(line) ?? 0) - count);
  for (const [line, count] of countsOf(news)) counts.set(line, (counts.get(line) ?? 0) + count);
  return { lines: last.lines.slice(0, top).concat(news, last.lines.slice(below)), counts };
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

/** Puts a step's lines between others. Those that were there once, and are back, keep their place. */
function addLines(
  between: Line[],
  { writer, removed, added, by, isUndo }: Step,
  movedFrom: ReadonlyMap<string, Writer>,
  isUnique: IsUnique,
): void {
  // While another line stands in its place, an alike one beside it is new.
  const isReplaced = ({ heirs = [] }: Line): boolean =>
    heirs.some((heir) => (heir.isThere ? !removed.includes(heir) : isReplaced(heir)));
  const gone = between.filter((line) => !line.isThere && !isReplaced(line));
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
    if (writer !== "before")
      for (const [index, line] of replaced.entries())
        line.heirs = isLineByLine ? news.slice(index, index + 1) : news;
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
    if (start < end && lines.length > 0) while (end < next && !hasWord(old[end] ?? "")) end++;
    whole.push({ start, end, lines: [...lines, ...old.slice(hunk.end, end)] });
  }
  return whole;
}

const wordsOf = (texts: readonly string[]) => texts.join("").replace(/\W/g, "");

/** Whoever goes on below the last entry of a list gives that a comma, and corrects nothing. */
function leaveAddition([last, ...others]: readonly Line[]): void {
  const [same, ...news] = last?.heirs ?? [];
  if (!last || !same || others.length > 0 || !news.some(({ text }) => hasWord(text))) return;
  if (last.isCommitted || same.by !== "own" || wordsOf([last.text]) !== wordsOf([same.text])) return;
  same.written = last.written ?? last.text;
  for (const line of news) line.by = "others";
}

/**
 * A formatter writes the same words in another form. A bracket that has stayed may part what it has made into several places,
 * of which some only add lines: each tells all places that belong to it.
 */
function formattedPlaces(hunks: readonly Hunk[], old: readonly string[]): Map<Hunk, readonly Hunk[]> {
  const places = new Map<Hunk, readonly Hunk[]>();
  let run: Hunk[] = [];
  for (const hunk of hunks) {
    const last = run.at(-1);
    if (last && old.slice(last.end, hunk.start).some(hasWord)) run = [];
    run.push(hunk);
    const words = wordsOf(run.flatMap(({ start, end }) => old.slice(start, end)));
    if (!words || words !== wordsOf(run.flatMap(({ lines }) => lines))) continue;
    for (const place of run) places.set(place, run);
    run = [];
  }
  return places;
}

/** Notes what a writer has made of the text that stood there. */
function write(lines: Line[], last: Text, { text: next, writer, isUndo }: Version, compare: Compare): void {
  const present = lines.filter(({ isThere }) => isThere);
  const old = last.lines;
  const differing = compare(old, next.lines);
  if (differing.length === 0) return;
  // Against a later commit, others' unfinished blocks stand where the writer's own are by now.
  const hunks = writer === "before" ? withBrackets(differing, old) : differing;
  const [before, after] = [last.counts, next.counts];
  const isUnique: IsUnique = (text) => before.get(text) === 1 && after.get(text) === 1;
  const wasUnique: IsUnique = (text) => before.get(text) === 1;
  const isMark: IsUnique = (text) => wasUnique(text) && !after.get(text);
  const alike = new Set(
    hunks.flatMap((hunk) => hunk.lines.filter((text) => hasWord(text) && !isUnique(text))),
  );
  // Whoever moves a line hasn't written it.
  const movedFrom = new Map(
    hunks
      .flatMap(({ start, end }) => present.slice(start, end))
      .flatMap(({ text, isCommitted, by }) => (!isCommitted && isUnique(text) ? [[text, by]] : [])),
  );
  const formatted = writer === "others" ? formattedPlaces(hunks, old) : undefined;
  // What lies below the place, the nearest line last.
  const rest: Line[] = [];
  const putBelow = (some: readonly Line[]) => {
    for (const line of some.toReversed()) rest.push(line);
  };
  for (const hunk of hunks.toReversed()) {
    const { start, end, lines: added } = hunk;
    const [above, below] = [present[start - 1], present[end]];
    if (below) {
      putBelow(takeBehind(lines, below));
      putBelow(lines.splice(-1));
    }
    let between = takeBehind(lines, above);
    const removed = present.slice(start, end);
    const isSureBeside = (line: Line | undefined, side: readonly Line[]) =>
      (line && isMark(line.text)) || isSure(side, writer, isUnique);
    const isBelowOthers = above && !above.isCommitted && above.by !== "own" && !removed[0]?.isCommitted;
    const isClear =
      writer !== "own" ||
      (!isBelowOthers && isSureBeside(removed[0], lines) && isSureBeside(removed.at(-1), rest));
    const isAmongOwn = writer !== "own" && [lines, rest].some((side) => isWithinOwn(side, wasUnique));
    const isInPlace =
      removed.length === added.length && [lines, rest].every((side) => isSure(side, writer, isUnique));
    const isKnown: IsUnique = (text) => isAmongOwn || isInPlace || wasUnique(text);
    const step = { writer, removed, added };
    const corrected = formatted?.get(hunk)?.flatMap((place) => present.slice(place.start, place.end));
    const by = isClear ? authorOf({ ...step, removed: corrected ?? removed }, isKnown) : "unclear";
    if (writer === "own")
      between = [...takeToCome(lines, added), ...between, ...takeToCome(rest, added).reverse()];
    addLines(between, { ...step, by, isUndo }, movedFrom, (text) => after.get(text) === 1);
    if (writer === "others" && !corrected) leaveAddition(removed);
    for (const line of removed) {
      line.isThere = false;
      if (line.isCommitted) line.by = writer;
      else if (writer === "others" && line.by === "own" && alike.has(line.text)) line.isMoved = true;
    }
    putBelow(between);
  }
  for (const line of rest.reverse()) lines.push(line);
}

/** A line of the last commit with what is to stand above it. Behind the last line there is one more place. */
interface Place {
  texts: string[];
  isKept: boolean;
}

/** Brackets and blank lines alone, beside what others have written, don't tell whose they are. */
function isStray(run: readonly Line[]): boolean {
  const changed = run.filter(differs);
  const own = changed.filter(({ by }) => by === "own");
  return own.length > 0 && own.length < changed.length && !own.some(({ text }) => hasWord(text));
}

/**
 * The committed lines, with the writer's own between those that have stayed. Where something is unclear, all stays up to the
 * next line that is there only once.
 */
function ownPlaces(lines: readonly Line[]): { places: Place[]; clashes: boolean } {
  const counts = countsOf(lines.map(({ text }) => text));
  const places: Place[] = [{ texts: [], isKept: true }];
  let clashes = false;
  const add = (run: readonly Line[], isClear: boolean) => {
    for (const line of run) {
      const isIn = isClear && line.by === "own" ? line.isThere : line.isCommitted;
      const place = places.at(-1) as Place;
      if (isIn) place.texts.push(line.written ?? line.text);
      if (!line.isCommitted) continue;
      place.isKept = isIn;
      places.push({ texts: [], isKept: true });
    }
  };
  let runs: Line[][] = [[]];
  const endRuns = () => {
    const isClear = runs.every((run) => run.every(({ by, isMoved }) => by !== "unclear" && !isMoved));
    if (!isClear && runs.some((run) => run.some((line) => differs(line) || line.isMoved))) clashes = true;
    for (const run of runs) {
      const isLeft = isClear && isStray(run);
      if (isLeft) clashes = true;
      add(run, isClear && !isLeft);
    }
    runs = [[]];
  };
  for (const line of lines) {
    runs.at(-1)?.push(line);
    if (!line.isCommitted || !line.isThere) continue;
    if (line.by !== "unclear" && counts.get(line.text) === 1) endRuns();
    else runs.push([]);
  }
  endRuns();
  return { places, clashes };
}

/**
 * Where lines were moved, and only one of the two places is clear, they would be lost, or there twice. Of alike lines, the
 * writer may have removed some while others have added more.
 */
function halfMoved(texts: readonly string[], committed: Text, versions: readonly Version[]): string[] {
  const made = countsOf(texts);
  const countIn = (counts: ReadonlyMap<string, number>, text: string) => counts.get(text) ?? 0;
  const [old, next] = [committed.counts, versions.at(-1)?.text.counts ?? committed.counts];
  const addedByOwn = (text: string) =>
    versions.reduce((sum, version, index) => {
      if (version.writer !== "own") return sum;
      const last = versions[index - 1]?.text ?? committed;
      return sum + countIn(version.text.counts, text) - countIn(last.counts, text);
    }, 0);
  return [...new Set([...old.keys(), ...next.keys()])].filter((text) => {
    const [count, first, last] = [countIn(made, text), countIn(old, text), countIn(next, text)];
    const most = Math.max(first, last);
    const isBetween = count >= Math.min(first, last) && count <= most;
    return !isBetween && (most === 1 || count - first !== addedByOwn(text));
  });
}

/** All that was written since the last commit, in its order. */
async function versionsOf(
  committed: Text,
  first: FileText,
  changes: readonly Change[],
  now: FileText,
): Promise<Version[]> {
  const written: (Omit<Version, "text"> & { text: FileText })[] = [];
  let last = first;
  const add = (text: FileText, writer: Writer, isUndo?: boolean) => {
    if (text !== last) written.push({ text, writer, isUndo });
    last = text;
  };
  for (const [index, { before, after, isUndo }] of changes.entries()) {
    add(before, index === 0 ? "before" : "others");
    add(after, "own", isUndo);
  }
  add(now, "others");
  const versions: Version[] = [];
  for (const { text, ...version } of written) {
    versions.push({ ...version, text: readText(text, versions.at(-1)?.text ?? committed) });
    await letOthersGoOn();
  }
  return versions;
}

/** What one way to compare the texts makes of them. */
async function readPlaces(
  committed: Text,
  versions: readonly Version[],
  compare: Compare,
  unclear: ReadonlySet<string>,
): Promise<{ places: Place[]; clashes: boolean }> {
  const lines = committed.lines.map(
    (text): Line => ({ text, isCommitted: true, isThere: true, by: "before" }),
  );
  for (const [index, version] of versions.entries()) {
    write(lines, versions[index - 1]?.text ?? committed, version, compare);
    await letOthersGoOn();
  }
  for (const line of lines) if (unclear.has(line.text)) line.isMoved = true;
  return ownPlaces(lines);
}

/** Alike lines allow several places. Only what is the same from above and from below is sure. */
function surePlaces(
  { lines: committed, counts: committedCounts }: Text,
  above: readonly Place[],
  below: readonly Place[],
): { texts: string[]; clashes: boolean } {
  const allOf = (places: readonly Place[]) => countsOf(places.flatMap((place) => place.texts));
  const counts = [committedCounts, allOf(above), allOf(below)];
  const texts: string[] = [];
  let clashes = false;
  let from = 0;
  for (let at = 0; at <= committed.length; at++) {
    const isUnique = counts.every((count) => count.get(committed[at] ?? "") === 1);
    const isMark = above[at]?.isKept && below[at]?.isKept && isUnique;
    if (!isMark && at < committed.length) continue;
    const textsOf = (places: readonly Place[]) => places.slice(from, at + 1).flatMap((place) => place.texts);
    const [one, other] = [textsOf(above), textsOf(below)];
    const isSame = one.join("\n") === other.join("\n");
    if (!isSame) clashes = true;
    for (const text of isSame ? one : committed.slice(from, at + 1)) texts.push(text);
    from = at + 1;
  }
  return { texts, clashes };
}

/**
 * The last line has an end, or none, as it is committed. Where that is the writer's doing, it is as now, or as the writer had
 * it before others went on below.
 */
function textOf(
  lines: readonly string[],
  committed: FileText,
  changes: readonly Change[],
  now: string,
): string {
  const text = lines.map((line) => `${line}\n`).join("");
  const last = lines.at(-1);
  const isOwn =
    last !== linesOf(committed).at(-1) ||
    changes.some(({ before, after }) => before && after && isEnded(before) !== isEnded(after));
  const own = last === linesOf(now).at(-1) ? now : changes.at(-1)?.after;
  return isEnded((isOwn ? own : committed) ?? "") ? text : text.replace(/\r?\n$/, "");
}

/**
 * The committed text with one writer's changes as others have left them: what they have corrected is in it as corrected, and
 * what they have taken back isn't. `clashes`: some can't be told from those of others, and aren't in it.
 */
export async function withOwnLines(
  committed: FileText,
  changes: readonly Change[],
  now: FileText,
): Promise<MergedText> {
  const born = changes.findLast(({ before, after }) => before === null || after === null);
  if ((born ? born.after : committed) === null) return { text: null, clashes: now !== null };
  if (now === null) return { text: committed, clashes: true };
  const old = readText(committed);
  const versions = await versionsOf(old, committed, changes, now);
  const unclear = new Set<string>();
  for (;;) {
    const above = await readPlaces(old, versions, hunksBetween, unclear);
    const below = await readPlaces(old, versions, hunksFromBelow, unclear);
    const { texts, clashes } = surePlaces(old, above.places, below.places);
    const moved = halfMoved(texts, old, versions);
    const made = textOf(texts, committed, changes, now);
    // A new file in which no line is sure stays out: it never was empty.
    if (committed === null && made === "" && now !== "") return { text: null, clashes: true };
    if (moved.length === 0) return { text: made, clashes: clashes || above.clashes || below.clashes };
    if (moved.every((text) => unclear.has(text))) return { text: committed, clashes: true };
    for (const text of moved) unclear.add(text);
  }
}
