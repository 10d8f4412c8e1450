import { diffArrays } from "diff";

/** Lines that both texts have, or those of the old one with what stands in their place. */
export type LineDiffOp =
  { kind: "equal"; lines: string[] } | { kind: "change"; removed: string[]; added: string[] };

/** More changes than that are shown as one. */
const MAX_EDITS = 4000;
const linesOf = (text: string) => text.split(/\r?\n/);

export function lineDiff(before: string, after: string): LineDiffOp[] {
  const [removed, added] = [linesOf(before), linesOf(after)];
  const parts = diffArrays(removed, added, { maxEditLength: MAX_EDITS });
  if (!parts) return [{ kind: "change", removed, added }];
  const runs: LineDiffOp[] = [];
  for (const part of parts) {
    const last = runs.at(-1);
    if (!part.added && !part.removed) runs.push({ kind: "equal", lines: part.value });
    // What was removed comes before what stands in its place.
    else if (last?.kind === "change" && part.added) last.added = part.value;
    else
      runs.push({
        kind: "change",
        removed: part.removed ? part.value : [],
        added: part.added ? part.value : [],
      });
  }
  return runs;
}
