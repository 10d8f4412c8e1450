/*
 * Checks that one user's edit can be taken back in a text that others have changed since. Each
 * case tells in marked text what he did; from that come the text as he left it and the edit that
 * undoes his work. `fitEdits` finds the place of this edit in the later text, `applyTo` carries it
 * out there, and the result must be the last entry of the case. null there means that the undo has
 * to be refused.
 */
import { expect, it } from "vitest";
import { applyTo, fitEdits } from "./fitEdits.ts";

/** `[]` mark what the user has typed, and <> what he has deleted. */
const CASES: [name: string, typed: string, later: string, undone: string | null][] = [
  ["a line above", "a\n[own\n]b\n", "x\na\nown\nb\n", "x\na\nb\n"],
  ["a line right above", "a[\nown]\nb\n", "a\nx\nown\nb\n", "a\nx\nb\n"],
  ["a line right below", "a[\nown]\nb\n", "a\nown\nx\nb\n", "a\nx\nb\n"],
  ["other indentation", "if (a) {\n[    own();\n]}\n", "if (a) {\n  own();\n}\n", "if (a) {\n}\n"],
  ["signs of a formatter", "a\n[const b='c']\nd\n", 'a\nconst b = "c";\nd\n', "a\n\nd\n"],
  ["signs in a line that was there", "f(a[, b])\n", "f(a, b);\n", "f(a);\n"],
  ["a line in several", "f(a, b[, c])\n", "f(\n  a,\n  b,\n  c,\n)\n", "f(a, b)\n"],
  ["a word elsewhere in the line", "epsilon[ two]\n", "EPSILON two\n", "EPSILON\n"],
  ["a word behind his own line", "a[\nmine]\nb\n", "a\nmine theirs\nb\n", "a\n theirs\nb\n"],
  ["his line taken away", "a[\nmine]\nb\n", "a\nb\n", "a\nb\n"],
  ["a part of his lines taken away", "a[\none\ntwo]\nb\n", "a\ntwo\nb\n", "a\nb\n"],
  ["the last of his lines taken away", "a\n[b(c);\nd(e);\n]f\n", "a\nb(c);\nf\n", "a\nf\n"],
  ["the first of his lines taken away", "a\n[b(c);\nd(e);\n]f\n", "a\nd(e);\nf\n", "a\nf\n"],
  [
    "the line changed that he has copied",
    "a\nb(c);\n[b(c);\n]d\n",
    "a\nb(x, c);\nb(c);\nd\n",
    "a\nb(x, c);\nd\n",
  ],
  ["his copy of a line changed", "a\n[b(c);\n]b(c);\nd\n", "a\nb(x, c);\nb(c);\nd\n", "a\nb(x, c);\nd\n"],
  ["one of two copies taken away", "a\nb(c);\n[b(c);\n]d\n", "a\nb(c);\nd\n", "a\nb(c);\nd\n"],
  [
    "one of two copies taken away, which may be his",
    "a\n[b(c);\n]b(c);\nd\n",
    "a\nb(c);\nd\n",
    "a\nb(c);\nd\n",
  ],
  ["his word changed", "a[ two]\n", "a three\n", "a three\n"],
  ["his line changed", "a[\nconst b = 1;]\nc\n", "a\nconst b = 10;\nconst d = 2;\nc\n", null],
  ["words among his own", "a[\nf(b)]\nc\n", "a\nf(x, b)\nc\n", null],
  ["a call around his own", "a[\nf()]\nc\n", "a\ng(f())\nc\n", null],
  ["a sign to his word", "[own ]a\n", "own! a\n", null],
  ["an operator among his words", "a\n[if (b > c) d]\n", "a\nif (b < c) d;\n", null],
  ["a sign at the end of the line", "a[ own]\n", "a own;\n", "a;\n"],
  ["a word around which he has deleted", "a<b>c\n", "d\n", null],
  ["his deleted line once more", "a<\nb c>\nd\n", "a\nb c\nd\n", "a\nb c\nd\n"],
  ["words before his sign", "f(a[)]\n", "f(a, 1)\ng(b)\n", null],
  ["a sign elsewhere in the line", "f(a[)]\n", "x = f(a)\n", "x = f(a\n"],
  ["a line above deleted words", "a\n<b\n>c\n", "x\na\nc\n", "x\na\nb\nc\n"],
  ["another word before deleted ones", "## a< b>\nc\n", "## d\nc\n", "## d b\nc\n"],
  ["a longer word before deleted ones", "x\na< b>\nc\n", "x\na2\nc\n", "x\na2 b\nc\n"],
  ["other lines in place of the one before deleted words", "x\na< b>\nc\n", "x\nd\ne\nc\n", null],
  ["a word behind signs", "a\n[// ]b += c;\n}\n", "a\n// d += c;\n}\n", "a\nd += c;\n}\n"],
  ["the only word behind signs", "a\n  [// ]b;\nc\n", "a\n  // d;\nc\n", "a\n  d;\nc\n"],
  ["deleted words brought back", "a\n<b\n>c\n", "a\nb\nc\n", "a\nb\nc\n"],
  ["deleted letters brought back", "it d<oes.>\nb\n", "it does.\nb\n", "it does.\nb\n"],
  [
    "deleted letters and lines brought back",
    "a d<oes.\nIt w>ell\n",
    "a does.\nIt well\n",
    "a does.\nIt well\n",
  ],
  ["an indentation brought back", "a:\n<  >b: 1\nc\n", "a:\n  b: 1\nc\n", "a:\n  b: 1\nc\n"],
  ["deleted letters of another word", "total<0> = 1\n", "sum = 1\n", null],
  ["deleted words beside others", "a< b> c\n", "a c d\n", "a b c d\n"],
  ["another line instead of a deleted one", "a\n<b\n>c\n", "a\nx\nc\n", "a\nx\nb\nc\n"],
  [
    "a line above a block",
    "a\n[f() {\n  g();\n}\n]b {\n}\n",
    "x\na\nf() {\n  g();\n}\nb {\n}\n",
    "x\na\nb {\n}\n",
  ],
  ["a word below blanks", "a {[\n  ]}\nb\n", "a {\n  }\nb c\n", "a {}\nb c\n"],
  [
    "signs around a piece of a line",
    "const a = {b: 1[, c: 'd'}]\n",
    'const a = { b: 1, c: "d" };\n',
    "const a = {b: 1\n",
  ],
  ["signs in several lines", "[f({a: 1})\n]b\n", "f({\n  a: 1,\n});\nb\n", "b\n"],
  [
    "a letter in a line without blanks",
    "守塔人住在小屋里[很久了]\n",
    "守塔人住在大屋里很久了\n",
    "守塔人住在大屋里\n",
  ],
  [
    "deeper lines around deleted ones",
    "for a:\n  b\n<  c\n>d\n",
    "with e:\n  for a:\n    b\nd\n",
    "with e:\n  for a:\n    b\n    c\nd\n",
  ],
  ["a line end that he has put in", "a[\n]b\nc\n", "a\nb\nx\nc\n", "ab\nx\nc\n"],
  ["a replaced word", "a <b>[own] c\n", "a own c d\n", "a b c d\n"],
  ["an operator among replaced words", "<a+b>[a + b;]\nc\n", "a - b;\nc\n", null],
  ["a replaced word changed", "a <b>[own] c\n", "a other c\n", null],
];

