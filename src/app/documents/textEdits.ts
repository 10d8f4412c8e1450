import type { editor } from "monaco-editor";
import { hunksBetween } from "../../lib/lineHunks.ts";

/** `text` in place of `old`, which begins at `offset`. */
export interface TextEdit {
  offset: number;
  old: string;
  text: string;
}

/** In the order of their places, which are those in the text before all of them. */
export function applyTo(text: string, edits: readonly TextEdit[]): string {
  let result = "";
  let at = 0;
  for (const { offset, old, text: news } of edits) {
    result += text.slice(at, offset) + news;
    at = offset + old.length;
  }
  return result + text.slice(at);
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

export const operationsFor = (
  model: editor.ITextModel,
  edits: readonly TextEdit[],
): editor.IIdentifiedSingleEditOperation[] =>
  edits.map(({ offset, old, text }) => {
    const [from, to] = [model.getPositionAt(offset), model.getPositionAt(offset + old.length)];
    const range = {
      startLineNumber: from.lineNumber,
      startColumn: from.column,
      endLineNumber: to.lineNumber,
      endColumn: to.column,
    };
    return { range, text };
  });

/** In one step, which can be taken back. */
export function replaceText(model: editor.ITextModel, next: string): void {
  const edits = editsBetween(model.getValue(), next);
  if (edits.length === 0) return;
  model.pushStackElement();
  model.pushEditOperations([], operationsFor(model, edits), () => null);
  model.pushStackElement();
}
