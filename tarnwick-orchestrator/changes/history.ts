/** Puts one writer's changes into, or takes them out of, a text that others have changed as well. */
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

/**
 * The text with these changes, which it doesn't hold yet, as others have left them: `now`, or when the last was made. What
 * they have corrected is in it as corrected, and what they have taken back isn't.
 */
export function withChanges(text: FileText, changes: readonly Change[], now?: FileText): MergedText {
  const steps = stepsOf(changes, true);
  if (now !== undefined) steps.push({ text: now, isWanted: false });
  return textWithSteps(
    text,
    steps.map((step) => (step.isWanted ? step : { ...step, isCorrection: true })),
  );
}

/** The text without these changes. */
export const withoutChanges = (text: FileText, changes: readonly Change[]): MergedText =>
  textWithSteps(changes[0]?.before ?? null, [...stepsOf(changes, false), { text, isWanted: true }]);

/** Whether a text holds these changes as others had left them in a later one. */
function holdsChanges(text: FileText, changes: readonly Change[], later: FileText): boolean {
  const first = changes[0]?.before ?? null;
  const own = withChanges(first, changes, later);
  // From there to the text, only lines of others may differ.
  const held = withChanges(first, [...changes, { before: later, after: later }], text);
  return !own.clashes && !held.clashes && own.text !== first && own.text === held.text;
}

/** As many as an agent makes to a file between two commits. To try more would keep the service from its other work. */
const MAX_NEWS = 40;

/** The text with those changes that it doesn't hold yet: the first may be in it, and the next right beside them. */
export function withNews(text: FileText, changes: readonly Change[], now: FileText): MergedText {
  const all = withChanges(text, joinChanges(changes), now);
  const fewest = Math.max(1, changes.length - MAX_NEWS);
  for (let count = changes.length - 1; all.clashes && count >= fewest; count--) {
    const [first, news] = [changes.slice(0, count), changes.slice(count)];
    // What others have corrected before it was committed, or since.
    const states = [news[0]?.before ?? null, first.at(-1)?.after ?? null];
    if (!states.some((state) => holdsChanges(text, joinChanges(first), state))) continue;
    const rest = withChanges(text, joinChanges(news), now);
    if (!rest.clashes) return rest;
  }
  return all;
}
