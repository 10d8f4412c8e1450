/*
 * Checks where long text is cut, above all that no emoji is split.
 */
import { expect, test } from "vitest";
import { clip, clipLine } from "./clip.ts";

// With length 4, three units are kept; that falls inside the emoji at 2 to 3, so the cut moves
// back to 2.
test.each([
  ["four", 4, undefined, "four"],
  ["fives", 4, undefined, "fiv…"],
  ["a b c", 3, undefined, "a…"],
  ["sixty-one", 6, 3, "six…"],
  ["ab😀cd", 4, undefined, "ab…"],
  ["ab👩‍💻cd", 6, undefined, "ab…"],
  [`${"a".repeat(200)}👩‍💻cd`, 203, undefined, `${"a".repeat(200)}…`],
])("%j in %i characters", (text, length, kept, expected) => {
  expect(clip(text, length, kept)).toBe(expected);
});

test("a clipped line has no breaks", () => {
  expect(clipLine(" one\n\n two three ", 8)).toBe("one two…");
});
