/*
 * Checks three helpers of the editor without a widget or a repository: the marks beside changed
 * lines, the letter for a git status and the list of opened files. The first two run through
 * tables of cases, the last folds a row of paths into a history step by step.
 */
import { expect, it, test } from "vitest";
import { gitLetter } from "./gitLetters.ts";
import { type LineMark, lineMarks } from "./lineMarks.ts";
import { openInHistory } from "./useFileHistory.ts";

/**
 * Without a last line the mark covers the single line `from`.
 */
const mark = (kind: LineMark["kind"], from: number, to = from) => ({ kind, from, to });

test.each<[string, string | null, string, LineMark[]]>([
  ["the same text", "a\nb", "a\nb", []],
  ["a file that is new", null, "a\nb", [mark("added", 1, 2)]],
  ["a changed line", "a\nb\nc", "a\nx\nc", [mark("modified", 2)]],
  ["a line that became two", "a\nb\nc", "a\nx\ny\nc", [mark("modified", 2, 3)]],
  ["added lines", "a\nc", "a\nb\nc", [mark("added", 2)]],
  ["the first line gone", "a\nb", "b", [mark("deleted", 1)]],
  ["other line ends", "a\r\nb", "a\nb", []],
])("marks %s", (_name, baseline, text, marks) => {
  expect(lineMarks(baseline, text)).toEqual(marks);
});

test.each([
  ["??", "U"],
  [" M", "M"],
  ["AM", "A"],
  ["RD", "D"],
  ["UU", "U"],
])("git's %j is %s", (status, letter) => {
  expect(gitLetter(status)).toBe(letter);
});

it("keeps the way through the opened files", () => {
  const file = (path: string) => ({ root: "/r", path });
  const open = (start: Parameters<typeof openInHistory>[0], ...paths: string[]) =>
    paths.reduce((history, path) => openInHistory(history, file(path)), start);
  // The start of each history: with index -1 nothing is kept before the first file.
  const none = { files: [], index: -1 };
  expect(open(none, "a", "b", "b")).toEqual({ files: [file("a"), file("b")], index: 1 });
  // Index 0 is the state after going back from b to a, so opening c drops b.
  expect(open({ ...open(none, "a", "b"), index: 0 }, "c").files).toEqual([file("a"), file("c")]);
  // These are 51 files named 0 to 50, one more than the history keeps, so 0 falls out and 1 stands
  // first.
  const many = open(none, ...Array.from({ length: 51 }, (_, index) => `${index}`));
  expect([many.files.length, many.files[0]]).toEqual([50, file("1")]);
});
