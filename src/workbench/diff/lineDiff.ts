import { diffArrays } from "diff";

/** Lines that both texts have, or those of the old one with what stands in their place. */
export type LineDiffOp =
  { kind: "equal"; lines: string[] } | { kind: "change"; removed: string[]; added: string[] };

/** The time grows with the square of the changes. More of them in one place are shown as one. */
const MAX_EDITS = 500;
const linesOf = (text: string) => text.split(/\r?\n/);

export function lineDiff(before: string, after: string): LineDiffOp[] {
  const runs: LineDiffOp[] = [];
  const [old, next] = [linesOf(before), linesOf(after)];
  if (addRuns(runs, old, next)) return runs;
  // Too much differs for one look at the whole: lines that each text has once tell which parts belong together.
  let [oldFrom, nextFrom] = [0, 0];
  for (const [oldAt, nextAt] of [...commonLines(old, next), [old.length, next.length] as const]) {
    const [removed, added] = [old.slice(oldFrom, oldAt), next.slice(nextFrom, nextAt)];
    if (!addRuns(runs, removed, added)) addRun(runs, { kind: "change", removed, added });
    if (oldAt < old.length) addRun(runs, { kind: "equal", lines: [old[oldAt] ?? ""] });
    [oldFrom, nextFrom] = [oldAt + 1, nextAt + 1];
  }
  return runs;
}

/** Answers false, and adds nothing, when there are too many changes. */
function addRuns(runs: LineDiffOp[], before: string[], after: string[]): boolean {
  const parts = diffArrays(before, after, { maxEditLength: MAX_EDITS });
  for (const { added, removed, value } of parts ?? [])
    addRun(
      runs,
      added || removed
        ? { kind: "change", removed: removed ? value : [], added: added ? value : [] }
        : { kind: "equal", lines: value },
    );
  return parts !== undefined;
}

/** Neighbours of one kind become one run. */
function addRun(runs: LineDiffOp[], run: LineDiffOp): void {
  const last = runs.at(-1);
  const append = (to: string[], more: readonly string[]) => {
    for (const line of more) to.push(line);
  };
  if (last?.kind === "equal" && run.kind === "equal") append(last.lines, run.lines);
  else if (last?.kind === "change" && run.kind === "change") {
    append(last.removed, run.removed);
    append(last.added, run.added);
  } else runs.push(run);
}

/** Places of lines that each text has exactly once, the longest row of them that goes forward in both. */
function commonLines(before: readonly string[], after: readonly string[]): [before: number, after: number][] {
  const places = new Map<string, { before: number; after: number }>();
  const TWICE = -2;
  const note = (lines: readonly string[], side: "before" | "after") =>
    lines.forEach((line, index) => {
      const place = places.get(line) ?? { before: -1, after: -1 };
      place[side] = place[side] === -1 ? index : TWICE;
      places.set(line, place);
    });
  note(before, "before");
  note(after, "after");
  const pairs = before.flatMap((line, index) => {
    const place = places.get(line);
    return place && place.before >= 0 && place.after >= 0 ? [[index, place.after] as const] : [];
  });
  // Each pile's top is the pair with which a row of that length ends soonest.
  const tops: number[] = [];
  const previous: number[] = [];
  pairs.forEach(([, after], index) => {
    let [low, high] = [0, tops.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((pairs[tops[middle] ?? 0]?.[1] ?? 0) < after) low = middle + 1;
      else high = middle;
    }
    previous[index] = tops[low - 1] ?? -1;
    tops[low] = index;
  });
  const row: [number, number][] = [];
  for (let at = tops.at(-1) ?? -1; at >= 0; at = previous[at] ?? -1) {
    const pair = pairs[at];
    if (pair) row.push([...pair]);
  }
  return row.reverse();
}
