/*
 * Checks how the time until a run is due is worded and how a pasted list is split into steps.
 */
import { expect, test } from "vitest";
import type { ProcessRun } from "../../lib/manage/ops.ts";
import { runDueLabel, splitStepLines } from "./texts.ts";

// 47 and 48 are the two sides of the change from hours to days; 60 hours are 2.5 days, which round
// to 3.
test.each([
  [47, "open", "due in 47h"],
  [48, "open", "due in 2d"],
  [60, "open", "due in 3d"],
  [-3, "open", "3h overdue"],
  [5, "cancelled", ""],
])("a run due in %d hours that is %s: %s", (hours, status, label) => {
  // Counted from the epoch, to match the `now` of 0 passed below, so the clock plays no part.
  const run = { status, due_at: new Date(hours * 3600_000).toISOString() } as ProcessRun;
  expect(runDueLabel(run, 0)).toBe(label);
});

test("steps lose the marks of their list, but no number of their own", () => {
  // "4." has nothing after its mark and is dropped like the blank line.
  const list = "1. Count\n 2) Report\n- File it\n•Rest\n\n3.5 hours on site\n4.\n5.Close the books\n6)Check";
  expect(splitStepLines(list)).toEqual([
    "Count",
    "Report",
    "File it",
    "Rest",
    "3.5 hours on site",
    "Close the books",
    "Check",
  ]);
});
