/*
 * Checks withOwnLines against both random edit histories and small fixed cases. Each test supplies
 * a committed text, the changes of one writer and the text as it stands now, then compares what
 * comes back for committing. The writer's steps alone are passed on, so what others did has to be
 * inferred from the gaps between one change's end and the next one's start, and from the present
 * text. The random tests repeat by seed and put it in the failure message; they accept a clash
 * where authorship can't be told, but limit how often that happens. The fixed cases pin the exact
 * text, and mostly the clash flag as well.
 */
import { expect, test } from "vitest";
import { withOwnLines } from "./ownLines.ts";
import { correctByHand, randomFrom, writeTogether } from "./testing/writers.ts";

const isAgent = (by: string) => by === "agent";
/**
 * Dropping the user's steps here is what makes the tests meaningful: their edits then show up just
 * as differences between the agent's recorded texts.
 */
const byAgent = ({ by }: { by: string }) => isAgent(by);

test("of all that several write, exactly one writer's lines are taken, or some whole places are left out", async () => {
  const RUNS = 5000;
  const left = { all: 0, some: 0 };
  for (let seed = 1; seed <= RUNS; seed++) {
    const { first, now, steps, expected, isPart } = writeTogether(seed);
    const { text, clashes } = await withOwnLines(first, steps.filter(byAgent), now);
    // An exact result ends the run whatever the clash flag says, so the flag matters only for the
    // results that differ.
    if (text === expected(isAgent)) continue;
    // A differing result must admit the clash and still pass isPart; comparing both in one array
    // shows both values when a seed fails.
    expect([clashes, isPart(text, isAgent)], `seed ${seed}`).toEqual([true, true]);
    left[text === first ? "all" : "some"]++;
  }
  // Most of them write into the same few lines, which are alike.
  expect(left.all).toBeLessThan(RUNS * 0.2);
  // Without a partial result in any run, the isPart check above would have covered nothing but
  // texts left wholly as they were.
  expect(left.some).toBeGreaterThan(0);
});

test("what the user has made of an agent's lines is taken as it stands now", async () => {
  const RUNS = 4000;
  let clashes = 0;
  for (let seed = 1; seed <= RUNS; seed++) {
    const hasAlike = seed % 2 === 0;
    const { first, now, steps, committed } = correctByHand(seed, hasAlike);
    const made = await withOwnLines(first, steps.filter(byAgent), now);
    // Lines from a step in between are in neither text, so an agent's line that the user has since
    // corrected counts as wrong if it comes back in its old form.
    const known = new Set(`${first}\n${now}`.split("\n"));
    // A null text makes this undefined, which doesn't equal the empty array, so leaving out the
    // whole file fails too.
    const wrong = made.text?.split("\n").filter((line) => line.startsWith("user") || !known.has(line));
    expect(wrong, `seed ${seed}`).toEqual([]);
    // With alike lines more than one placement can be right, so even seeds are held to the line
    // check alone.
    if (hasAlike) continue;
    if (made.clashes) clashes++;
    else expect(made.text, `seed ${seed}`).toBe(committed);
  }
  // Clashes are counted for odd seeds only: fewer than 40 in 2000 runs, or under 2 %.
  expect(clashes).toBeLessThan(RUNS / 100);
});

test("what follows a commit of a part is taken, and nothing that was there is lost", async () => {
  const RUNS = 4000;
  let clashes = 0;
  for (let seed = 1; seed <= RUNS; seed++) {
    const { earlier, now, steps } = correctByHand(seed);
    const made = await withOwnLines(earlier, steps.filter(byAgent), now);
    // A null result becomes an empty list, so that every earlier line still present is then
    // reported as lost.
    const [texts, present] = [made.text?.split("\n") ?? [], now.split("\n")];
    const known = new Set([...earlier.split("\n"), ...present]);
    const wrong = texts.filter((line) => line.startsWith("user") || !known.has(line));
    // A line that is gone from the present text may go; one that is still there must stay in the
    // result, whoever moved things around it.
    const lost = earlier.split("\n").filter((line) => present.includes(line) && !texts.includes(line));
    expect({ wrong, lost }, `seed ${seed}`).toEqual({ wrong: [], lost: [] });
    // An agent's line may be absent from the result only when a clash is reported.
    const missing = present.filter((line) => line.startsWith("agent") && !texts.includes(line));
    if (made.clashes) clashes++;
    else expect(missing, `seed ${seed}`).toEqual([]);
  }
  expect(clashes).toBeLessThan(RUNS / 8);
});

