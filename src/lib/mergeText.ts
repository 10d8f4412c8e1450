/**
 * Tells apart what several writers did to one text, from the text as it was before and after each of them. `null` stands
 * for no file.
 */
import { type Hunk, hunksBetween } from "./lineHunks.ts";

export type FileText = string | null;

export interface TextStep {
  text: FileText;
  /** It is to be in the result. */
  isWanted: boolean;
}

export interface MergedText {
  text: FileText;
  /** A wanted step is too close to an unwanted one to tell them apart: it isn't in the text. */
  clashes: boolean;
}

/** A line of a text that several writers have made, one step after the other. */
interface Line {
  text: string;
  /** In the text that all steps together have made so far. */
  isThere: boolean;
  /** In the text that the wanted steps alone would have made. */
  isWanted: boolean;
}

/** Whether a text has a line only once, and the next one no more often. */
type IsUnique = (line: string) => boolean;

/**
 * Whether what a wanted step did between these lines has a sure place without the unwanted steps: on both sides, a line
 * that the text has only once must come before anything of theirs. Alike lines may belong to another place. The outermost
 * lines that the step has replaced tell the place as well.
 */
function isApart(lines: readonly Line[], top: number, bottom: number, isUnique: IsUnique): boolean {
  const isSure = (from: number, step: 1 | -1) => {
    for (let at = from; lines[at]; at += step) {
      const { isThere, isWanted, text } = lines[at] as Line;
      if (isThere !== isWanted) return false;
      if (isThere && isUnique(text)) return true;
    }
    return true;
  };
  const [above, below] = top < bottom ? [top, bottom - 1] : [top - 1, bottom];
  return isSure(above, -1) && isSure(below, 1);
}

const isSameText = (lines: readonly Line[], texts: readonly string[]) =>
  lines.length === texts.length && lines.every(({ text }, index) => text === texts[index]);

/** Answers false where the step can't be told from unwanted ones. `places`: where the lines of the text stand. */
function applyHunk(
  lines: Line[],
  { start, end, lines: added }: Hunk,
  places: readonly number[],
  isWanted: boolean,
  isUnique: IsUnique,
): boolean {
  const top = start > 0 ? (places[start - 1] as number) + 1 : 0;
  const bottom = places[end] ?? lines.length;
  const between = lines.slice(top, bottom);
  const wanted = between.filter((line) => line.isWanted);
  // Somebody has undone the unwanted step.
  if (isWanted && isSameText(wanted, added) && !wanted.every(({ isThere }) => isThere)) {
    lines.splice(top, bottom - top, ...wanted.map((line) => ({ ...line, isThere: true })));
    return true;
  }
  const isOnlyTheirs = between.length > 0 && between.every((line) => !line.isWanted);
  const isClear =
    !isWanted ||
    (added.length === 0 && isOnlyTheirs) ||
    (between.every((line) => line.isThere === line.isWanted) && isApart(lines, top, bottom, isUnique));
  const counts = isWanted && isClear;
  const left = between.map((line) => ({
    ...line,
    isThere: false,
    isWanted: line.isWanted && !counts,
  }));
  const news = added.map((text) => ({ text, isThere: true, isWanted: counts }));
  lines.splice(top, bottom - top, ...left, ...news);
  return isClear;
}

/** Lines of an unwanted step that go in one place and come in another would stay as those of the wanted one. */
function movesOthers(lines: readonly Line[], hunks: readonly Hunk[], places: readonly number[]): boolean {
  const removed = hunks.flatMap(({ start, end }) =>
    places.slice(start, end).map((place) => lines[place] as Line),
  );
  const theirs = new Set(removed.flatMap(({ isWanted, text }) => (isWanted || !text.trim() ? [] : [text])));
  return theirs.size > 0 && hunks.some((hunk) => hunk.lines.some((line) => theirs.has(line)));
}

const linesOf = (text: FileText): string[] => text?.split("\n") ?? [];

function onceIn(before: readonly string[], after: readonly string[]): IsUnique {
  const counts = new Map<string, number>();
  for (const line of before) counts.set(line, (counts.get(line) ?? 0) + 1);
  for (const line of after) counts.set(line, (counts.get(line) ?? 0) + 1000);
  return (line) => [1, 1001].includes(counts.get(line) ?? 0);
}

/** What only the wanted steps make of the first text. Each step begins with the text that the last one has made. */
export function textWithSteps(first: FileText, steps: readonly TextStep[]): MergedText {
  let lines = linesOf(first).map((text): Line => ({ text, isThere: true, isWanted: true }));
  let before = first;
  let exists = first !== null;
  let clashes = false;
  for (const { text, isWanted } of steps) {
    if (text === before) continue;
    const [old, next] = [linesOf(before), linesOf(text)];
    if (isWanted && (text === null || before === null)) exists = text !== null;
    if (isWanted && text === null) lines = [];
    else {
      const places = lines.flatMap(({ isThere }, place) => (isThere ? [place] : []));
      const isUnique = onceIn(old, next);
      const hunks = hunksBetween(old, next);
      if (isWanted && movesOthers(lines, hunks, places)) clashes = true;
      for (const hunk of hunks.toReversed())
        if (!applyHunk(lines, hunk, places, isWanted, isUnique)) clashes = true;
    }
    before = text;
  }
  const left = lines.flatMap(({ isWanted, text }) => (isWanted ? [text] : []));
  return exists ? { text: left.join("\n"), clashes } : { text: null, clashes: clashes || left.length > 0 };
}

/** Takes the way from `from` to `to` in a text that others have changed since it was `from`. */
export function mergeText(now: FileText, from: FileText, to: FileText): MergedText {
  if (now === from || now === to) return { text: to, clashes: false };
  return textWithSteps(now, [
    { text: from, isWanted: false },
    { text: to, isWanted: true },
  ]);
}
