import { diffArrays } from "diff";
import { commonLines } from "../../lib/commonLines.ts";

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
