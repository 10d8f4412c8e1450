/*
 * Checks how marked places are found, resolved and told from lines that merely look like marks.
 * Most cases run linesToDrop through a small helper that gives the remaining text, so they compare
 * whole texts and not line numbers. The later cases pass the sides' full texts, which settle what
 * the marks alone leave open.
 */
import { expect, it } from "vitest";
import { conflictPlaces, hasConflictMarkers, linesToDrop } from "./conflictMarkers.ts";

const text = (...lines: string[]) => lines.join("\n");
/**
 * Takes the same arguments as linesToDrop; args[0] is the text, whose lines are counted from 0
 * here.
 */
function resolveConflictMarkers(...args: Parameters<typeof linesToDrop>): string {
  const dropped = linesToDrop(...args);
  return text(...args[0].split("\n").filter((_, index) => !dropped.includes(index)));
}
const CONFLICT = text("a", "<<<<<<< HEAD", "ours", "=======", "theirs", ">>>>>>> other", "z", "");

it.each([
  ["current", text("a", "ours", "z", "")],
  ["incoming", text("a", "theirs", "z", "")],
  ["both", text("a", "ours", "theirs", "z", "")],
] as const)("takes the lines of %s", (choice, result) => {
  expect(resolveConflictMarkers(CONFLICT, choice)).toBe(result);
  // The lines of the base belong to neither side, so even "both" must give the same result as
  // without them.
  const withBase = CONFLICT.replace("=======", "||||||| 1a2b\nbase\n=======");
  expect(resolveConflictMarkers(withBase, choice)).toBe(result);
});

it("leaves marks alone that the text itself shows", () => {
  const real = CONFLICT.replace(/^([<=>])\1{6}/gm, (mark) => mark.repeat(2));
  const sides = { ours: text(CONFLICT, "ours"), theirs: text(CONFLICT, "theirs"), markSize: 14 };
  const marked = text(CONFLICT, real);
  expect(conflictPlaces(marked, 14)).toEqual([[10, 14]]);
  const resolved = resolveConflictMarkers(marked, "current", sides);
  expect(resolved).toBe(text(CONFLICT, "a", "ours", "z", ""));
  expect([marked, resolved].map((one) => hasConflictMarkers(one, sides))).toEqual([true, false]);
});

it("loses no line of other texts and of a place without an end", () => {
  // No opening mark comes before the closing one, so there is no place at all. In the cut text
  // below the end is missing; with a whole conflict after it, the second opening mark replaces the
  // first as the start, and only that place is resolved.
  const heading = text("Heading", "=======", "", ">>>>>>> quoted");
  expect(resolveConflictMarkers(heading, "incoming")).toBe(heading);
  const cut = text("a", "<<<<<<< HEAD", "ours", "=======", "theirs");
  expect(resolveConflictMarkers(cut, "current")).toBe(cut);
  expect(resolveConflictMarkers(text(cut, CONFLICT), "current")).toBe(text(cut, "a", "ours", "z", ""));
});

it("takes a heading whole, however long its underline is", () => {
  // The underline of seven is the same as the middle mark, so three lines could be the middle.
  // Only the true one leaves whole runs of lines that both sides hold.
  for (const line of ["==========", "======="]) {
    const ours = text("Install", line, "main");
    const theirs = text("Set-up", line, "other");
    const sides = { ours: text("a", ours, "z"), theirs: text("a", theirs, "z") };
    const base = text("||||||| 1a2b", "Old", line, "base");
    for (const middle of ["=======", text(base, "=======")]) {
      const marked = text("a", "<<<<<<< HEAD", ours, middle, theirs, ">>>>>>> x", "z");
      for (const end of ["\n", "\r\n"]) {
        const of = (lines: string) => lines.replaceAll("\n", end);
        const resolve = (choice: "current" | "incoming") =>
          resolveConflictMarkers(of(marked), choice, { ours: of(sides.ours), theirs: of(sides.theirs) });
        expect(resolve("current")).toBe(of(sides.ours));
        expect(resolve("incoming")).toBe(of(sides.theirs));
      }
    }
  }
});

it("tells a side's own line from the middle by whole lines", () => {
  // Splitting at the first "=======" would leave seven signs to theirs, which holds a line of
  // eight. A plain search would find the seven within the eight; by whole lines only the second
  // fits.
  const marked = text("<<<<<<< HEAD", "=======", "=======", ">>>>>>> x", "");
  const sides = { ours: text("=======", "z", ""), theirs: text("========", "z", "") };
  expect(resolveConflictMarkers(marked, "current", sides)).toBe(text("=======", ""));
  expect(resolveConflictMarkers(marked, "incoming", sides)).toBe("");
});

it.each([
  ["alone", []],
  ["before the base", ["||||||| 1a2b", "old"]],
])("keeps a side's own line that looks like the mark of the base: %s", (_, base) => {
  // The second line matches the base mark. Alone, all three lines before the middle are found in
  // ours and kept. With a real base the longest run fails, and the next, ending at index 3, is the
  // one that ours holds.
  const ours = ["git writes", "||||||| 3c4d", "before the base"];
  const marked = text("<<<<<<< HEAD", ...ours, ...base, "=======", "theirs", ">>>>>>> x", "");
  const sides = { ours: text(...ours, ""), theirs: text("theirs", "") };
  expect(resolveConflictMarkers(marked, "current", sides)).toBe(sides.ours);
});

it("finds the marked places", () => {
  expect(conflictPlaces(text("x", CONFLICT, CONFLICT))).toEqual([
    [3, 7],
    [11, 15],
  ]);
});

it("tells marks from a heading's underline", () => {
  expect(hasConflictMarkers(CONFLICT, { ours: "ours", theirs: "theirs" })).toBe(true);
  // A lone middle mark counts when neither side has that line, although it makes no marked place.
  expect(hasConflictMarkers("x\n=======\ny", { ours: "x", theirs: "y" })).toBe(true);
  expect(hasConflictMarkers("Heading\n=======\n", { ours: "Heading\n=======\n", theirs: "y" })).toBe(false);
});