test("of a new file in which others write as well, only the writer's lines are taken, or nothing", async () => {
  const RUNS = 3000;
  let left = 0;
  for (let seed = 1; seed <= RUNS; seed++) {
    const random = randomFrom(seed);
    const changes: { before: string | null; after: string }[] = [];
    let [lines, now]: [string[], string | null] = [[], null];
    for (let count = 2 + Math.floor(random() * 6); count > 0; count--) {
      // The first step is the agent's, since now is still null, which gives the first change a
      // null before and makes the file a new one.
      const by = now === null || random() < 0.6 ? "agent" : "user";
      const at = random() < 0.7 ? lines.length : Math.floor(random() * lines.length);
      // The countdown is part of the text, so no two lines are alike and each one names its
      // writer.
      lines = lines.toSpliced(at, 0, `${by} ${count}`);
      const after: string = lines.join("\n") + (random() < 0.8 ? "\n" : "");
      // A user's step is not recorded, but it moves now on, so the agent's next change starts from
      // a text that differs from its last after.
      if (by === "agent") changes.push({ before: now, after });
      now = after;
    }
    const { text, clashes } = await withOwnLines(null, changes, now);
    const own = lines.filter((line) => line.startsWith("agent"));
    if (clashes) left++;
    // Empty strings are dropped, so this compares lines and their order, not whether the file ends
    // with a line break. A clash must give null, not a part of the file.
    expect(text?.split("\n").filter(Boolean) ?? null, `seed ${seed}`).toEqual(clashes ? null : own);
  }
  expect(left).toBeLessThan(RUNS / 2);
});

// The end follows whoever caused it. In the first row "2" is the agent's last line and the user
// went on below, so its end comes from the agent's text. In the last row "2" is as committed and
// the agent never touched its end, so the break the user added stays out.
test.each<[string, committed: string | null, after: string, now: string, made: string]>([
  ["goes on below the agent's last line", "1", "1\n2\n", "1\n2\nmine", "1\n2\n"],
  ["ends the agent's last line", null, "1\r\n2", "1\r\n2\r\n", "1\r\n2\r\n"],
  ["ends a line of their own", "1\n2", "made\n2", "made\n2\n", "made\n2"],
])(
  "line ends at the end of a file go with their line when the user %s",
  async (_how, before, after, now, made) => {
    expect(await withOwnLines(before, [{ before, after }], now)).toEqual({ text: made, clashes: false });
  },
);

test("a value changed in one of many alike blocks is taken, though others add such blocks above", async () => {
  const form = (names: string, required = "") =>
    [...names]
      .map((name) => `  {\n    "name": "${name}",\n    "required": ${name === required}\n  },\n`)
      .join("");
  // Blocks differ in their name line alone; the agent turns the fourth one's "required" from false
  // to true, a line whose old text occurs six times.
  const [before, after] = [form("abcdef"), form("abcdef", "d")];
  for (const news of ["w", "wx", "wxyz"]) {
    const now = form(`${news}abcdef`, "d");
    expect(await withOwnLines(before, [{ before, after }], now)).toEqual({ text: after, clashes: false });
  }
});

test.each([
  ["the undone line", { 3: "agent" }],
  ["later lines as well", { 3: "agent", 7: "later" }],
  ["all but the user's line", { 7: "later" }],
])(
  "whoever writes where an undo was corrects no agent, when the last commit has %s",
  async (_, committed) => {
    // Nine numbered lines, of which the given ones are replaced: text({ 3: "mine" }) differs from
    // text() in its third line only.
    const text = (changed: Record<number, string> = {}) =>
      [1, 2, 3, 4, 5, 6, 7, 8, 9].map((line) => changed[line] ?? `line ${line}`).join("\n");
    const [first, last] = [text({ 3: "mine" }), text({ 3: "mine", 7: "later" })];
    const changes = [
      { before: text(), after: text({ 3: "agent" }) },
      { before: text({ 3: "agent" }), after: text(), isUndo: true },
      { before: first, after: last },
    ];
    expect((await withOwnLines(text(committed), changes, last)).text).toBe(
      text({ ...committed, 7: "later" }),
    );
    // The history may also begin with the undo itself, when the change it took back is no longer
    // in the list.
    expect((await withOwnLines(text(committed), changes.slice(1), last)).text).toBe(
      text({ ...committed, 7: "later" }),
    );
  },
);

