/** Takes one writer's changes out of a text that others have changed as well. */
import { mergeApart, mergeOver } from "../../src/lib/merge.ts";

/** `null` stands for no file. */
export type FileText = string | null;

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

/**
 * The text without these changes, of which the last one goes first. `clashes`: lines of others that can't be told apart from
 * them have gone as well.
 */
export function withoutChanges(
  now: FileText,
  changes: readonly Change[],
): { text: FileText; clashes: boolean } {
  let [text, clashes] = [now, false];
  for (const { before, after } of changes.toReversed()) {
    if (text === after || before === null || after === null) {
      clashes ||= text !== after && text !== null;
      text = before;
    } else if (text !== null) {
      const merged = mergeApart(text, after, before);
      clashes ||= merged === null;
      text = merged ?? mergeOver(after, text, before);
    }
  }
  return { text, clashes };
}
