/*
 * Checks the pure text functions behind the editor: the smallest change between two texts, the
 * widening of edits to whole characters, the Markdown marks and the passages that move along with
 * the text. No editor is opened; shared texts are real Yjs texts. Places count UTF-16 units, so an
 * emoji takes two.
 */
import { Text } from "@codemirror/state";
import { expect, test } from "vitest";
import * as Y from "yjs";
import { applyFormatting, type FormatAction } from "./formatting.ts";
import { markPassage } from "./passage.ts";
import { wholeCharacters } from "./sharedTextBinding.ts";
import { applyTextDiff, findChange } from "./textDiff.ts";

/**
 * The text belongs to a document because passages resolve their places through it.
 */
const shared = (content: string) => {
  const text = new Y.Doc().getText("body");
  text.insert(0, content);
  return text;
};

// Each row holds the text before, the text after, and the expected start, number of units removed
// and text inserted. Where several changes would do, as from "aaa" to "aa", the latest place wins,
// since equal beginnings are matched first.
test.each([
  ["abc", "abXc", [2, 0, "X"]],
  ["one two three", "one 2 three", [4, 3, "2"]],
  ["same", "same", [4, 0, ""]],
  ["aaa", "aa", [2, 1, ""]],
  // Both emoji begin with the same half; two of the others end with the same.
  ["a😀b", "a😁b", [1, 2, "😁"]],
  ["😀", "😁😀", [0, 0, "😁"]],
  ["😀", "😀😁", [2, 0, "😁"]],
  ["x\u{1F600}", "x\u{1FA00}", [1, 2, "\u{1FA00}"]],
])("%j becomes %j by one small change", (before, after, [start, removed, inserted]) => {
  expect(findChange(before, after)).toEqual({ start, removed, inserted });
  const text = shared(before);
  applyTextDiff(text, after);
  expect(text.toString()).toBe(after);
});

test("an editor that replaces half an emoji changes the whole one for others", () => {
  const doc = Text.of(["a😀b"]);
  // The units are a, two halves and b, so 2 to 3 is the second half alone. The first half at 1 is
  // taken along, and both are replaced.
  expect(wholeCharacters(doc, 2, 3, "\ude01")).toEqual({ from: 1, to: 3, insert: "😁" });
  expect(wholeCharacters(doc, 0, 1, "")).toEqual({ from: 0, to: 1, insert: "" });
  expect(wholeCharacters(doc, 4, 4, "c")).toEqual({ from: 4, to: 4, insert: "c" });
});

// Brackets show the selection before and after. In the numbered list it begins at the end of one
// line and ends inside the third, yet all three lines get their marks and the fourth stays.
test.each<[FormatAction, string, string]>([
  ["bold", "a [word] b", "a **[word]** b"],
  ["italic", "[]", "_[text]_"],
  ["link", "[here]", "[[here]](https://)"],
  ["h2", "x\n# He[]ad\ny", "x\n[## Head]\ny"],
  ["number", "- a[\n- b\n* ]c\nd", "[1. a\n2. b\n3. c]\nd"],
  ["bullet", "[1. a\n2. b]", "[- a\n- b]"],
  ["task", "[- [x] done]", "[- [ ] done]"],
  ["quote", "\n[]", "\n[> ]"],
  ["table", "a[b]c", "ab\n| Column | Column |\n| --- | --- |\n| | |\n[]c"],
])("%s of %j", (action, before, after) => {
  // The selection stands between the first "[" and the last "]" that aren't part of a mark.
  const [start, end] = [before.indexOf("["), before.lastIndexOf("]") - 1];
  // For "a [word] b" start is 2 and end is 6, one less than the place of "]", because "[" is taken
  // out of the text as well.
  const inner = before.slice(start + 1, end + 1);
  const result = applyFormatting(before.slice(0, start) + inner + before.slice(end + 2), start, end, action);
  const { text } = result;
  expect(
    `${text.slice(0, result.start)}[${text.slice(result.start, result.end)}]${text.slice(result.end)}`,
  ).toBe(after);
});

test("a passage is found again after others wrote around it, and not after it was deleted", () => {
  const text = shared("First. Second. Third.");
  const passage = markPassage(text, 7, 14);
  text.insert(0, "Before. ");
  text.insert(22, "!");
  // Eight units in front move 7 to 14 on to 15 to 22. The "!" is written exactly at the end and
  // stays outside.
  expect(passage.find()).toEqual({ start: 15, end: 22 });
  // This removes 10 to 25, the whole passage included, so both its ends fall on the same place.
  text.delete(10, 15);
  expect(passage.find()).toBeNull();
  expect(passage.end()).toBeLessThanOrEqual(text.length);
});
