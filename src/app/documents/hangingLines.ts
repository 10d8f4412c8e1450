/** Lines that say by their beginning what they belong to, as in lists and YAML: one of them can't change it without the others. */
import type { TextEdit } from "../../lib/fitEdits.ts";

const BEGINNING = /^(?:[^\S\n]|>)*(?:(?:[-*+]|\d+[.)])(?:[^\S\n]+|$))?/;
/** Of a line that is being typed: the next letter may make it an item of a list. */
const ITEM = /^(?:[^\S\n]|>)*(?:[-*+]|\d+[.)]?)(?:\s|$)/;

const startOfLine = (text: string, place: number) => (place > 0 ? text.lastIndexOf("\n", place - 1) + 1 : 0);
function lineAt(text: string, start: number): string {
  const end = text.indexOf("\n", start);
  return text.slice(start, end < 0 ? text.length : end);
}

const isInBrackets = (above: string) =>
  ["()", "[]", "{}"].some(([open = "", close = ""]) => above.split(open).length > above.split(close).length);

/**
 * Those around a caret, up to the next that begin something of their own on both sides. `isMoved`: the formatter has indented
 * the line at a place, which goes on with the one above.
 */
export function hangingLines(
  text: string,
  caret: number,
  isMoved: (start: number) => boolean,
): { start: number; end: number } | null {
  const hangs = (start: number) => {
    const line = lineAt(text, start);
    return /^[\s>]|^$/.test(line) || ITEM.test(line) || isMoved(start);
  };
  const own = startOfLine(text, caret);
  if (!hangs(own)) return null;
  let start = own;
  while (start > 0 && hangs(startOfLine(text, start - 1))) start = startOfLine(text, start - 1);
  const above = text.slice(startOfLine(text, start - 1), own);
  const isList = ITEM.test(text.slice(start).trimStart());
  // In tags and brackets they may stand anywhere.
  if (!isList && (above.startsWith("<") || isInBrackets(above))) return null;
  let end = own;
  do end += lineAt(text, end).length + 1;
  while (end < text.length && hangs(end));
  return { start, end: Math.min(end, text.length) };
}

/** Whether an edit gives a line another beginning. */
export function changesBeginning(text: string, { offset, old, text: news }: TextEdit): boolean {
  if (/^\n*$/.test(old) && !news) return false;
  if (old.includes("\n")) return true;
  const start = startOfLine(text, offset);
  const line = lineAt(text, start);
  const rest = offset - start - (BEGINNING.exec(line)?.[0].length ?? 0);
  return line.trim() !== "" && (rest < 0 || (rest === 0 && !/\S.*$/.test(news)));
}