test.each<[string, change: (text: string) => string, own: (text: string) => string]>([
  [
    "corrects a word above a bracket",
    (text) => text.replace("teh", "the"),
    (text) => text.replace("teh", "the"),
  ],
  [
    "corrects one of two alike lines",
    (text) => text.replace("null", "0"),
    (text) => text.replace("null", "0"),
  ],
  ["adds a line above a bracket", (text) => text.replace("teh;\n", "teh;\n  mine();\n"), (text) => text],
  [
    "writes the next function, and corrects",
    (text) => text.replace("teh;\n}\n", "the;\n}\n\nfunction mine() {\n  return 1;\n}\n"),
    (text) => text.replace("teh", "the"),
  ],
])("alike lines around don't hide whose a function is when the user %s", async (_how, change, own) => {
  // The same return and closing brackets occur twice, so a place among them can't be found by its
  // text alone.
  const made =
    "function made(a) {\n  if (a) {\n    return null;\n  }\n  if (!a) {\n    return null;\n  }\n  return teh;\n}\n";
  const first = "function first() {\n  return 1;\n}\n";
  const last = "\nfunction last() {\n  return 2;\n}\n";
  const after = `${first}\n${made}${last}`;
  const changes = [{ before: first + last, after }];
  const now = change(after);
  expect(await withOwnLines(first + last, changes, now)).toEqual({ text: own(after), clashes: false });
});

test("a new function may end with the line that only the last one had", async () => {
  const first = "function first() {\n  const user = read();\n  log(user);\n  return user;\n}\n";
  const made = `${first}\nfunction made() {\n  const user = write();\n  return user;\n}\n`;
  // The user's edit lies in the committed function, so it must stay out although the agent's new
  // function repeats the line "return user;" from there.
  const byUser = (text: string) => text.replace("read()", "readAgain()");
  expect(await withOwnLines(first, [{ before: first, after: made }], byUser(made))).toEqual({
    text: made,
    clashes: false,
  });
});

test("what a formatter has made of the agent's lines is taken whole, though a bracket has stayed among them", async () => {
  const file = (...methods: string[]) =>
    ["const file = {", "  name: 'file',", ...methods, "  close() {", "    end();", "  },", "};"].join("\n");
  const first = file("  all: readAll,", "  one: readOne,");
  const made = file(
    ...[
      "  all() {",
      "    return readAll()",
      "  }",
      "  one() { const [one] = readAll()",
      "    return one",
      "  },",
    ],
  );
  const formatted = file(
    ...["  all() {", "    return readAll();", "  },"],
    ...["  one() {", "    const [one] = readAll();", "    return one;", "  },"],
  );
  // The reformatted lines have the same words as the agent's and count as the agent's; the comment
  // below the last bracket is new and stays with the user.
  const now = `${formatted}\n// mine`;
  expect(await withOwnLines(first, [{ before: first, after: made }], now)).toEqual({
    text: formatted,
    clashes: false,
  });
});

test("a line that the agent changes is taken, though the user had changed the one above the blank line before", async () => {
  const text = (...[title, line]: string[]) => `${title}\n\n${line}\n\nlast\n`;
  const [before, after] = [text("mine", "line"), text("mine", "made")];
  expect(await withOwnLines(text("title", "line"), [{ before, after }], after)).toEqual({
    text: text("title", "made"),
    clashes: false,
  });
});

