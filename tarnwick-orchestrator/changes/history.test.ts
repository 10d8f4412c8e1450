import { expect, test } from "vitest";
import { type Change, withChanges, withoutChanges } from "./history.ts";

/** Numbers from 0 to 1 that a seed decides. */
function randomFrom(seed: number): () => number {
  let state = seed * 2_654_435_761;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

interface Line {
  text: string;
  /** Who has put it there; a line that was replaced is behind the new one, for when that goes. */
  by: string;
  replaces?: Line;
}

const FIELDS = ['  "type": "text",', '  "required": false,', '  "label": "",', "  },"];
const WRITERS = ["agent", "another agent", "command", "user"];

/** Several writers in a file of alike blocks, of which some are exactly alike. */
function writeTogether(seed: number) {
  const random = randomFrom(seed);
  const below = (limit: number) => Math.floor(random() * limit);
  const block = (name: string) => [`"${name}": {`, ...FIELDS];
  let lines: Line[] = Array.from({ length: 4 + below(8) }, (_, n) => block(random() < 0.8 ? `f${n}` : "f"))
    .flat()
    .map((text) => ({ text, by: "" }));
  const textOf = (some: readonly Line[]) => some.map(({ text }) => text).join("\n");
  const first = textOf(lines);
  const steps: (Change & { by: string })[] = [];
  for (let count = 2 + below(7); count > 0; count--) {
    const by = WRITERS[below(WRITERS.length)] as string;
    const before = textOf(lines);
    const at = below(lines.length + 1);
    const old = lines[at];
    const kind = random();
    const isOwn = old && (old.by === "" || old.by === by);
    if (kind < 0.4) {
      const start = random() < 0.7 ? at - (at % 5) : at;
      const added = random() < 0.5 ? block(random() < 0.5 ? "f" : `${by}${count}`) : ['  "required": true,'];
      lines = lines.toSpliced(start, 0, ...added.map((text) => ({ text, by })));
    } else if (old && isOwn) {
      const text = random() < 0.7 ? '  "required": true,' : `  "${by}": ${count},`;
      lines = lines.with(at, { text, by, replaces: old.by === by ? (old.replaces as Line) : old });
      if (old.by === by && !old.replaces) lines = lines.with(at, { text, by });
    }
    steps.push({ by, before, after: textOf(lines) });
  }
  const expected = (isKept: (by: string) => boolean) =>
    textOf(
      lines.flatMap((line) => {
        let left: Line | undefined = line;
        while (left && left.by !== "" && !isKept(left.by)) left = left.replaces;
        return left ?? [];
      }),
    );
  return { first, now: textOf(lines), steps, expected };
}

test("exactly one writer's lines go, or are put into the first text, or a clash is told", () => {
  const told = { undone: 0, committed: 0 };
  const RUNS = 5000;
  for (let seed = 1; seed <= RUNS; seed++) {
    const { first, now, steps, expected } = writeTogether(seed);
    const own = steps.filter(({ by }) => by === "agent");
    const undone = withoutChanges(now, own);
    if (undone.clashes) told.undone++;
    else expect(undone.text, `undone, seed ${seed}`).toBe(expected((by) => by !== "agent"));
    const committed = withChanges(first, own);
    if (committed.clashes) told.committed++;
    else expect(committed.text, `committed, seed ${seed}`).toBe(expected((by) => by === "agent"));
  }
  // Whoever always asks is never wrong. Here most of them write into the same few lines.
  expect(Math.max(told.undone, told.committed)).toBeLessThan(RUNS / 3);
});

const lines = (words: string | null) => words && `${words.split(" ").join("\n")}\n`;
const changesOf = (texts: readonly (string | null)[][]): Change[] =>
  texts.map(([before = null, after = null]) => ({ before: lines(before), after: lines(after) }));
const ABC = "a b c d e f g h";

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
  ["the agent made the file", [[null, "a b"]], "a b", null],
  ["others wrote into the agent's file", [[null, "a b"]], "a b c", null, true],
  ["the agent removed the file", [["a b", null]], null, "a b"],
  ["others have removed the file", [[ABC, "A b c d e f g h"]], null, null],
  ["others have undone it already", [[ABC, "A b c d e f g h"]], ABC, ABC],
])("a change is undone where %s", (_where, changes, now, undone, clashes = false) => {
  expect(withoutChanges(lines(now), changesOf(changes))).toEqual({ text: lines(undone), clashes });
});

test("an edit is committed in its own block, though others have added blocks above", () => {
  const block = (name: string, more = "") =>
    `  "${name}": {\n    "type": "text",\n    "label": "",\n    "help": "",\n    "width": 1,\n${more}  },\n`;
  const names = ["name", "mail", "street", "city", "zip", "company", "phone", "fax", "web", "notes"];
  const form = (added: readonly string[], more = "") =>
    [...added, ...names].map((name) => block(name, name === "phone" ? more : "")).join("");
  const required = '    "required": true,\n';
  for (let count = 0; count < 5; count++) {
    const added = ["one", "two", "three", "four"].slice(0, count);
    const change = { before: form(added), after: form(added, required) };
    expect(withChanges(form([]), [change])).toEqual({ text: form([], required), clashes: false });
    expect(withoutChanges(form(["more", ...added], required), [change])).toEqual({
      text: form(["more", ...added]),
      clashes: false,
    });
  }
});
