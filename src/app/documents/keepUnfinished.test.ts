/*
 * Runs keepUnfinished on small texts in which a bar marks the caret, and compares the whole text
 * that comes back. The rows of the first table bring their formatted text along, so their outcome
 * doesn't depend on what a formatter does. Those of the second hold only what was typed, and
 * Prettier formats it during the test. Both ways cut the mark out first and hand over its offset
 * as the one caret. The rows share no state and can stand in any order.
 */
import { format } from "prettier";
import { expect, it } from "vitest";
import { keepUnfinished } from "./keepUnfinished.ts";

/** `|` marks the caret. */
const CASES: [typed: string, formatted: string, kept: string][] = [
  ["a=1\nb();\nf() {\n  |\n}\n", "a = 1;\nb();\nf() {}\n", "a = 1;\nb();\nf() {\n  |\n}\n"],
  ["f(1, |)\nb\n", "f(1);\nb;\n", "f(1, |)\nb;\n"],
  ["[1, 2, |]\n", "[1, 2]\n", "[1, 2, |]\n"],
  ["a\nb();\n\n|\nc();\nd\n", "a;\nb();\n\nc();\nd;\n", "a;\nb();\n\n|\nc();\nd;\n"],
  ["{\n  a: 1,\n  |\n}\n", "{\n  a: 1\n}\n", "{\n  a: 1,\n  |\n}\n"],
  ["Hello |", "Hello\n", "Hello |"],
  ["key: |\n", "key:\n", "key: |\n"],
  ["a|\nb  \n", "a;\nb\n", "a|\nb\n"],
  ["# A\n*  one\n* two|\n", "# A\n\n- one\n- two\n", "# A\n*  one\n* two|\n"],
  ["Some *more* |\n", "Some _more_\n", "Some *more* |\n"],
  ["---\na: 1|\n", "***\n\na: 1\n", "---\na: 1|\n"],
  ["$$\na|\n", "$$\na\n$$\n", "$$\na|\n"],
];

it.each(CASES)("leaves the lines in which somebody is about to type on: %j", (typed, formatted, kept) => {
  // The offset of the mark is also that of the caret once the mark is gone, as nothing before it
  // moves: 17 in the first row, behind the two blanks in the braces. This takes the first bar, so
  // a text in this table can't have one of its own before the caret.
  const caret = typed.indexOf("|");
  // The mark in the expected text only shows the reader where the caret would be; it is removed
  // before the comparison, so no row checks a position.
  expect(keepUnfinished(typed.replace("|", ""), formatted, [caret])).toBe(kept.replace("|", ""));
});

/** Null: nothing is left out. */
const FORMATTED: [parser: string, typed: string, kept: string | null][] = [
  ["typescript", "const a='x'|\n", 'const a = "x"\n'],
  ["typescript", "const a='x'|;\n", null],
  ["typescript", "const a='x';|\nb\n", null],
  ["typescript", "const a = {b:1,c:'d'}|\n", 'const a = { b: 1, c: "d" }\n'],
  ["typescript", "f('x', [a,b|])\n", 'f("x", [a, b])\n'],
  ["typescript", "f(|  x)\n", "f(  x)\n"],
  ["css", "a { top: 1.0|; }\n", "a { top: 1.0; }\n"],
  ["css", "i { top:0 }\nb {\n  top: 0;\n}\na:hover|\n", "i {\n  top: 0;\n}\nb {\n  top: 0;\n}\na:hover\n"],
  ["typescript", "const b = (price+tax)|\n", "const b = (price+tax)\n"],
  ["typescript", "x=1\nconst b = (price|)\n", "x = 1;\nconst b = (price)\n"],
  ["typescript", "f(1,|)\n", "f(1,)\n"],
  ["typescript", "f('it|')\n", "f('it')\n"],
  ["typescript", "if (a) {|}\n", "if (a) {}\n"],
  ["typescript", "const m = new Map<string|\n", "const m = new Map<string\n"],
  ["typescript", "type A = { a: string, b?: num| };\n", "type A = { a: string, b?: num };\n"],
  ["markdown", "Text before\n*|\n", "Text before\n*\n"],
  ["typescript", "type A = { a: string;| };\n", "type A = { a: string; };\n"],
  ["yaml", "jobs:\n  build|\n", "jobs:\n  build\n"],
  [
    "typescript",
    "go(firstArgument, secondArgument, thirdArgument, fourthArgument, fifthArgument, sixth|)\n",
    "go(firstArgument, secondArgument, thirdArgument, fourthArgument, fifthArgument, sixth)\n",
  ],
  ["typescript", "const a = {\n  b: 1,\n  c: 2|\n}\n", "const a = {\n  b: 1,\n  c: 2\n};\n"],
  ["json", '{\n  "a": 1,|\n}\n', '{\n  "a": 1,\n}\n'],
  ["markdown", "#  A\n\n* one\n* |\n\nA *B*\n", "# A\n\n* one\n* \n\nA _B_\n"],
  ["markdown", "* one\n|\n", "* one\n\n"],
  ["markdown", "* one|\n* two\n", "* one\n* two\n"],
  ["markdown", "1) one\n\n   *a*\n2|\n", "1) one\n\n   *a*\n2\n"],
  ["markdown", "* one\n\nText|\n", null],
  ["markdown", "~~~\na\n~~~|\n", "~~~\na\n~~~\n"],
  ["markdown", "* a\n* b\n***\n\n* c|\n* d\n", "* a\n* b\n***\n\n* c\n* d\n"],
  ["css", "a { top: .5px; left: 1px| }\n", "a { top: .5px; left: 1px }\n"],
  ["yaml", "a:   1\nb:\n- c\n- |\n", "a: 1\nb:\n- c\n- \n"],
  ["yaml", "a:\n    b: 1\n    |\nc:   1\n", "a:\n    b: 1\n    \nc: 1\n"],
  ["yaml", "a:\n    b:   1\n    c: 2|\n", "a:\n    b:   1\n    c: 2\n"],
  ["typescript", "function f() {\n    a()\n    b();|\n}\n", "function f() {\n  a();\n  b();\n}\n"],
  ["html", "<div>\n    <p>a</p>\n    <p>b|</p>\n</div>\n", null],
  ["markdown", "| Name | Age |\n| --- | --- |\n| Ad|\n", "| Name | Age |\n| ---- | --- |\n| Ad\n"],
];

it.each(FORMATTED)("formats what nobody is typing (%s): %j", async (parser, typed, kept) => {
  // The last bar, since a Markdown table has its own: in the row with "Ad" the first is at 0, the
  // caret at 33.
  const caret = typed.lastIndexOf("|");
  const text = typed.slice(0, caret) + typed.slice(caret + 1);
  // Without other options Prettier's defaults decide on quotes and semicolons, and a text that it
  // can't parse fails its row.
  const formatted = await format(text, { parser });
  // For null the formatter's own output is expected, as with the caret before a semicolon already
  // typed.
  expect(keepUnfinished(text, formatted, [caret])).toBe(kept ?? formatted);
});
