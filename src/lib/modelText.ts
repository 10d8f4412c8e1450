/** Reading what a language model wrote around the part that was asked for. */
import { endOfRecord } from "./modelChat/recordEnd.ts";
import { parseWritten } from "./modelChat/writtenJson.ts";

/** The JSON objects in a text. What models say around them may hold braces, too. */
export function recordsInText(text: string): unknown[] {
  const records: unknown[] = [];
  let looked = 0;
  for (const { index } of text.matchAll(/\{/g)) {
    if (index < looked) continue;
    looked = endOfRecord(text, index);
    try {
      records.push(parseWritten(text.slice(index, looked)));
    } catch {
      // Something else in braces.
    }
  }
  return records;
}

/** The first object in a text that fits, else the first one. null without braces; throws when it is no JSON. */
export function jsonInText(text: string, fits: (record: unknown) => boolean = () => true): unknown {
  const records = recordsInText(text);
  if (records.length > 0) return records.find(fits) ?? records[0];
  const start = text.indexOf("{");
  const end = text.lastIndexOf("}");
  return start === -1 || end < start ? null : parseWritten(text.slice(start, end + 1));
}

/** Takes off a code fence that encloses the whole text, or all behind a line that announces it. */
export function withoutCodeFence(text: string): string {
  const [, announced, , inner = text] =
    /^\s*([^\n`]*:[ \t]*\n\s*)?(`{3,})[^\n`]*\n([\s\S]*?)\n?\2\s*$/.exec(text) ?? [];
  // When the next fence only closes, there are several blocks, with words of the text between them.
  const isOne = !announced || !/^\s*`{3,}\s*$/.test(/^\s*`{3,}.*$/m.exec(inner)?.[0] ?? "");
  return (isOne ? inner : text).trim();
}

/** The first command in an answer that may explain it, on one line. */
export function commandInText(text: string): string {
  const fenced = /```[^\n`]*\n([\s\S]*?)```/.exec(text)?.[1];
  const lines = (fenced ?? withoutAnnouncement(text)).replace(/\s*\\\n\s*/g, " ").split("\n");
  const line = lines.map((one) => one.trim()).find((one) => one && !one.startsWith("#")) ?? "";
  return line.replace(/^(`+)(.*)\1$/, "$2").replace(/^\$ /, "");
}

/** "Here is the message:", which small models say first, and no title ends so. */
export const withoutAnnouncement = (text: string): string => text.replace(/^\s*[^\n]*:[ \t]*\n\s*(?=\S)/, "");

/** For places that show plain text: models emphasize words all the same. */
export const withoutEmphasis = (text: string): string =>
  text
    .replace(/\*\*(\S|\S.*?\S)\*\*/g, "$1")
    .replace(/(?<![\w*])\*([^\s*]|[^\s*][^*\n]*[^\s*])\*(?![\w*])/g, "$1");
