/*
 * Pins down which lines survive when two people change one text, under three merges that tolerate
 * ever closer changes. A row holds a label, the common text, theirs, own and the expected result,
 * where null means that the merge refuses.
 */
import { expect, test } from "vitest";
import { merge, mergeAsked, mergeOver } from "./merge.ts";

// Insertions at one spot are joined, but replacements of one line are refused: the empty text
// counts as a single line "", which both replace.
test.each([
  ["in two places", "a\nb\nc\nd\n", "A\nb\nc\nd\n", "a\nb\nc\nD\n", "A\nb\nc\nD\n"],
  ["both at the end", "a\n", "a\ntheirs\n", "a\nown\n", "a\ntheirs\nown\n"],
  ["one adds above what the other changes", "a\nb\n", "a\nB\n", "a\nown\nb\n", "a\nown\nB\n"],
  ["in alike lines", "x\nx\nx\n", "x\nx\n", "x\nown\nx\nx\n", null],
  ["both into an empty text", "", "theirs", "own", null],
  ["both at the end of a text without a line's end", "a", "a\ntheirs", "a\nown", "a\ntheirs\nown"],
  ["the same", "a\nb\n", "a\nnew\nb\n", "a\nnew\nb\nown\n", "a\nnew\nb\nown\n"],
  ["the same line otherwise", "a\nb\n", "A\nb\n", "aa\nb\n", null],
  ["side by side", "a\nb\n", "A\nb\n", "a\nB\n", "A\nB\n"],
  ["one adds behind what the other takes out", "a\nb\nc\n", "a\nc\n", "a\nb\nown\nc\n", "a\nown\nc\n"],
])("asked: %s", (_, before, theirs, own, joined) => {
  // Theirs goes before own: at one spot their insertion lands above.
  expect(mergeAsked(before, theirs, own)).toBe(joined);
});

// Stricter: two insertions behind "a" already touch, hence null.
test.each([
  ["in two places", "a\nb\nc\nd\n", "A\nb\nc\nd\n", "a\nb\nc\nD\n", "A\nb\nc\nD\n"],
  ["both at the end", "a\n", "a\ntheirs\n", "a\nown\n", null],
  ["above a last line that is gone", "a\nb\nc\nd\n", "a\nb\nc\n", "A\nb\nc\nd\n", "A\nb\nc\n"],
  [
    "in the last block, above a new one",
    "f {\n  a\n}\n",
    "f {\n  a\n}\ng {\n  b\n}\n",
    "f {\n  a1\n}\n",
    "f {\n  a1\n}\ng {\n  b\n}\n",
  ],
  [
    "at the end of the last block",
    "f {\n  a\n}\n",
    "f {\n  a\n}\n\ng {\n  b\n}\n",
    "f {\n  a\n  c\n}\n",
    "f {\n  a\n  c\n}\n\ng {\n  b\n}\n",
  ],
  [
    "in the last function, above another",
    "f:\n  a\n",
    "f:\n  a\n\n\ng:\n  b\n",
    "f:\n  a1\n",
    "f:\n  a1\n\n\ng:\n  b\n",
  ],
  [
    "in a block, above one with the same lines",
    "f {\n  a\n}\n",
    "f {\n  a\n}\n\ng {\n  a\n}\n",
    "f {\n  a\n  c\n}\n",
    "f {\n  a\n  c\n}\n\ng {\n  a\n}\n",
  ],
  ["in the first line of one of two alike", "@test\nf\n", "@test\ng\n@test\nf\n", "@only\nf\n", null],
  ["in one of two blank lines", "a\n\n\nb\n", "a\n\n\nB\n", "a\nc\n\nb\n", "a\nc\n\nB\n"],
])("unasked: %s", (_, before, theirs, own, joined) => {
  expect(merge(before, theirs, own)).toBe(joined);
});

test("over: his own line where both have changed it, and theirs beside it", () => {
  const before = "a\nb\nc\nd\ne\n";
  // Their change of "a" and "b" is taken line by line, so "A" stays though "B" yields to "own".
  expect(mergeOver(before, "A\nB\nc\nd\nE\n", "a\nown\nc\nd\ne\n")).toBe("A\nown\nc\nd\nE\n");
  // Their insertion right above "d" doesn't overlap the replaced "d", so both stay, theirs first.
  expect(mergeOver(before, "a\nc\ntheirs\nd\ne\n", "a\nb\nc\nown\ne\n")).toBe("a\nc\ntheirs\nown\ne\n");
});
