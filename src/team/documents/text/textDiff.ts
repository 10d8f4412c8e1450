import type * as Y from "yjs";

const isHigh = (unit: number) => unit >= 0xd800 && unit < 0xdc00;
const isLow = (unit: number) => unit >= 0xdc00 && unit < 0xe000;

/** Whether the place lies between the two halves of one character, such as an emoji. */
export const isInCharacter = (text: string, at: number): boolean =>
  isHigh(text.charCodeAt(at - 1)) && isLow(text.charCodeAt(at));

/** What has to be done to `before` at one place to make `after` of it. Never touches half a character. */
export function findChange(before: string, after: string) {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before.charCodeAt(start) === after.charCodeAt(start)) start++;
  if (isInCharacter(before, start) || isInCharacter(after, start)) start--;
  let [beforeEnd, afterEnd] = [before.length, after.length];
  while (
    beforeEnd > start &&
    afterEnd > start &&
    before.charCodeAt(beforeEnd - 1) === after.charCodeAt(afterEnd - 1)
  ) {
    beforeEnd--;
    afterEnd--;
  }
  if (isInCharacter(before, beforeEnd) || isInCharacter(after, afterEnd)) {
    beforeEnd++;
    afterEnd++;
  }
  return { start, removed: beforeEnd - start, inserted: after.slice(start, afterEnd) };
}

/** Others may write in the same text, so what stays the same is left alone. */
export function applyTextDiff(text: Y.Text, next: string): void {
  const { start, removed, inserted } = findChange(text.toString(), next);
  if (removed > 0) text.delete(start, removed);
  if (inserted) text.insert(start, inserted);
}
