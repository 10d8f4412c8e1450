/** What a file would hold without an agent's edits, from their diffs. `null` stands for no file. */
import { applyPatch, parsePatch, reversePatch } from "diff";
import { diff3Merge } from "node-diff3";

export type FileText = string | null;

/** Lines around an edit that may have changed since. */
const FUZZ = 2;

export const createsFile = (diff: string) => /^--- \/dev\/null/m.test(diff);
const apply = (text: FileText, diff: string): string | false =>
  applyPatch(createsFile(diff) ? "" : (text ?? ""), diff, { fuzzFactor: FUZZ });

/** The text with these edits and no others; undefined where they don't fit it. */
export function withEdits(before: FileText, diffs: readonly string[]): FileText | undefined {
  let text = before;
  for (const diff of diffs) {
    let next = apply(text, diff);
    // Earlier edits were taken back before the agent made this one.
    if (next === false) next = apply(before, diff);
    if (next === false) return undefined;
    text = next;
  }
  return text;
}

/** The text without these edits, where nothing tells how it was before them. */
export function withoutEdits(after: FileText, diffs: readonly string[]): FileText | undefined {
  let text = after;
  for (const diff of diffs.toReversed()) {
    const [patch] = parsePatch(diff);
    if (text === null || !patch) return undefined;
    const next = applyPatch(text, reversePatch(patch), { fuzzFactor: FUZZ });
    if (next === false) return undefined;
    text = next === "" && createsFile(diff) ? null : next;
  }
  return text;
}

export interface MergedText {
  text: FileText;
  /** Others have changed the same lines, or the whole file: their changes are not in the text. */
  clashes: boolean;
}

/** Takes the way from `from` to `to` in a file that others have changed since it was `from`. */
export function mergeText(now: FileText, from: FileText, to: FileText): MergedText {
  if (now === from || now === to) return { text: to, clashes: false };
  if (now === null || from === null || to === null) return { text: to, clashes: true };
  const regions = diff3Merge(now.split("\n"), from.split("\n"), to.split("\n"));
  return {
    text: regions.flatMap(({ ok, conflict }) => ok ?? conflict?.b ?? []).join("\n"),
    clashes: regions.some(({ conflict }) => conflict !== undefined),
  };
}
