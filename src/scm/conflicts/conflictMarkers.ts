/** The marks that git leaves in a file where two sides changed the same lines. */
export type ConflictChoice = "current" | "incoming" | "both";

/** As git writes them unless .gitattributes says otherwise. */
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
 * Resolves every marked place in the same way. A place whose end is missing, or whose middle can't be told, stays as
 * it is, marks and all, so that no line is lost. `sides` are the whole texts of both.
 */
export function resolveConflictMarkers(text: string, choice: ConflictChoice, sides?: Sides): string {
  const { open, close } = marksOf(sides?.markSize);
  const output: string[] = [];
  /** The place that has begun, from its first mark on. */
  let place: string[] = [];
  for (const line of text.split("\n")) {
    if (open.test(line)) {
      output.push(...place);
      place = [line];
    } else if (place.length === 0) {
      output.push(line);
    } else {
      place.push(line);
      if (!close.test(line)) continue;
      output.push(...(resolvePlace(place, choice, sides) ?? place));
      place = [];
    }
  }
  return [...output, ...place].join("\n");
}

const holdsLines = (text: string, lines: readonly string[]) =>
  lines.length === 0 || `\n${text}\n`.includes(`\n${lines.join("\n")}\n`);

function resolvePlace(place: readonly string[], choice: ConflictChoice, sides?: Sides): string[] | null {
  const { base: baseMark, middle: middleMark } = marksOf(sides?.markSize);
  const lines = place.slice(1, -1);
  const splits = lines.flatMap((line, middle) => {
    if (!middleMark.test(line)) return [];
    const before = lines.slice(0, middle);
    const base = before.findIndex((other) => baseMark.test(other));
    return [{ current: base === -1 ? before : before.slice(0, base), incoming: lines.slice(middle + 1) }];
  });
  // One side may hold such a line itself.
  const fits = ({ current, incoming }: (typeof splits)[number]) =>
    sides !== undefined && holdsLines(sides.ours, current) && holdsLines(sides.theirs, incoming);
  const split = splits.length === 1 ? splits[0] : splits.find(fits);
  if (!split) return null;
  return [...(choice === "incoming" ? [] : split.current), ...(choice === "current" ? [] : split.incoming)];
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
