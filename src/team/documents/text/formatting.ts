/** Marks of Markdown around a selection or in front of its lines. */

export const FORMAT_TOOLBAR = [
  ["h1", "H1", "Heading"],
  ["h2", "H2", "Subheading"],
  ["bold", "B", "Bold (⌘B)"],
  ["italic", "I", "Italic (⌘I)"],
  ["bullet", "•", "Bulleted list"],
  ["number", "1.", "Numbered list"],
  ["task", "☐", "Checklist"],
  ["quote", "❝", "Quote"],
  ["code", "</>", "Code"],
  ["link", "Link", "Link (⌘K)"],
  ["table", "Table", "Table"],
] as const;
/**
 * The first column of the toolbar rows is the source of this type, so a new row there adds an
 * action here too.
 */
export type FormatAction = (typeof FORMAT_TOOLBAR)[number][0];

/**
 * Looked up before LINE_MARKS. An action found in neither table inserts the Markdown table, so a
 * new action needs an entry in one of the two.
 */
const WRAPS: Partial<Record<FormatAction, readonly [before: string, after: string, placeholder: string]>> = {
  bold: ["**", "**", "text"],
  italic: ["_", "_", "text"],
  code: ["`", "`", "code"],
  link: ["[", "](https://)", "link text"],
};

const LINE_MARKS: Partial<Record<FormatAction, (line: number) => string>> = {
  h1: () => "# ",
  h2: () => "## ",
  bullet: () => "- ",
  number: (line) => `${line}. `,
  task: () => "- [ ] ",
  quote: () => "> ",
};
/**
 * The checklist mark has to come before the plain bullet: with the bullet first, "- [x] done"
 * would lose only "- " and keep "[x] ".
 */
const ANY_LINE_MARK = /^(?:#{1,6} |- \[[ xX]\] |[-*] |\d+\. |> )/;

const TABLE = "\n| Column | Column |\n| --- | --- |\n| | |\n";

interface Formatted {
  text: string;
  /** The new selection. */
  start: number;
  end: number;
}

export function applyFormatting(text: string, start: number, end: number, action: FormatAction): Formatted {
  const replace = (from: number, to: number, next: string) => text.slice(0, from) + next + text.slice(to);
  const wrap = WRAPS[action];
  if (wrap) {
    const [before, after, placeholder] = wrap;
    const inner = text.slice(start, end) || placeholder;
    // With "a word b", 2 to 6 and bold, first is 4 and the new selection 4 to 8: the word without
    // its marks, or the placeholder, ready to be typed over.
    const first = start + before.length;
    return { text: replace(start, end, before + inner + after), start: first, end: first + inner.length };
  }
  const markOf = LINE_MARKS[action];
  if (!markOf) return { text: replace(end, end, TABLE), start: end + TABLE.length, end: end + TABLE.length };
  // At 0 there is nothing to search. lastIndexOf takes a negative place for 0 and would find a
  // line break there, which would skip the empty first line.
  const from = start > 0 ? text.lastIndexOf("\n", start - 1) + 1 : 0;
  const lineEnd = text.indexOf("\n", end);
  const to = lineEnd < 0 ? text.length : lineEnd;
  const block = text
    .slice(from, to)
    .split("\n")
    .map((line, index) => markOf(index + 1) + line.replace(ANY_LINE_MARK, ""))
    .join("\n");
  return { text: replace(from, to, block), start: from, end: from + block.length };
}
