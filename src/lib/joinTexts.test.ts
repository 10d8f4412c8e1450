/*
 * Checks how two edits of one text are joined line by line: rows give the common text, theirs,
 * one's own and the result, with null where the join is refused.
 */
import { expect, test } from "vitest";
import { joinApart, joinTexts } from "./joinTexts.ts";

// Even an empty text splits into one line, so filling it replaces that line instead of adding.
// Side by side, the ranges 0 to 1 and 1 to 2 share a border, which is enough to meet.
test.each([
  ["in two places", "a\nb\nc\nd\n", "A\nb\nc\nd\n", "a\nb\nc\nD\n", "A\nb\nc\nD\n"],
  ["both at the end", "a\n", "a\ntheirs\n", "a\nown\n", "a\ntheirs\nown\n"],
  ["both into an empty text", "", "theirs", "own", null],
  ["both at the end of a text without a line's end", "a", "a\ntheirs", "a\nown", "a\ntheirs\nown"],
  ["the same", "a\nb\n", "a\nnew\nb\n", "a\nnew\nb\nown\n", "a\nnew\nb\nown\n"],
  ["the same line otherwise", "a\nb\n", "A\nb\n", "aa\nb\n", null],
  ["side by side", "a\nb\n", "A\nb\n", "a\nB\n", null],
  ["one adds behind what the other takes out", "a\nb\nc\n", "a\nc\n", "a\nb\nown\nc\n", null],
])("%s", (_, before, theirs, own, joined) => {
  expect(joinTexts(before, theirs, own)).toBe(joined);
});

// Two additions in one place are joined above but give null here.
test.each([
  ["in two places", "a\nb\nc\nd\n", "A\nb\nc\nd\n", "a\nb\nc\nD\n", "A\nb\nc\nD\n"],
  ["both at the end", "a\n", "a\ntheirs\n", "a\nown\n", null],
  ["above a file's end that isn't written yet", "a\nb\nc\nd\n", "a\nb\nc\n", "A\nb\nc\nd\n", null],
])("unasked: %s", (_, before, theirs, own, joined) => {
  expect(joinApart(before, theirs, own)).toBe(joined);
});