test("what the user corrects in one of an agent's alike lines is taken as corrected", async () => {
  const styles = (...colors: string[]) =>
    colors.map((color, index) => `.part${index} {\n  color: ${color};\n  margin: 0;\n}\n`).join("\n");
  const [before, after] = [styles("red", "red", "red"), styles("blue", "blue", "blue")];
  // The result equals the whole present text, because the user's "navy" replaced an uncommitted
  // "blue" of the agent's.
  for (const now of [styles("navy", "blue", "blue"), styles("blue", "navy", "blue")])
    expect(await withOwnLines(before, [{ before, after }], now)).toEqual({ text: now, clashes: false });
});

test("a user's entry below the agent's last one isn't committed with it, nor is the comma between them", async () => {
  const list = (...names: string[]) => JSON.stringify({ names, version: 1 }, null, 2);
  // The agent's own addition puts a comma behind "first", which is taken. The comma behind "made"
  // comes with the user's "mine", so the expected text is the agent's last one.
  const [before, after] = [list("first"), list("first", "made")];
  const now = list("first", "made", "mine");
  expect(await withOwnLines(before, [{ before, after }], now)).toEqual({ text: after, clashes: false });
});

test("a line that the agent removes and the user writes elsewhere leaves out its own place only", async () => {
  // An empty argument drops its line, so "five" can stand at the fifth place, at the ninth, or at
  // neither.
  const lines = (...[one, five, nine]: string[]) =>
    ["// 0", one, "// 2", "// 3", "// 4", five, "// 6", "// 7", "// 8", nine, "// 10"]
      .filter((line) => line !== "")
      .join("\n");
  const first = lines("one", "five", "");
  const made = lines("made", "", "");
  const { text, clashes } = await withOwnLines(
    first,
    [{ before: first, after: made }],
    lines("made", "", "five"),
  );
  // The change from "one" to "made" is taken, but "five" stays at its old place: with its removal
  // taken and the user's copy left out, the commit would lose a line that is still in the file.
  expect([text, clashes]).toEqual([lines("made", "five", ""), true]);
});

test.each<[string, edit: (text: string) => string]>([
  [
    "adds another one",
    (text) => text.replace("function mine", "function more() {\n  return 3;\n}\n\nfunction mine"),
  ],
  ["edits it", (text) => text.replace("return made", "return edited")],
])(
  "no bracket of a user's unfinished function is ever committed with an agent's above it, which then %s",
  async (_how, edit) => {
    const file = (...names: string[]) =>
      names.map((name) => `function ${name}() {\n  return ${name};\n}\n`).join("\n");
    const [start, made] = [file("first", "mine", "last"), file("first", "made", "mine", "last")];
    const changes = [
      { before: start, after: made },
      { before: made, after: edit(made) },
    ];
    // The user's function "mine" stands in the file from the start but is in no commit, so the
    // agent's function has to be placed directly above uncommitted lines.
    let committed: string | null = file("first", "last");
    // Whoever commits once more, though nothing has come, changes nothing.
    for (const count of [1, 1, 2, 2]) {
      const after = count === 1 ? made : edit(made);
      // Each result is the next commit, while the changes are still passed from the first one on,
      // so changes already committed are read again and must not be applied twice.
      committed = (await withOwnLines(committed, changes.slice(0, count), after)).text;
      expect(committed).toBe(after.replace(`${file("mine")}\n`, ""));
    }
  },
);

test("others go on while a file that was changed often is read", async () => {
  const texts = Array.from({ length: 20 }, (_, count) => `first\n${"more\n".repeat(count)}`);
  const changes = texts.slice(1).map((after, index) => ({ before: texts[index] ?? "", after }));
  let turns = 0;
  // The callback queues itself again, and so counts the turns of the event loop that others get
  // during the call.
  let turn = setImmediate(function next() {
    turns++;
    turn = setImmediate(next);
  });
  await withOwnLines(texts[0] ?? "", changes, texts.at(-1) ?? "");
  // The handle is renewed on each turn, so this cancels the pending callback and ends a chain that
  // would otherwise go on for good.
  clearImmediate(turn);
  // The 19 changes give 19 versions, with a pause after each when it is read and again in both
  // comparisons, 57 at least, so more than 19 turns must pass.
  expect(turns).toBeGreaterThan(changes.length);
});
