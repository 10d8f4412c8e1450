/** Puts one writer's changes into, or takes them out of, a text that others have changed as well. */
import { hunksBetween } from "../../src/lib/lineHunks.ts";
import { type FileText, type MergedText, type TextStep, textWithSteps } from "../../src/lib/mergeText.ts";

/** What one writer made of a text at one time. */
export interface Change<Text = FileText> {
  before: Text;
  after: Text;
}

/** Changes between which nobody else wrote are one. */
export function joinChanges<Text>(changes: readonly Change<Text>[]): Change<Text>[] {
  const joined: Change<Text>[] = [];
  for (const { before, after } of changes) {
    const last = joined.at(-1);
    if (last?.after === before) last.after = after;
    else joined.push({ before, after });
  }
  return joined.filter(({ before, after }) => before !== after);
}

/** The steps of everybody, when one writer's are known: what lies between them was done by others. */
const stepsOf = (changes: readonly Change[], isWanted: boolean): TextStep[] =>
  changes.flatMap(({ before, after }) => [
    { text: before, isWanted: !isWanted },
    { text: after, isWanted },
  ]);

/** The text with these changes, which it doesn't hold yet. */
export const withChanges = (text: FileText, changes: readonly Change[]): MergedText =>
  textWithSteps(text, stepsOf(changes, true));

/** The text without these changes. */
export const withoutChanges = (text: FileText, changes: readonly Change[]): MergedText =>
  textWithSteps(changes[0]?.before ?? null, [...stepsOf(changes, false), { text, isWanted: true }]);

const holds = (lines: readonly string[], some: readonly string[]) =>
  lines.some((_, start) => some.every((line, index) => lines[start + index] === line));

/** What of a change is still in a later text. Others may have taken parts back, and have written beside them since. */
export function stillIn(change: Change, later: FileText): Change | null {
  const { before, after } = change;
  if (withoutChanges(later, [change]).text === later) return null;
  if (before === null || after === null || later === null) return change;
  const [old, made] = [before.split("\n"), after.split("\n")];
  const since = hunksBetween(made, later.split("\n"));
  const left = [...old];
  const hunks = hunksBetween(old, made);
  let shift = made.length - old.length;
  for (const { start, end, lines } of hunks.toReversed()) {
    shift -= lines.length - (end - start);
    const [top, bottom] = [start + shift, start + shift + lines.length];
    const removed = old.slice(start, end);
    const isTakenBack = since.some(
      (hunk) =>
        hunk.start <= top &&
        hunk.end >= bottom &&
        (removed.length > 0
          ? holds(hunk.lines, removed)
          : hunk.lines.length <= hunk.end - hunk.start - lines.length),
    );
    if (!isTakenBack) left.splice(start, end - start, ...lines);
  }
  const text = left.join("\n");
  if (text === after) return change;
  return text === before ? null : { before, after: text };
}
