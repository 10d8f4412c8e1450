/*
 * Takes the agent's changes out of texts that several have written, and checks that the others'
 * words stay. Histories made from seeds are compared with what `expected` gives for the other
 * writers, unless a clash is told. A table then fixes single cases by hand, and the last test uses
 * blocks so alike that their lines fit in many places.
 */
import { expect, test } from "vitest";
import { type Change, withoutChanges } from "./history.ts";
import { writeTogether } from "./testing/writers.ts";

test("exactly one writer's lines go, or a clash is told", () => {
  const RUNS = 5000;
  let clashes = 0;
  for (let seed = 1; seed <= RUNS; seed++) {
    const { now, steps, expected } = writeTogether(seed);
    // These stay in the order of writing, since `withoutChanges` itself begins with the last one.
    const own = steps.filter(({ by }) => by === "agent");
    const undone = withoutChanges(now, own);
    if (undone.clashes) clashes++;
    else expect(undone.text, `seed ${seed}`).toBe(expected((by) => by !== "agent"));
  }
  // Whoever always asks is never wrong. Here most of them write into the same few lines.
  expect(clashes).toBeLessThan(RUNS / 3);
});

const lines = (words: string | null) => words && `${words.split(" ").join("\n")}\n`;
/**
 * Each word becomes a line, as merging goes by lines: "a b" turns into "a\nb\n". Null passes
 * through both helpers and still means no file.
 */
const changesOf = (texts: readonly (string | null)[][]): Change[] =>
  texts.map(([before = null, after = null]) => ({ before: lines(before), after: lines(after) }));
const ABC = "a b c d e f g h";

// Where `clashes` is true, `undone` may lack words of others: B, written over the agent's A, goes
// back to a, while H further down stays.
test.each<
  [string, changes: (string | null)[][], now: string | null, undone: string | null, clashes?: boolean]
>([
  ["nobody else was there", [[ABC, "A b c d e f g h"]], "A b c d e f g h", ABC],
  ["others wrote above and below", [[ABC, "a b c d E f g h"]], "x y a b c d E f g H", "x y a b c d e f g H"],
  [
    "the agent came back to its own line",
    [
      [ABC, "A b c d e f g h"],
      ["A b c d e f g h", "AA b c d e f g h"],
    ],
    "AA b c d e f g H",
    "a b c d e f g H",
  ],
  [
    "an earlier edit was undone before the next",
    [
      [ABC, "A b c d e f g h"],
      [ABC, "Z b c d e f g h"],
    ],
    "Z b c d e f g h",
    ABC,
  ],
  ["others changed the same line", [[ABC, "A b c d e f g h"]], "B b c d e f g H", "a b c d e f g H", true],
  ["others changed the next line", [["a } b }", "a } new } b }"]], "a } new } B }", "a } B }"],
  ["the agent made the file", [[null, "a b"]], "a b", null],
  ["others wrote into the agent's file", [[null, "a b"]], "a b c", null, true],
  ["the agent removed the file", [["a b", null]], null, "a b"],
  ["others have removed the file", [[ABC, "A b c d e f g h"]], null, null],
  ["others have undone it already", [[ABC, "A b c d e f g h"]], ABC, ABC],
])("a change is undone where %s", (_where, changes, now, undone, clashes = false) => {
  expect(withoutChanges(lines(now), changesOf(changes))).toEqual({ text: lines(undone), clashes });
});

test("an edit is undone in its own block, though others have added blocks above", () => {
  const block = (name: string, more = "") =>
    `  "${name}": {\n    "type": "text",\n    "label": "",\n    "help": "",\n    "width": 1,\n${more}  },\n`;
  const names = ["name", "mail", "street", "city", "zip", "company", "phone", "fax", "web", "notes"];
  // Only the phone block gets the extra line. Its neighbours there, the width and the closing
  // brace, are the same in every block, so they alone don't tell where the edit belongs.
  const form = (added: readonly string[], more = "") =>
    [...added, ...names].map((name) => block(name, name === "phone" ? more : "")).join("");
  const required = '    "required": true,\n';
  // The change already knows the `added` blocks, but not "more", which pushes everything down by
  // six lines, exactly one block. At the old line number now stands the same line of the block
  // before.
  for (let count = 0; count < 5; count++) {
    const added = ["one", "two", "three", "four"].slice(0, count);
    const change = { before: form(added), after: form(added, required) };
    expect(withoutChanges(form(["more", ...added], required), [change])).toEqual({
      text: form(["more", ...added]),
      clashes: false,
    });
  }
});
