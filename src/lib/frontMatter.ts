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
  /** The rest of the line, and the deeper lines below it as they stand there. */
  lines: string[];
}

const indentOf = (line: string): number => line.search(/\S/);

/** Whatever stands deeper belongs to the text. */
const isOpenText = ({ lines }: Entry): boolean =>
  TEXT_FOLLOWS.test(lines[0] ?? "") || OPEN_QUOTE.test(lines.join(" "));

/** Whether a deeper line is part of the entry above it, though it may look like an entry of its own. */
const encloses = (above: Entry, line: string): boolean =>
  !withoutComment(above.lines[0] ?? "") || isOpenText(above) || !ENTRY.test(line);

const isListItem = (line: string): boolean => /^\s*-(\s|$)/.test(line);

/** The items of a list may stand as far left as its name. */
const isItemOf = ({ indent, lines }: Entry, line: string): boolean =>
  isListItem(line) && indentOf(line) === indent && !withoutComment(lines[0] ?? "");

const joinLines = (lines: readonly string[]): string => lines.map(withoutComment).join(" ").trim();

/** Whether the line ends the entry's list: its "]" may stand as far left as the entry itself. */
const endsListOf = ({ lines }: Entry, line: string): boolean =>
  /^\s*\]/.test(line) && /^\[[^\]]*$/.test(joinLines(lines));

const withoutQuotes = (text: string): string => text.replace(/^["']/, "").replace(/["']$/, "").trim();

/** A comment is told from text such as "Fix #12" by the blanks around its mark. */
const withoutComment = (line: string): string => line.replace(/(^|\s)#(\s.*)?$/, "").trim();

/** Writes the items as a list on one line, which `listEntry` takes apart. */
const joinItems = (items: readonly string[]): string =>
  items
    .map((item) => withoutQuotes(withoutComment(item)))
    .filter(Boolean)
    .join(", ");

function readValue([first = "", ...rest]: string[]): string {
  const below = rest.map((line) => line.trim());
  if (TEXT_FOLLOWS.test(first)) return below.join(" ");
  const isEmpty = !withoutComment(first);
  if (isEmpty && below.length > 0 && below.every(isListItem))
    return joinItems(below.map((line) => line.slice(1)));
  if (isEmpty && /^-\s|^[\w-]+:(\s|$)/.test(below[0] ?? "")) return "";
  const text = [first, ...below].filter(Boolean).join(" ");
  const [, list] = /^\[(.*)\]$/s.exec(joinLines([first, ...below])) ?? [];
  if (list !== undefined) return joinItems(listEntry(list));
  const [quoted] = /^(["']).*?\1(?=\s+#(\s|$))/.exec(text) ?? [];
  return withoutQuotes(quoted ?? (/^["']/.test(text) ? text : withoutComment(text)));
}

function readEntries(header: string): Entry[] {
  const entries: Entry[] = [];
  for (const line of header.split(/\r?\n/)) {
    const above = entries.at(-1);
    const indent = indentOf(line);
    const isText = above && indent > above.indent && isOpenText(above);
    if (!line.trim() || (line[indent] === "#" && !isText)) continue;
    const [, key, value = ""] = ENTRY.exec(line) ?? [];
    const isBelow =
      above &&
      (indent > above.indent ? encloses(above, line) : isItemOf(above, line) || endsListOf(above, line));
    if (isBelow) above.lines.push(line);
    else if (key) entries.push({ key, indent, lines: [value] });
  }
  return entries;
}

/**
 * Also reads what other makers' tools write: texts over several lines, and records within, which are left out.
 * It isn't YAML, in which the usual "globs: *.ts" would be an error.
 */
export function parseFrontMatter(text: string): FrontMatter {
  const [, header, body = ""] = BLOCK.exec(text) ?? [];
  if (header === undefined) return { data: {}, body: text };
  const data = Object.fromEntries(readEntries(header).map(({ key, lines }) => [key, readValue(lines)]));
  return { data, body: body.trim() };
}

/**
 * A list on one line, separated by commas, its items in quotes or not. Commas in braces belong to a pattern, such as
 * "*.{ts,tsx}".
 */
export const listEntry = (value: string | undefined): string[] =>
  (value?.match(/(\{[^{}]*\}|[^,])+/g) ?? []).map((item) => withoutQuotes(item.trim())).filter(Boolean);
