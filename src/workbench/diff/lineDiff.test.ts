/*
 * Checks lineDiff on 20,000-line texts with far more than its 500 allowed edits, so the way by
 * common lines must take over; joining each side's lines again shows that none is lost or moved.
 */
import { expect, it } from "vitest";
import { lineDiff } from "./lineDiff.ts";

const LINES = 20_000;
const textOf = (line: (index: number) => string) =>
  Array.from({ length: LINES }, (_, i) => line(i)).join("\n");
const original = textOf((i) => `line ${i}`);

// In the first case indices 0, 3 … 19,998 differ: 6,667 changes, each followed by an equal run,
// give 13,334.
it.each([
  [
    "every third line is another",
    textOf((i) => (i % 3 ? `line ${i}` : `other ${i}`)),
    2 * Math.ceil(LINES / 3),
  ],
  ["every line is indented anew", textOf((i) => `  line ${i}`), 1],
  [
    "the halves change places",
    [...original.split("\n").slice(LINES / 2), ...original.split("\n").slice(0, LINES / 2)].join("\n"),
    3,
  ],
])("tells what stayed in a long text of which much differs: %s", (_, after, runs) => {
  const found = lineDiff(original, after);
  const side = (name: "removed" | "added") =>
    found.flatMap((run) => (run.kind === "equal" ? run.lines : run[name])).join("\n");
  expect([side("removed") === original, side("added") === after]).toEqual([true, true]);
  expect(found).toHaveLength(runs);
});
