/** Markdown files that begin with "key: value" lines between two lines of dashes. */
export interface FrontMatter {
  data: Record<string, string>;
  /** What follows the block, trimmed; the whole text as it is when there is none. */
  body: string;
}

const BLOCK = /^\s*---[ \t]*\r?\n([\s\S]*?)\r?\n---(?:\r?\n)?([\s\S]*)$/;
const ENTRY = /^\s*([A-Za-z_][\w-]*)\s*:\s*(.*)$/;
/** A text that stands indented on the next lines. */
const TEXT_FOLLOWS = /^[|>][-+\d]*\s*(#.*)?$/;
const OPEN_QUOTE = /^(["'])(?!.*\1\s*$)/;

interface Entry {
  key: string;
  indent: number;
  /** The rest of the line, and the deeper lines below it. */
  lines: string[];
}

const indentOf = (line: string): number => line.search(/\S/);

/** Whether a deeper line is part of the entry above it, though it may look like an entry of its own. */
function encloses({ lines }: Entry, line: string): boolean {
  const [first = ""] = lines;
  return !first || TEXT_FOLLOWS.test(first) || OPEN_QUOTE.test(lines.join(" ")) || !ENTRY.test(line);
}

function readValue([first = "", ...below]: string[]): string {
  if (TEXT_FOLLOWS.test(first)) return below.join(" ");
  const isNested = !first && /^-\s|^[\w-]+:(\s|$)/.test(below[0] ?? "");
  if (isNested) return "";
  const text = [first, ...below].filter(Boolean).join(" ");
  return text.replace(/^["']/, "").replace(/["']$/, "").trim();
}

/**
 * Also reads what other makers' tools write: texts over several lines, and records within, which are left out.
 * It isn't YAML, in which the usual "globs: *.ts" would be an error.
 */
export function parseFrontMatter(text: string): FrontMatter {
  const [, header, body = ""] = BLOCK.exec(text) ?? [];
  if (header === undefined) return { data: {}, body: text };
  const entries: Entry[] = [];
  for (const line of header.split(/\r?\n/)) {
    if (!line.trim()) continue;
    const above = entries.at(-1);
    const indent = indentOf(line);
    const [, key, value = ""] = ENTRY.exec(line) ?? [];
    if (above && indent > above.indent && encloses(above, line)) above.lines.push(line.trim());
    else if (key) entries.push({ key, indent, lines: [value] });
  }
  const data = Object.fromEntries(entries.map(({ key, lines }) => [key, readValue(lines)]));
  return { data, body: body.trim() };
}

/** A list on one line, separated by commas. */
export const listEntry = (value: string | undefined): string[] =>
  (value ?? "")
    .split(",")
    .map((item) => item.trim())
    .filter(Boolean);
