import { applyTo, isFormatted } from "../../lib/fitEdits.ts";
import { editsBetween } from "./textEdits.ts";

/**
 * What a formatter has made of a text, but for the lines in which somebody is about to type on: behind a blank or in a fresh line
 * it would take that away, and the next words would stand elsewhere.
 */
export function keepUnfinished(before: string, after: string, caret: number): string {
  if (/\S/.test(before[caret - 1] ?? "\n")) return after;
  const edits = editsBetween(before, after);
  const isElsewhere = edits.filter(
    ({ offset, old, text }) => caret < offset - 1 || offset + old.length < caret || !isFormatted(old, text),
  );
  return isElsewhere.length === edits.length ? after : applyTo(before, isElsewhere);
}
