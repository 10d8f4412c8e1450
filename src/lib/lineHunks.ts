import { diffArrays } from "diff";
import { commonLines } from "./commonLines.ts";

/** Lines from `start` up to `end` of the text before, and what stands there afterwards. */
export interface Hunk {
  start: number;
  end: number;
  lines: readonly string[];
}

const TIME_LIMIT_MS = 1000;

function addHunks(hunks: Hunk[], before: readonly string[], after: readonly string[], offset: number): void {
  const parts = diffArrays([...before], [...after], { timeout: TIME_LIMIT_MS });
  if (!parts) {
    hunks.push({ start: offset, end: offset + before.length, lines: after });
    return;
  }
  let at = offset;
  let isOpen = false;
  for (const { added, removed, value } of parts) {
    if (added || removed) {
      if (!isOpen) hunks.push({ start: at, end: at, lines: [] });
      const hunk = hunks.at(-1) as Hunk;
      if (added) hunk.lines = [...hunk.lines, ...value];
      else hunk.end += value.length;
    }
    isOpen = Boolean(added || removed);
    if (!added) at += value.length;
  }
}

const isSame = (some: readonly string[], others: readonly string[]) =>
  some.length === others.length && some.every((text, at) => text === others[at]);

/** Among alike lines, what was added in one place may look like two additions. */
function joinAdditions(hunks: readonly Hunk[], before: readonly string[]): Hunk[] {
  const joined: Hunk[] = [];
  for (const hunk of hunks) {
    const { start, end } = hunk;
    const last = joined.at(-1);
    if (last && last.start === last.end && start === end) {
      const gap = before.slice(last.end, start);
      const all = [...last.lines, ...gap, ...hunk.lines];
      const isAbove = isSame(gap, all.slice(-gap.length));
      if (isAbove || isSame(gap, all.slice(0, gap.length))) {
        const lines = isAbove ? all.slice(0, -gap.length) : all.slice(gap.length);
        joined[joined.length - 1] = isAbove ? { ...last, lines } : { start, end, lines };
        continue;
      }
    }
    joined.push(hunk);
  }
  return joined;
}

/** Whoever writes into one of several blank lines may seem to have added a line above it and taken away the next. */
function joinReplacements(hunks: readonly Hunk[], before: readonly string[]): Hunk[] {
  const joined: Hunk[] = [];
  for (const hunk of hunks) {
    const last = joined.at(-1);
    const size = hunk.end - hunk.start;
    const isPair = last && last.start === last.end && hunk.lines.length === 0;
    if (isPair && isSame(before.slice(last.start, hunk.start), before.slice(last.start + size, hunk.end)))
      joined[joined.length - 1] = { ...last, end: last.start + size };
    else joined.push(hunk);
  }
  return joined;
}

const hasWord = (text: string) => /\w/.test(text);

/** Whether all that is opened in it is closed there, and the other way round. */
function isWholeBlock(lines: readonly string[]): boolean {
  let depth = 0;
  for (const sign of lines.join("\n").match(/[([{}\])]/g) ?? []) {
    depth += /[([{]/.test(sign) ? 1 : -1;
    if (depth < 0) return false;
  }
  return depth === 0;
}
const MOST_MOVED = 1000;

/**
 * The same addition can often be told in several places. Brackets and blank lines belong to what stands above them: it begins below
 * those that were there, and not with the end of a block.
 */
function moveDown({ start, lines }: Hunk, before: readonly string[], limit: number): Hunk {
  let [at, moved] = [start, lines];
  const canMove = () => at + 1 < limit && moved[0] === before[at] && moved.length < MOST_MOVED;
  const move = () => {
    moved = [...moved.slice(1), ...moved.slice(0, 1)];
    at++;
  };
  while (canMove() && !isWholeBlock(moved)) move();
  if (!isWholeBlock(moved)) [at, moved] = [start, lines];
  while (canMove() && !hasWord(moved[0] ?? "")) move();
  return { start: at, end: at, lines: moved };
}

/** Additions where they belong, also those that were told together with a change above them. */
function placeAdditions(hunks: readonly Hunk[], before: readonly string[]): Hunk[] {
  return hunks.flatMap((hunk, index) => {
    const { start, end, lines } = hunk;
    const limit = hunks[index + 1]?.start ?? before.length + 1;
    if (start === end) return moveDown(hunk, before, limit);
    const from = lines.findIndex((text, at) => at > 0 && !hasWord(text));
    if (from < 0 || end + 1 >= limit || lines[from] !== before[end]) return hunk;
    const addition = moveDown({ start: end, end, lines: lines.slice(from) }, before, limit);
    return addition.start > end ? [{ start, end, lines: lines.slice(0, from) }, addition] : hunk;
  });
}

/** How many lines are the same from the top, and from the bottom up to there. */
export function sameEnds(before: readonly string[], after: readonly string[]): [top: number, bottom: number] {
  const length = Math.min(before.length, after.length);
  let top = 0;
  while (top < length && before[top] === after[top]) top++;
  let bottom = 0;
  while (bottom < length - top && before[before.length - 1 - bottom] === after[after.length - 1 - bottom])
    bottom++;
  return [top, bottom];
}

/**
 * Places of lines that both texts have once. Where they begin and end alike, those next to what differs are enough: large
 * files are compared many times.
 */
function marks(before: readonly string[], after: readonly string[]): [before: number, after: number][] {
  const [top, bottom] = sameEnds(before, after);
  for (let margin = 50; ; margin *= 4) {
    const [start, end] = [Math.max(0, top - margin), Math.max(0, bottom - margin)];
    const part = (lines: readonly string[]) => lines.slice(start, lines.length - end);
    const around = before.slice(0, start).concat(before.slice(before.length - end));
    const pairs = commonLines(part(before), part(after), around).map(([old, next]): [number, number] => [
      old + start,
      next + start,
    ]);
    const isMarkedAbove = start === 0 || (pairs[0]?.[0] ?? top) < top;
    const isMarkedBelow = end === 0 || (pairs.at(-1)?.[0] ?? 0) >= before.length - bottom;
    if (isMarkedAbove && isMarkedBelow) return pairs;
  }
}

function differingLines(before: readonly string[], after: readonly string[]): Hunk[] {
  const hunks: Hunk[] = [];
  let [from, to] = [0, 0];
  for (const [old, next] of [...marks(before, after), [before.length, after.length] as const]) {
    const [some, others] = [before.slice(from, old), after.slice(to, next)];
    if (!isSame(some, others)) addHunks(hunks, some, others, from);
    [from, to] = [old + 1, next + 1];
  }
  return joinReplacements(joinAdditions(hunks, before), before);
}

/** What differs. Lines that both texts have once, such as the names of blocks, tell which parts belong together. */
export const hunksBetween = (before: readonly string[], after: readonly string[]): Hunk[] =>
  placeAdditions(differingLines(before, after), before);

/** The hunks when read from the last line upwards: where alike lines allow several places, these name another one. */
export function hunksFromBelow(before: readonly string[], after: readonly string[]): Hunk[] {
  const hunks = differingLines(before.toReversed(), after.toReversed()).map(({ start, end, lines }) => ({
    start: before.length - end,
    end: before.length - start,
    lines: lines.toReversed(),
  }));
  return placeAdditions(hunks.reverse(), before);
}
