/** Merges what two have made of one text: what differs from `before`, somebody has changed. */
import { type Hunk, hunksBetween, hunksFromBelow } from "./lineHunks.ts";

type Meets = (one: Hunk, other: Hunk) => boolean;

const isSame = (one: Hunk, other: Hunk) =>
  one.start === other.start && one.end === other.end && one.lines.join("\n") === other.lines.join("\n");
const touches: Meets = (one, other) => one.start <= other.end && other.start <= one.end;
const isWithin: Meets = (one, other) => one.start < other.end && other.start < one.end;

/** Where both have added something, theirs come first: sorting keeps their order. */
function apply(lines: readonly string[], theirs: readonly Hunk[], own: readonly Hunk[]): string {
  const hunks = [...theirs, ...own].sort((one, other) => one.start - other.start || one.end - other.end);
  const merged: string[] = [];
  let at = 0;
  for (const { start, end, lines: news } of hunks) {
    merged.push(...lines.slice(at, start), ...news);
    at = end;
  }
  return [...merged, ...lines.slice(at)].join("\n");
}

/** Each line by itself where as many stand there afterwards. */
const byLine = (hunk: Hunk): Hunk[] =>
  hunk.end - hunk.start === hunk.lines.length
    ? hunk.lines.map((text, row) => ({ start: hunk.start + row, end: hunk.start + row + 1, lines: [text] }))
    : [hunk];

type Texts = readonly [before: string, theirs: string, own: string];

function changesIn(texts: Texts, compare: typeof hunksBetween) {
  const [lines, theirs, own] = texts.map((text) => text.split("\n")) as [string[], string[], string[]];
  const theirHunks = compare(lines, theirs);
  const ownHunks = compare(lines, own).filter((hunk) => !theirHunks.some((their) => isSame(their, hunk)));
  return { lines, theirs: theirHunks, own: ownHunks };
}

/** Among alike lines a change may belong to several places: read from below, it tells another one. */
function mergeSurely(texts: Texts, meets: Meets): string | null {
  const [merged, fromBelow] = [hunksBetween, hunksFromBelow].map((compare) => {
    const { lines, theirs, own } = changesIn(texts, compare);
    return own.some((hunk) => theirs.some((their) => meets(their, hunk))) ? null : apply(lines, theirs, own);
  });
  return merged === fromBelow ? (merged ?? null) : null;
}

/** Merges without being asked to: null where the changes touch, or alike lines allow two places. */
export const merge = (before: string, theirs: string, own: string): string | null =>
  mergeSurely([before, theirs, own], touches);

/** Merges at the user's wish: null where both have changed the same line, or alike lines allow two places. */
export const mergeAsked = (before: string, theirs: string, own: string): string | null =>
  mergeSurely([before, theirs, own], isWithin);

/** Never null: the user's own lines stand where both have changed them. */
export function mergeOver(before: string, theirs: string, own: string): string {
  const changes = changesIn([before, theirs, own], hunksBetween);
  const apart = changes.theirs
    .flatMap(byLine)
    .filter((their) => !changes.own.some((hunk) => isWithin(their, hunk)));
  return apply(changes.lines, apart, changes.own);
}

/** Lines that one of the texts has more than once: they don't tell a place. */
function repeatedIn(texts: readonly (readonly string[])[]): ReadonlySet<string> {
  const repeated = new Set<string>();
  for (const lines of texts) {
    const seen = new Set<string>();
    for (const line of lines) (seen.has(line) ? repeated : seen).add(line);
  }
  return repeated;
}

/**
 * For undoing: takes the way from one text to another in what others have made of the first. null: between their changes, or
 * at the edges of these, no line is the only one of its kind, so nobody can tell them apart.
 */
export function mergeApart(now: string, from: string, to: string): string | null {
  if (now === from || now === to) return to;
  const [lines, theirs, own] = [from, now, to].map((text) => text.split("\n")) as [
    string[],
    string[],
    string[],
  ];
  const repeated = repeatedIn([lines, theirs, own]);
  const meets: Meets = (one, other) => {
    const [above, below] = one.end <= other.start ? [one, other] : [other, one];
    if (above.end > below.start) return true;
    const start = above.end - (above.start < above.end ? 1 : 0);
    const end = below.start + (below.start < below.end ? 1 : 0);
    return lines.slice(start, end).every((line) => repeated.has(line));
  };
  const [merged, fromBelow] = [hunksBetween, hunksFromBelow].map((compare) => {
    const [theirHunks, ownHunks] = [compare(lines, theirs), compare(lines, own)];
    const haveMet = ownHunks.some((hunk) => theirHunks.some((their) => meets(their, hunk)));
    return haveMet ? null : apply(lines, theirHunks, ownHunks);
  });
  return merged === fromBelow ? (merged ?? null) : null;
}
