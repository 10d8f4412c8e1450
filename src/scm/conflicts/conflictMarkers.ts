/** The marks that git leaves in a file where two sides changed the same lines. */
export type ConflictChoice = "current" | "incoming" | "both";

const OPEN = "<<<<<<<";
const BASE = "|||||||";
const MIDDLE = "=======";
const CLOSE = ">>>>>>>";

/**
 * Resolves every marked place in the same way. A place whose end is missing stays as it is, marks and all, so
 * that no line is lost.
 */
export function resolveConflictMarkers(text: string, choice: ConflictChoice): string {
  const output: string[] = [];
  let side: "current" | "base" | "incoming" | null = null;
  let sides = { current: [] as string[], base: [] as string[], incoming: [] as string[] };
  let asWritten: string[] = [];
  for (const line of text.split("\n")) {
    if (line.startsWith(OPEN)) {
      output.push(...asWritten);
      asWritten = [line];
      side = "current";
      sides = { current: [], base: [], incoming: [] };
      continue;
    }
    if (!side) {
      output.push(line);
      continue;
    }
    asWritten.push(line);
    if (line.startsWith(BASE) && side === "current") side = "base";
    else if (line.startsWith(MIDDLE) && side !== "incoming") side = "incoming";
    else if (line.startsWith(CLOSE)) {
      if (choice !== "incoming") output.push(...sides.current);
      if (choice !== "current") output.push(...sides.incoming);
      asWritten = [];
      side = null;
    } else sides[side].push(line);
  }
  return [...output, ...asWritten].join("\n");
}

/** First and last line of each marked place, from 1. */
export function conflictPlaces(text: string): [from: number, to: number][] {
  const places: [number, number][] = [];
  let from = 0;
  for (const [index, line] of text.split("\n").entries()) {
    if (line.startsWith(OPEN)) from = index + 1;
    else if (from && line.startsWith(CLOSE)) {
      places.push([from, index + 1]);
      from = 0;
    }
  }
  return places;
}

/** Whether marks are left. A line that one side holds itself, such as the underline of a heading, is none. */
export function hasConflictMarkers(text: string, ours: string, theirs: string): boolean {
  const marks = text.split("\n").filter((line) => /^(?:<{7}|={7}|>{7})/.test(line));
  if (marks.length === 0) return false;
  const own = new Set(`${ours}\n${theirs}`.split("\n"));
  return marks.some((line) => !own.has(line));
}
