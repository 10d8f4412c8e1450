/*
 * Checks how unified diffs are split into numbered rows, counted and recognised as new files. The
 * texts include ones that a strict reader would get wrong.
 */
import { expect, test } from "vitest";
import { countDiffLines, isNewFileDiff, parseDiffRows } from "./diffText.ts";

/**
 * Shortens a row to its kind and the numbers it has, old before new: "ctx 10 12", but "del 11".
 */
const shown = (text: string) =>
  parseDiffRows(text).map(({ kind, oldNo, newNo }) =>
    [kind, oldNo, newNo].filter((x) => x !== undefined).join(" "),
  );

test("lines are numbered on both sides", () => {
  const text = "--- a/x\n+++ b/x\n@@ -10,2 +12,2 @@ function f()\n a\n-b\n+c\n\\ No newline at end of file";
  expect(shown(text)).toEqual(["meta", "meta", "hunk", "ctx 10 12", "del 11", "add 13", "meta"]);
});

test("a deleted comment that looks like a header counts as deleted", () => {
  // The first hunk promises two lines on each side. "--- old note" falls within it and is a
  // deletion; after "select 1;" nothing is left, so "--- a/r" is a header again.
  const text =
    "--- a/q.sql\n+++ b/q.sql\n@@ -1,2 +1,2 @@\n--- old note\n+++ new note\n select 1;\n--- a/r\n+++ b/r\n@@ -3 +4 @@\n-x";
  expect(shown(text)).toEqual([
    "meta",
    "meta",
    "hunk",
    "del 1",
    "add 1",
    "ctx 2 2",
    "meta",
    "meta",
    "hunk",
    "del 3",
  ]);
  expect(countDiffLines(text)).toEqual({ add: 1, del: 2 });
});

test("hunks without headers and blank context lines are read too", () => {
  // Without a header both sides count from 0.
  expect(parseDiffRows("+a\n\nb")).toEqual([
    { kind: "add", text: "a", newNo: 0 },
    { kind: "ctx", text: "", oldNo: 0, newNo: 1 },
    { kind: "ctx", text: "b", oldNo: 1, newNo: 2 },
  ]);
});

test("new files", () => {
  expect(isNewFileDiff("--- /dev/null\n+++ b/x\n@@ -0,0 +1 @@\n+a")).toBe(true);
  // The "/dev/null" here stands below the first "@@", where it is content.
  expect(isNewFileDiff("--- a/x\n+++ b/x\n@@ -1 +0,0 @@\n--- /dev/null")).toBe(false);
});
