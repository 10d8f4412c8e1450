import { expect, test } from "vitest";
import { type HistoryWalk, stepThroughHistory } from "./historyWalk.ts";

test("up to the oldest prompt, and back to what was being written", () => {
  const entries = ["one", "two"].map((text) => ({ text }));
  let walk: HistoryWalk | null = null;
  let text = "unsent";
  const seen = (["newer", "older", "older", "older", "newer", "newer", "newer"] as const).map((direction) => {
    const step = stepThroughHistory(entries, walk, direction, { text });
    if (step) ({ walk } = step);
    text = step?.entry.text ?? text;
    return step ? text : null;
  });
  expect(seen).toEqual([null, "two", "one", "one", "two", "unsent", null]);
  expect(stepThroughHistory([], null, "older", { text })).toBeNull();
});
