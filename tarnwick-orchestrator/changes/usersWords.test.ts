/*
 * Lets a user and two agents act at random on one file, then plans a commit from each agent's
 * noted diffs. A run fails when words of the user that were never committed are still in the file
 * and a plan with something to commit sets neither isBegun nor isEdited. All runs share one
 * repository, so each has to clear what the one before left.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { expect, test } from "vitest";
import { historyByFile } from "../../src/agents/undo/agentEdits.ts";
import { planCommit } from "./takeBack.ts";
import { eight, file, git, kept, recorder, root, save, sh, takeNotes, withFolder } from "./testing/folder.ts";
import { randomFrom } from "./testing/writers.ts";

withFolder();

const RUNS = 12;
const COMMIT = "git commit -qam all";
const RESTORE = "git checkout -q a.txt";
/**
 * Either a stash or a copy. The repository ignores out, so git doesn't list the copy as a new
 * file.
 */
const PUT_ASIDE = ["git stash -q", `cp a.txt out; ${RESTORE}`];
const BRING_BACK = ["git stash pop -q", "[ ! -e out ] || mv out a.txt"];

/** A user and two agents, whose commands do one thing or two, work in one file of a real repository. */
async function workTogether(seed: number) {
  const random = randomFrom(seed);
  // All arguments are built before one is drawn, so a write that isn't chosen has used up draws
  // and a number too. Naming a choice twice doubles its chance.
  const oneOf = <T>(...all: T[]) => all[Math.floor(random() * all.length)] as T;
  let count = 0;
  const write = (by: string) =>
    `sed -i '${oneOf(1, 3, 5, 7)}${oneOf("s/.*/", "s/$/\\n")}${by} ${++count}/' a.txt`;
  // Many commands fail here, such as a pop without a stash. The closing true keeps sh from
  // throwing, so the run goes on.
  const run = (commands: string) => sh(`{ ${commands}; } >/dev/null 2>&1; true`);
  const log: string[] = [];
  const committed = new Set<string>();
  const agents = ["one", "other"].map((name) => ({ name, owner: {}, notes: takeNotes() }));
  const agentActs = async () => {
    const { name, owner, notes } = oneOf(...agents);
    const step = () =>
      oneOf(write(name), write(name), COMMIT, RESTORE, oneOf(...PUT_ASIDE), oneOf(...BRING_BACK));
    const commands = oneOf(step(), `${step()}; ${step()}`);
    log.push(`${name}: ${commands}`);
    await recorder.during(root, owner, notes, () => run(commands));
  };
  const userActs = async () => {
    const command = oneOf(write("user"), write("user"), COMMIT, RESTORE, "");
    log.push(`user: ${command || "saves"}`);
    if (command) await run(command);
    else await save("a.txt", `${readFileSync(file("a.txt"), "utf8")}user ${++count}\n`);
  };
  for (let left = oneOf(4, 6, 8, 10); left > 0; left--) {
    await oneOf(agentActs, agentActs, userActs)();
    // Gathered after each action, so a line counts as committed even if a later commit drops it.
    for (const line of git("show", "HEAD:a.txt").split("\n")) committed.add(line);
  }
  const lines = readFileSync(file("a.txt"), "utf8").split("\n");
  const hasUsersWords = lines.some((line) => line.startsWith("user") && !committed.has(line));
  return { log: log.join("\n"), agents, hasUsersWords };
}

test("no words of the user are committed unsaid, whatever two agents' commands do with git", async () => {
  const told = { whole: 0, named: 0, leftOut: 0 };
  for (let seed = 1; seed <= RUNS; seed++) {
    await sh("git stash clear; rm -f out");
    writeFileSync(file("a.txt"), eight());
    // The file may be the same as in the last commit, and without --allow-empty git would then
    // fail.
    git("commit", "-qam", `run ${seed}`, "--allow-empty");
    const { log, agents, hasUsersWords } = await workTogether(seed);
    for (const { notes } of agents) {
      const changes = historyByFile(notes.events, "").find(({ path }) => path === "a.txt")?.changes ?? [];
      const { part, isBegun, isEdited } = await planCommit(root, file("a.txt"), changes, kept);
      if (changes.length === 0 || part === "none") continue;
      told[isBegun ? "leftOut" : isEdited ? "named" : "whole"]++;
      if (hasUsersWords && !isBegun && !isEdited) expect.fail(`seed ${seed}:\n${log}`);
    }
  }
  // Each outcome has to occur, or the check above could pass without testing anything. Other seeds
  // or draws may upset this.
  for (const some of Object.values(told)) expect(some).toBeGreaterThan(0);
});
