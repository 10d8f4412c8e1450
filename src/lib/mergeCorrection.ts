/** What others have made of a writer's own lines since: corrected, rewritten, removed or taken back. */
import type { Hunk } from "./lineHunks.ts";

/** A line of a text that several writers have made, one step after the other. */
export interface Line {
  text: string;
  /** In the text that all steps together have made so far. */
  isThere: boolean;
  /** In the text that the wanted steps alone would have made. */
  isWanted: boolean;
  /** A wanted step wrote it. */
  isOwn?: boolean;
  /** Of the first text, and removed by a wanted step. */
  isTaken?: boolean;
}

/** Whether a text has a line only once. */
export type IsUnique = (line: string) => boolean;

/** Whether the next line is one's own, and whose those are that can be mistaken for it. */
function neighbours(lines: readonly Line[], from: number, step: 1 | -1, isUnique: IsUnique) {
  const last = lines.findLast(({ isThere }) => isThere);
  const next: boolean[] = [];
  for (let at = from; lines[at]; at += step) {
    const line = lines[at] as Line;
    if (!line.isThere) continue;
    // What ends the last line is no line.
    const isOwn = Boolean(line.isOwn && (line !== last || line.text));
    if (isUnique(line.text)) return { isOwn: next[0] ?? isOwn, alike: next };
    next.push(isOwn);
  }
  return { isOwn: next[0] ?? false, alike: next };
}

/** As far around a change as a diff shows it. */
const NEAR = 3;

/** Whether somebody has rewritten own lines so near that lines which were put here belong to that. */
const isRewritten = (hunks: readonly Hunk[], place: number, isOwn: (line: number) => boolean) =>
  hunks.some(({ start, end }) => {
    if (start === end || start > place + NEAR || end < place - NEAR) return false;
    for (let line = start; line < end; line++) if (isOwn(line)) return true;
    return false;
  });

/** Whether a hunk changes only what wanted steps wrote; `undefined`: nobody can tell. */
function isCorrection(
  lines: readonly Line[],
  removed: readonly Line[],
  place: number,
  added: readonly string[],
  isUnique: IsUnique,
): boolean | undefined {
  const own = removed.filter((line) => line.isOwn).length;
  const above = removed[0] ? lines.indexOf(removed[0]) : place;
  const sides = [neighbours(lines, above - 1, -1, isUnique), neighbours(lines, place, 1, isUnique)];
  const areAll = (isOwn: boolean) => sides.every(({ alike }) => alike.every((other) => other === isOwn));
  if (removed.length === 0) return sides.every(({ isOwn }) => isOwn) && (areAll(true) || undefined);
  if (own > 0 && own < removed.length) return added.length > 0 ? undefined : false;
  return areAll(own > 0) || removed.some(({ text }) => isUnique(text)) ? own > 0 : undefined;
}

const placeOfAll = (texts: readonly string[], lines: readonly Line[]) =>
  texts.findIndex((_, start) => lines.every(({ text }, index) => texts[start + index] === text));

/**
 * Does an unwanted step, of which that is wanted what it has made of wanted lines. Answers false where this can't be told
 * from the rest. `places`: where the lines of the text stand, of which `isUnique` knows.
 */
export function applyCorrection(
  lines: Line[],
  hunks: readonly Hunk[],
  places: readonly number[],
  isUnique: IsUnique,
): boolean {
  const old = new Set(places.map((place) => lines[place]?.text));
  const lost = new Set(
    lines.flatMap(({ isTaken, text }) => (isTaken && /\w/.test(text) && !old.has(text) ? [text] : [])),
  );
  const owned = places.map((place) => lines[place]?.isOwn === true);
  const gone = new Map<string, boolean>();
  const come: [string, boolean][] = [];
  let isClear = true;
  for (const { start, end, lines: added } of hunks.toReversed()) {
    const [before, after] = [places[start - 1] ?? -1, places[end] ?? lines.length];
    const removed = places.slice(start, end).map((place) => lines[place] as Line);
    const place = (places[end - 1] ?? -1) + 1;
    const taken = lines.slice(before + 1, after).filter((line) => line.isTaken && !line.isThere);
    const back = taken.some(({ text }) => lost.has(text)) ? placeOfAll(added, taken) : -1;
    const isOthers =
      back >= 0 || (start === end && !isRewritten(hunks, start, (line) => owned[line] === true));
    const isKnown = isOthers ? false : isCorrection(lines, removed, place, added, isUnique);
    if (isKnown === undefined) isClear = false;
    const isOwn = isKnown === true;
    for (const line of removed) {
      line.isThere = false;
      if (line.isOwn) line.isWanted = false;
      if (line.text.trim()) gone.set(line.text, line.isOwn === true);
    }
    const news = added.map((text): Line => ({ text, isThere: true, isWanted: isOwn, isOwn }));
    if (back < 0) {
      for (const text of added) come.push([text, isOwn]);
      if (!isOwn && added.some((text) => lost.has(text))) isClear = false;
      lines.splice(place, 0, ...news);
      continue;
    }
    const own = removed.filter((line) => line.isOwn).length;
    const isPartly = own > taken.length || lines[before]?.isOwn || lines[after]?.isOwn;
    if (isPartly && added.length > taken.length) isClear = false;
    for (const line of taken) Object.assign(line, { isThere: true, isWanted: true, isTaken: false });
    lines.splice(lines.indexOf(taken.at(-1) as Line) + 1, 0, ...news.slice(back + taken.length));
    lines.splice(lines.indexOf(taken[0] as Line), 0, ...news.slice(0, back));
  }
  // A line that was moved out of them, or into them, would be lost or there twice.
  return isClear && come.every(([text, isOwn]) => (gone.get(text) ?? isOwn) === isOwn);
}
