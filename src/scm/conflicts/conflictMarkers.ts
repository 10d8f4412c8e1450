/** The marks that git leaves in a file where two sides changed the same lines. */
export type ConflictChoice = "current" | "incoming" | "both";

/** Length of git's marks, unless .gitattributes says otherwise. */
const MARK_SIZE = 7;

/** A line of another length is the underline of a heading, or the like. */
const marksOf = (size = MARK_SIZE) => ({
  open: new RegExp(`^<{${size}}(?: |\\r?$)`),
  base: new RegExp(`^\\|{${size}}(?: |\\r?$)`),
  middle: new RegExp(`^={${size}}\\r?$`),
  close: new RegExp(`^>{${size}}(?: |\\r?$)`),
});

interface Sides {
  ours: string;
  theirs: string;
  markSize?: number;
}

/**
 * The lines, from 0, that go when every marked place is resolved in the same way. A place whose end is missing, or whose
 * middle can't be told, stays as it is, marks and all, so that no line is lost. `sides` are the whole texts of both.
 */
export function linesToDrop(text: string, choice: ConflictChoice, sides?: Sides): number[] {
  const lines = text.split("\n");
  return conflictPlaces(text, sides?.markSize).flatMap(([from, to]) => {
    const isKept = keptInPlace(lines.slice(from, to - 1), choice, sides);
    if (!isKept) return [];
    const between = Array.from({ length: to - from - 1 }, (_, index) => index);
    return [from - 1, ...between.filter((index) => !isKept(index)).map((index) => from + index), to - 1];
  });
}

const holdsLines = (text: string, lines: readonly string[]) =>
  lines.length === 0 || `\n${text}\n`.includes(`\n${lines.join("\n")}\n`);

/** `lines`: those between the first and the last mark. */
function keptInPlace(
  lines: readonly string[],
  choice: ConflictChoice,
  sides?: Sides,
): ((index: number) => boolean) | null {
  const { base: baseMark, middle: middleMark } = marksOf(sides?.markSize);
  const splits = lines.flatMap((line, middle) => {
    if (!middleMark.test(line)) return [];
    const ends = lines.flatMap((other, index) => (index < middle && baseMark.test(other) ? [index] : []));
    const isWhole = (end: number) => sides !== undefined && holdsLines(sides.ours, lines.slice(0, end));
    return [{ middle, currentEnd: [middle, ...ends.toReversed()].find(isWhole) ?? ends[0] ?? middle }];
  });
  // One side may hold such a line itself.
  const fits = ({ middle, currentEnd }: (typeof splits)[number]) =>
    sides !== undefined &&
    holdsLines(sides.ours, lines.slice(0, currentEnd)) &&
    holdsLines(sides.theirs, lines.slice(middle + 1));
  const split = splits.length === 1 ? splits[0] : splits.find(fits);
  if (!split) return null;
  return (index) =>
    (choice !== "incoming" && index < split.currentEnd) || (choice !== "current" && index > split.middle);
}

/** First and last line of each marked place, from 1. */
export function conflictPlaces(text: string, markSize?: number): [from: number, to: number][] {
  const { open, close } = marksOf(markSize);
  const places: [number, number][] = [];
  let from = 0;
  for (const [index, line] of text.split("\n").entries()) {
    if (open.test(line)) from = index + 1;
    else if (from && close.test(line)) {
      places.push([from, index + 1]);
      from = 0;
    }
  }
  return places;
}

/** Whether marks are left. A line that one side holds itself, such as the underline of a heading, is none. */
export function hasConflictMarkers(text: string, { ours, theirs, markSize }: Sides): boolean {
  const { open, middle, close } = marksOf(markSize);
  const marks = text.split("\n").filter((line) => [open, middle, close].some((mark) => mark.test(line)));
  if (marks.length === 0) return false;
  const own = new Set(`${ours}\n${theirs}`.split("\n"));
  return marks.some((line) => !own.has(line));
}
