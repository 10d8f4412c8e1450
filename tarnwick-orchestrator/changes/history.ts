/** Takes one writer's changes out of a text that others have changed as well. */
import { type FileText, type MergedText, textWithSteps } from "../../src/lib/mergeText.ts";

/** What one writer made of a text at one time. */
export interface Change<Text = FileText> {
  before: Text;
  after: Text;
  /** The user has taken earlier ones back with it. */
  isUndo?: boolean | undefined;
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

/** The text without these changes. What lies between them was done by others. */
export const withoutChanges = (text: FileText, changes: readonly Change[]): MergedText =>
  textWithSteps(changes[0]?.before ?? null, [
    ...changes.flatMap(({ before, after }) => [
      { text: before, isWanted: true },
      { text: after, isWanted: false },
    ]),
    { text, isWanted: true },
  ]);
