import { expect, it } from "vitest";
import { conflictPlaces, hasConflictMarkers, resolveConflictMarkers } from "./conflictMarkers.ts";

const text = (...lines: string[]) => lines.join("\n");
const CONFLICT = text("a", "<<<<<<< HEAD", "ours", "=======", "theirs", ">>>>>>> other", "z", "");

it.each([
  ["current", text("a", "ours", "z", "")],
  ["incoming", text("a", "theirs", "z", "")],
  ["both", text("a", "ours", "theirs", "z", "")],
] as const)("takes the lines of %s", (choice, result) => {
  expect(resolveConflictMarkers(CONFLICT, choice)).toBe(result);
  const withBase = CONFLICT.replace("=======", "||||||| 1a2b\nbase\n=======");
  expect(resolveConflictMarkers(withBase, choice)).toBe(result);
});

it("loses no line of other texts and of a place without an end", () => {
  const heading = text("Heading", "=======", "", ">>>>>>> quoted");
  expect(resolveConflictMarkers(heading, "incoming")).toBe(heading);
  const cut = text("a", "<<<<<<< HEAD", "ours", "=======", "theirs");
  expect(resolveConflictMarkers(cut, "current")).toBe(cut);
  expect(resolveConflictMarkers(text(cut, CONFLICT), "current")).toBe(text(cut, "a", "ours", "z", ""));
});

it("finds the marked places", () => {
  expect(conflictPlaces(text("x", CONFLICT, CONFLICT))).toEqual([
    [3, 7],
    [11, 15],
  ]);
});

it("tells marks from a heading's underline", () => {
  expect(hasConflictMarkers(CONFLICT, "ours", "theirs")).toBe(true);
  expect(hasConflictMarkers("x\n=======\ny", "x", "y")).toBe(true);
  expect(hasConflictMarkers("Heading\n=======\n", "Heading\n=======\n", "y")).toBe(false);
});
