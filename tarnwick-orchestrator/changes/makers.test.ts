/*
 * Plays random work of a user and an agent on one file in memory, and checks what `makersOf`
 * concludes from the names of the states alone. `workTogether` keeps the real maker of each line
 * beside the events that a recorder would have noted, so the verdict can be held against the
 * truth. A verdict may err in two ways, by missing somebody's words or by warning without need,
 * and both are looked for.
 */
import { expect, test } from "vitest";
import { historyByFile, undoneEvents } from "../../src/agents/undo/agentEdits.ts";
import type { SessionEvent } from "../../src/lib/sessionEvents.ts";
import { makersOf, type NamedChange } from "./makers.ts";
import { randomFrom } from "./testing/writers.ts";

interface Line {
  place: number;
  text: string;
  by: "" | "user" | "agent";
}
type Text = readonly Line[];

const nameOf = (text: Text) => text.map((line) => line.text).join();
/**
 * Lines are the same if their texts are. That works because `write` puts a running count into each
 * new text, so no two writers make equal lines.
 */
const without = (text: Text, others: Text) =>
  text.filter((line) => !others.some((other) => other.text === line.text));
const sorted = (text: Text) => text.toSorted((one, other) => one.place - other.place);
/** Takes the way from one text to another in a third. */
const merged = (now: Text, from: Text, to: Text) =>
  sorted([...without(now, without(from, to)), ...without(without(to, from), now)]);

/** A user and an agent write, commit, stash, restore and undo in one file. */
function workTogether(seed: number) {
  const random = randomFrom(seed);
  const below = (limit: number) => Math.floor(random() * limit);
  let count = 0;
  let now: Text = [0, 1, 2, 3, 4].map((place) => ({ place, text: `${place}`, by: "" }));
  let committed = now;
  const known = new Map<string, Text>();
  const everCommitted = new Set<string>();
  const stash: { from: Text; to: Text }[] = [];
  const events: SessionEvent[] = [];
  const log: string[] = [];
  let isAlone = true;

  // Seven times in ten a line comes in at a random place, otherwise one goes. A removal leaves no
  // words behind, but still makes the user a participant.
  const write = (by: "user" | "agent") => {
    if (by === "user") isAlone = false;
    if (random() < 0.7) now = sorted([...now, { place: random() * 5, text: `${by} ${++count}`, by }]);
    else now = now.toSpliced(below(now.length), 1);
  };
  const commit = () => {
    committed = now;
    for (const { text } of now) everCommitted.add(text);
  };
  const restore = () => {
    now = committed;
  };
  // The stash keeps the way from the commit to the work, not just the text, so that `bringBack`
  // can apply it to a text that has moved on since.
  const putAside = () => {
    if (nameOf(now) !== nameOf(committed)) stash.push({ from: committed, to: now });
    now = committed;
  };
  const bringBack = () => {
    const work = stash.pop();
    if (work) now = merged(now, work.from, work.to);
  };
  const undo = () => {
    const changes = (historyByFile(events, "")[0]?.changes ?? []) as NamedChange[];
    if (changes.length === 0 || changes.at(-1)?.isUndo) return;
    // Only what came after the last undo is taken back, the latest first. With an undo at index 2
    // of five changes, `start` is 3, and change 4 goes before change 3. Without any undo, -1 + 1
    // starts at the first.
    const start = changes.findLastIndex(({ isUndo }) => isUndo) + 1;
    for (const { before, after } of changes.slice(start).reverse())
      now = merged(now, known.get(after ?? "") ?? [], known.get(before ?? "") ?? []);
    events.push(...undoneEvents(events, ["a.txt"]));
  };
  /** One command may do several of these. */
  const run = () => {
    const [before, old] = [now, committed];
    for (let left = 1 + below(2); left > 0; left--) {
      const steps = [() => write("agent"), () => write("agent"), putAside, bringBack, commit, restore];
      const step = steps[below(steps.length)] as () => void;
      log.push(`agent: ${step.name || "write"}`);
      step();
    }
    // A command that ends where it began leaves no event, even if it has committed or stashed and
    // brought back in between. `makersOf` has to cope without hearing of it.
    if (nameOf(now) === nameOf(before)) return;
    // The work counts as put aside if the file is now as it was committed before the command, or
    // if a stash holds the state from before it.
    const isStashed = stash.some(({ to }) => nameOf(to) === nameOf(before));
    const isAside = nameOf(now) === nameOf(old) || isStashed;
    known.set(nameOf(before), before).set(nameOf(now), now);
    const states = { before: nameOf(before), after: nameOf(now), order: events.length };
    const flags = { aside: isAside, fresh: nameOf(before) === nameOf(old) };
    events.push({ type: "diff", path: "a.txt", ...states, ...flags } as unknown as SessionEvent);
  };
  for (let left = 3 + below(9); left > 0; left--) {
    const steps = [run, run, run, run, () => write("user"), () => write("user"), commit, restore, undo];
    const step = steps[below(steps.length)] as () => void;
    if (step !== run) log.push(step.name || "write");
    if (step === restore) isAlone = false;
    step();
  }
  // Words that were in any commit no longer count, even if a later commit lacks them: they have
  // been told of once.
  const hasWords = (of: "user" | "agent") =>
    without(now, committed).some(({ text, by }) => by === of && !everCommitted.has(text));
  return {
    log: log.join("; "),
    committed: nameOf(committed),
    now: nameOf(now),
    changes: (historyByFile(events, "")[0]?.changes ?? []) as NamedChange[],
    hasUsersWords: hasWords("user"),
    hasAgentsWords: hasWords("agent"),
    isAlone,
  };
}

test("no words of the user are committed unsaid, and none of the agent's forgotten, whatever they do", () => {
  const told = { whole: 0, named: 0, leftOut: 0, notThere: 0 };
  const needless: string[] = [];
  for (let seed = 1; seed <= 30_000; seed++) {
    const { log, committed, now, changes, hasUsersWords, hasAgentsWords, isAlone } = workTogether(seed);
    if (now === committed || changes.length === 0) continue;
    const { isOwn, isBegun, isEdited } = makersOf(committed, changes, now);
    // Without `isOwn` the file isn't offered as the agent's work, so none of its uncommitted words
    // may be in there.
    if (!isOwn) {
      if (hasAgentsWords) expect.fail(`forgotten, seed ${seed}: ${log}`);
      told.notThere++;
      continue;
    }
    told[isBegun ? "leftOut" : isEdited ? "named" : "whole"]++;
    if (hasUsersWords && !isBegun && !isEdited) expect.fail(`seed ${seed}: ${log}`);
    // If only the agent wrote and nobody restored by hand, any hint at others is a false alarm.
    if (isAlone && (isBegun || isEdited)) needless.push(`seed ${seed}: ${log}`);
  }
  // Whoever leaves all out is never wrong.
  expect(needless.slice(0, 3)).toEqual([]);
  // Each outcome has to come up often, or the checks above could pass without having tested it.
  for (const count of Object.values(told)) expect(count).toBeGreaterThan(1000);
});
