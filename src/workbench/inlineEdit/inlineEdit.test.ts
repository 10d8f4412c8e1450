/*
 * Covers the way from a model's answer to the text under review. `proposeEdit` runs against a
 * local server that streams a fixed answer, while the composing, the half-written text and the
 * line comparison are called directly.
 */
import { expect, it, onTestFinished, test } from "vitest";
import { buildSettings } from "../../lib/buildSettings.ts";
import { startTestServer } from "../../services/testing/httpServer.ts";
import { lineDiff } from "../diff/lineDiff.ts";
import { composeReview, type HunkState } from "./composeReview.ts";
import { type Proposal, proposeEdit, textWhileWriting } from "./proposeEdit.ts";

const BEFORE = "a\nb\nc\nd\ne";
const AFTER = "a\nB1\nB2\nc\ne";

// The places are start line and line count. A removed "d" shows 0 lines and starts where "e" now
// stands. An empty list of decisions leaves both pending, which reads as the proposal.
test.each<[HunkState[], string, [start: number, lines: number][]]>([
  [
    [],
    AFTER,
    [
      [2, 2],
      [5, 0],
    ],
  ],
  [
    ["rejected", "accepted"],
    "a\nb\nc\ne",
    [
      [2, 1],
      [4, 0],
    ],
  ],
  [
    ["accepted", "rejected"],
    "a\nB1\nB2\nc\nd\ne",
    [
      [2, 2],
      [5, 1],
    ],
  ],
  [
    ["rejected", "rejected"],
    BEFORE,
    [
      [2, 1],
      [4, 1],
    ],
  ],
])("with the decisions %j the text is %j", (states, text, places) => {
  const review = composeReview(lineDiff(BEFORE, AFTER), states);
  expect(review.text).toBe(text);
  expect(review.hunks.map(({ startLine, lineCount }) => [startLine, lineCount])).toEqual(places);
});

test.each([
  ["b\n", "B", "a\nB\nc"],
  ["b\n", "B\n", "a\nB\nc"],
  ["b", "B\n", "a\nB\nc"],
])("in place of %j, the answer %j keeps the lines apart", async (selection, answer, text) => {
  // One event with the entire answer, then the end mark of the stream.
  const delta = `data: ${JSON.stringify({ delta: answer })}\n\ndata: [DONE]\n\n`;
  const server = await startTestServer((_, response) => void response.end(delta));
  onTestFinished(server.close);
  buildSettings.controlPlaneBase = server.url;
  // The line break after "b" belongs either to the selection or to what follows, so the file is
  // "a\nb\nc" in each row.
  const part = { before: "a\n", selection, after: selection.endsWith("\n") ? "c" : "\nc" };
  const shown: Proposal[] = [];
  const question = { instruction: "Shout", path: "a.txt", part };
  await proposeEdit(question, (proposal) => shown.push(proposal), new AbortController().signal);
  expect(shown.at(-1)).toEqual({ text, isWhole: true });
});

it("shows what is written so far in place of the lines that it replaces", () => {
  const part = { before: "x\n", selection: "one\ntwo\nthree", after: "\ny" };
  // Two lines are written, so two of the three selected ones give way and "three" still stands.
  // Four written lines leave nothing of the selection.
  expect(textWhileWriting(part, "ONE\nTW")).toBe("x\nONE\nTW\nthree\ny");
  expect(textWhileWriting(part, "1\n2\n3\n4")).toBe("x\n1\n2\n3\n4\ny");
});

it("compares files of any length", () => {
  // A full table of line pairs would need 200,000 × 200,000 cells, so this passes only with a
  // comparison that avoids it.
  const lines = Array.from({ length: 200_000 }, (_, index) => `line ${index}`);
  const changed = lines.with(150_000, "other");
  expect(lineDiff(lines.join("\n"), changed.join("\n")).map(({ kind }) => kind)).toEqual([
    "equal",
    "change",
    "equal",
  ]);
  expect(lineDiff("", lines.join("\n"))).toHaveLength(1);
});
