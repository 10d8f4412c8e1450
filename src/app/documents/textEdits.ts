import type { editor } from "monaco-editor";
import { hunksBetween } from "../../lib/lineHunks.ts";

/** `text` in place of `old`, which begins at `offset`. */
export interface TextEdit {
  offset: number;
  old: string;
  text: string;
}

/** With the ends of the lines. */
const linesOf = (text: string) => text.split(/(?<=\n)/);

/** Only where the texts differ, so that cursors and the user's own words beside that stay. */
export function editsBetween(from: string, to: string): TextEdit[] {
  const lines = linesOf(from);
  let [line, offset] = [0, 0];
  return hunksBetween(lines, linesOf(to)).flatMap(({ start, end, lines: news }) => {
    offset += lines.slice(line, start).join("").length;
    line = start;
    const olds = lines.slice(start, end);
    if (olds.length !== news.length) return [trimmed({ offset, old: olds.join(""), text: news.join("") })];
    let place = offset;
    return olds.flatMap((old, index) => {
      const edit = { offset: place, old, text: news[index] ?? "" };
      place += old.length;
      return old === edit.text ? [] : [trimmed(edit)];
    });
  });
}

function trimmed({ offset, old, text }: TextEdit): TextEdit {
  const shorter = Math.min(old.length, text.length);
  let start = 0;
  while (start < shorter && old[start] === text[start]) start++;
  let rest = 0;
  while (rest < shorter - start && old.at(-1 - rest) === text.at(-1 - rest)) rest++;
  return {
    offset: offset + start,
    old: old.slice(start, old.length - rest),
    text: text.slice(start, text.length - rest),
  };
}

/** The same change of whole lines, told from the end of the line above: "a line, and its end" is "an end, and a line". */
export function fromLineAbove({ offset, old, text }: TextEdit, all: string, end: string): TextEdit | null {
  const whole = old || text;
  if ((old && text) || !whole.endsWith(end) || !all.endsWith(end, offset)) return null;
  const turn = (lines: string) => lines && end + lines.slice(0, -end.length);
  return { offset: offset - end.length, old: turn(old), text: turn(text) };
}

/** Where a place in a text is after the edits: next to the letter before it, or with its line where it begins one. */
export function placeAfter(edits: readonly TextEdit[], place: number, before: string): number {
  const isInLine = place > 0 && before[place - 1] !== "\n";
  let growth = 0;
  for (const { offset, old, text } of edits) {
    const end = offset + old.length;
    if (place < offset || (place === offset && (old || isInLine))) break;
    if (place < end) return offset + growth + Math.min(place - offset, text.length);
    growth += text.length - old.length;
  }
  return place + growth;
}

/** In one step, which can be taken back. */
export function applyEdits(model: editor.ITextModel, edits: readonly TextEdit[]): void {
  if (edits.length === 0) return;
  const operations = edits.map(({ offset, old, text }) => {
    const [from, to] = [model.getPositionAt(offset), model.getPositionAt(offset + old.length)];
    const range = {
      startLineNumber: from.lineNumber,
      startColumn: from.column,
      endLineNumber: to.lineNumber,
      endColumn: to.column,
    };
    return { range, text };
  });
  model.pushStackElement();
  model.pushEditOperations([], operations, () => null);
  model.pushStackElement();
}

export const replaceText = (model: editor.ITextModel, next: string): void =>
  applyEdits(model, editsBetween(model.getValue(), next));
