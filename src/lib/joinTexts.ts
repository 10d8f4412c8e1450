import { type Hunk, hunksBetween } from "./lineHunks.ts";

const isAddition = ({ start, end }: Hunk) => start === end;
const isSame = (one: Hunk, other: Hunk) =>
  one.start === other.start && one.end === other.end && one.lines.join("\n") === other.lines.join("\n");

/**
 * What two people have made of one text, together. What both have added in one place, as at the end of a list, stands one
 * after the other. null: they have changed the same lines, or lines side by side.
 */
export function joinTexts(before: string, theirs: string, own: string): string | null {
  const lines = before.split("\n");
  const theirHunks = hunksBetween(lines, theirs.split("\n"));
  const ownHunks = hunksBetween(lines, own.split("\n")).filter(
    (hunk) => !theirHunks.some((their) => isSame(their, hunk)),
  );
  const meets = (one: Hunk, other: Hunk) =>
    one.start <= other.end && other.start <= one.end && !(isAddition(one) && isAddition(other));
  if (ownHunks.some((hunk) => theirHunks.some((their) => meets(their, hunk)))) return null;
  // Theirs come first where both have added something: sorting keeps their order.
  const hunks = [...theirHunks, ...ownHunks].sort((one, other) => one.start - other.start);
  const joined: string[] = [];
  let at = 0;
  for (const { start, end, lines: news } of hunks) {
    joined.push(...lines.slice(at, start), ...news);
    at = end;
  }
  return [...joined, ...lines.slice(at)].join("\n");
}