// Each row is spread over the four parameters, and its name takes the place of %s, so a failure
// tells which case it was.
it.each(CASES)("takes back what was typed after others have written: %s", (_name, typed, later, undone) => {
  // The edit goes backwards: what he typed is its `old`, which has to go. The match runs over line
  // ends but stops at the first "]", so typed text in a case can't hold one.
  const old = /\[([^\]]*)\]/.exec(typed)?.[1] ?? "";
  // What he deleted is put in again. A ">" alone is no mark: "[if (b > c) d]" has no "<" before
  // it, and leaves this empty.
  const text = /<([^>]*)>/.exec(typed)?.[1] ?? "";
  // Built again as they stand in the case, to find and replace them in one piece. Where a case has
  // both, <> must come right before [], as in "a <b>[own] c"; in another order they wouldn't be
  // found.
  const marks = `${text && `<${text}>`}${old && `[${old}]`}`;
  // Counted in the marked text, but right for `before` too, as nothing in front of the marks is
  // taken out. "a <b>[own] c" gives 2, where "own" begins in "a own c".
  const offset = typed.indexOf(marks);
  // The text as he left it: typed words stay and deleted ones are missing. `replace` gives "$" a
  // meaning of its own in `old`, so typed text in a case should do without it.
  const before = typed.replace(marks, old);
  // With the default options, one edit that can't be placed makes the whole result null. In "a
  // line above", "own\n" at 2 is found again at 4, behind the new "x\n", and goes from there.
  const fitted = fitEdits([{ offset, old, text }], before, later);
  // An empty list is truthy, so `later` comes back unchanged where others have already taken his
  // line away: "a\nb\n" stays "a\nb\n". Only null skips `applyTo`, and `toBe` then compares it
  // with the null of the case.
  expect(fitted && applyTo(later, fitted)).toBe(undone);
});
