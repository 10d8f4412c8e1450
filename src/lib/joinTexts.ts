import { type Hunk, hunksBetween, hunksFromBelow, sameEnds } from "./lineHunks.ts";

const isAddition = ({ start, end }: Hunk) => start === end;
const isSame = (one: Hunk, other: Hunk) =>
  one.start === other.start && one.end === other.end && one.lines.join("\n") === other.lines.join("\n");
const touches = (one: Hunk, other: Hunk) => one.start <= other.end && other.start <= one.end;

type Texts = readonly [before: string[], theirs: string[], own: string[]];

function changesIn([lines, theirs, own]: Texts, compare: typeof hunksBetween): [theirs: Hunk[], own: Hunk[]] {
  const theirHunks = compare(lines, theirs);
  return [theirHunks, compare(lines, own).filter((hunk) => !theirHunks.some((their) => isSame(their, hunk)))];
}

/** Theirs come first where both have added something: sorting keeps their order. */
function apply(lines: readonly string[], theirs: readonly Hunk[], own: readonly Hunk[]): string {
  const hunks = [...theirs, ...own].sort((one, other) => one.start - other.start);
  const joined: string[] = [];
  let at = 0;
  for (const { start, end, lines: news } of hunks) {
    joined.push(...lines.slice(at, start), ...news);
    at = end;
  }
  return [...joined, ...lines.slice(at)].join("\n");
}

function join(
  texts: Texts,
  compare: typeof hunksBetween,
  meets: (one: Hunk, other: Hunk) => boolean,
): string | null {
  const [theirs, own] = changesIn(texts, compare);
  const haveMet = own.some((hunk) => theirs.some((their) => meets(their, hunk)));
  return haveMet ? null : apply(texts[0], theirs, own);
}

const linesOf = (before: string, theirs: string, own: string): Texts => [
  before.split("\n"),
  theirs.split("\n"),
  own.split("\n"),
];

/**
 * What two people have made of one text, together. What both have added in one place, as at the end of a list, stands one
 * after the other. null: they have changed the same lines, or lines side by side.
 */
export function joinTexts(before: string, theirs: string, own: string): string | null {
  const bothAdd = (one: Hunk, other: Hunk) => isAddition(one) && isAddition(other);
  return join(
    linesOf(before, theirs, own),
    hunksBetween,
    (one, other) => touches(one, other) && !bothAdd(one, other),
  );
}

/** His own where they have changed the same lines, or lines side by side; elsewhere what each has changed. */
export function joinOver(before: string, theirs: string, own: string): string {
  const texts = linesOf(before, theirs, own);
  const [theirHunks, ownHunks] = changesIn(texts, hunksBetween);
  const apart = theirHunks.filter((their) => !ownHunks.some((hunk) => touches(their, hunk)));
  return apply(texts[0], apart, ownHunks);
}

/** A file that is still being written does. */
export function lacksEnd(before: string, theirs: string): boolean {
  const [lines, theirLines] = [before.split("\n"), theirs.split("\n")];
  const [, sameBelow] = sameEnds(lines, theirLines);
  // The last line is empty in most texts.
  return theirLines.length < lines.length && sameBelow <= 1;
}

/** The same where theirs are a formatter's, which say nothing: lines side by side don't meet. */
export function joinFormatted(before: string, theirs: string, own: string): string | null {
  const isWithin = (one: Hunk, other: Hunk) => one.start < other.end && other.start < one.end;
  return join(
    linesOf(before, theirs, own),
    hunksBetween,
    (one, other) => isWithin(one, other) || ((isAddition(one) || isAddition(other)) && touches(one, other)),
  );
}

/** The same where nobody has asked for it: null also where only a person can tell, as with two additions in one place. */
export function joinApart(before: string, theirs: string, own: string): string | null {
  const texts = linesOf(before, theirs, own);
  const joined = join(texts, hunksBetween, touches);
  // Among alike lines, a change may belong to several places.
  return joined === join(texts, hunksFromBelow, touches) ? joined : null;
}
