/** Reading what a language model wrote around the part that was asked for. */
import { announcedBlock, fenceOf, firstBlock, withoutOuterFence } from "./fences.ts";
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

/** A text in Markdown that was asked for, though it may stand in a block that a line announces. */
export function documentInText(text: string, mayBeBlock = false): string {
  const block = announcedBlock(text);
  return (block && !block.behind?.trim() ? block.inner : withoutOuterFence(text, mayBeBlock)).trim();
}

const SUBJECT =
  /^[`*"]*(?:build|chore|ci|docs|feat|fix|perf|refactor|revert|style|test)(?:\([^)\n]*\))?!?: /im;

/** On the line of the subject itself: "Commit message: fix: …". */
const LABEL = new RegExp(`^([^\\n:]*\\bmessage\\b[^\\n:]*:[*_]*)[ \\t]+(?=${SUBJECT.source.slice(1)})`, "i");

/** What was said before the kind of subject that was asked for is left out when it announces something. */
export function commitMessageInText(answer: string): string {
  const text = answer.trimStart().replace(LABEL, "$1\n");
  const start = text.search(SUBJECT);
  const before = text.slice(0, Math.max(0, start)).trimEnd();
  const line = before.slice(before.lastIndexOf("\n") + 1);
  const message = fenceOf(line)
    ? firstBlock(`${line}\n${text.slice(start)}`)?.inner
    : /[:!][*_]*$/.test(line)
      ? text.slice(start)
      : withoutOuterFence(text);
  // Marks may also stand around the first and the last word alone.
  return (message ?? "")
    .trim()
    .replace(/^(`+|\*\*|")(.*)\1(?=\n|$)/, (subject, mark: string, inner: string) =>
      SUBJECT.test(inner) || !inner.includes(mark) ? inner : subject,
    );
}

/** A title with a text below it. No title is a fence. */
export function titledInText(text: string): string {
  const said = withoutAnnouncement(text);
  return (firstBlock(said)?.inner ?? said).trim();
}

/** The first command in an answer that may explain it, on one line. */
export function commandInText(text: string): string {
  const fenced = /```[^\n`]*\n([\s\S]*?)```/.exec(text)?.[1];
  const lines = (fenced ?? withoutAnnouncement(text)).replace(/\s*\\\n\s*/g, " ").split("\n");
  const line = lines.map((one) => one.trim()).find((one) => one && !one.startsWith("#")) ?? "";
  return line.replace(/^(`+)(.*)\1$/, "$2").replace(/^\$ /, "");
}

/** "Here is the command:", which small models say first. What stands right above a section is its title. */
const withoutAnnouncement = (text: string): string => text.replace(/^\s*[^\n]*:[ \t]*\n\s*(?!## )(?=\S)/, "");

/** For places that show plain text: models emphasize words all the same. */
export const withoutEmphasis = (text: string): string =>
  text
    .replace(/\*\*(\S|\S.*?\S)\*\*/g, "$1")
    .replace(/(?<![\w*])\*([^\s*]|[^\s*][^*\n]*[^\s*])\*(?![\w*])/g, "$1");
