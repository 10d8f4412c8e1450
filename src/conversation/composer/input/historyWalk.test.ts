/*
 * Walks through a short history step by step and compares what the field shows, with edits and
 * Undo on the way.
 */
import { expect, test } from "vitest";
import { leftOnTheWay, NO_WALK, stepThroughHistory } from "./historyWalk.ts";

/**
 * Oldest first, so the first "older" shows "two".
 */
const entries = ["one", "two"].map((text) => ({ text }));

/** What the field shows after each step, null where there is none. Any other word is written over what stands there. */
function go(steps: string[], sent = entries, walk = NO_WALK, text = "unsent") {
  const seen = steps.map((step) => {
    if (step !== "older" && step !== "newer" && step !== "undo") {
      text = step;
      return text;
    }
    const next = stepThroughHistory(sent, walk, step, { text });
    // A step that leads nowhere gives null and leaves walk and text as they were.
    if (next) ({ walk } = next);
    text = next?.entry.text ?? text;
    return next && text;
  });
  return { seen, walk };
}

test("up to the oldest prompt, and back to what was being written", () => {
  const { seen } = go(["newer", "older", "older", "older", "newer", "newer", "newer"]);
  expect(seen).toEqual([null, "two", "one", "one", "two", "unsent", null]);
  expect(go(["older"], []).seen).toEqual([null]);
});

// The emptied "two" counts as unwritten and is there again on return. In the second walk nothing
// was sent: places 1 and 2 exist only through what was written in them.
test("what is changed on the way stays in its place, also in a folder with a shorter history", () => {
  const { seen, walk } = go(["older", "", "older", "one!", "newer", "two!", "newer"]);
  expect(seen).toEqual(["two", "", "one", "one!", "two", "two!", "unsent"]);
  expect(leftOnTheWay(walk)).toEqual([{ text: "one!" }, { text: "two!" }]);
  expect(go(["older", "older", "older", "newer", "newer"], [], walk).seen).toEqual([
    "two!",
    "one!",
    "one!",
    "two!",
    "unsent",
  ]);
});

// Undo passes over the untouched "two" on its way from "one" to "unsent". Going back to a place
// with the arrows uses it up, so the last case has nothing left to undo.
test.each([
  [
    ["older", "older", "undo", "undo"],
    ["two", "one", "unsent", null],
  ],
  [
    ["older", "two!", "older", "undo", "undo"],
    ["two", "two!", "one", "two!", "unsent"],
  ],
  [
    ["older", "newer", "undo"],
    ["two", "unsent", null],
  ],
])("Undo goes back to what was written last: %j", (steps, seen) => {
  expect(go(steps).seen).toEqual(seen);
});
