import { execFile, execFileSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { promisify } from "node:util";
import { afterEach, beforeEach, expect, test } from "vitest";
import { changesByFile, undoneEvents } from "../../src/agents/undo/agentEdits.ts";
import type { KnownChange } from "../../src/lib/fileChanges.ts";
import type { SessionEvent, SessionEventFields } from "../../src/lib/sessionEvents.ts";
import { writeFileAtomic } from "../../system/atomicFile.ts";
import { aloneWith, writeText } from "../workspace/files.ts";
import { ChangeRecorder } from "./changeRecorder.ts";
import { idOf, KeptFiles } from "./keptFiles.ts";
import { planCommit, planWayBack } from "./takeBack.ts";
import { randomFrom, writeTogether } from "./testing/writers.ts";

let base: string;
let root: string;
let kept: KeptFiles;
let recorder: ChangeRecorder;

const run = promisify(execFile);
const file = (name: string) => path.join(root, name);
const git = (...args: string[]) =>
  execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@b.c", ...args], {
    cwd: root,
    encoding: "utf8",
  });
const sh = async (text: string) => void execFileSync("sh", ["-c", text], { cwd: root });
/** As the editor does it. */
const save = (name: string, text: string) => aloneWith(file(name), () => writeText(file(name), text, name));

beforeEach(() => {
  base = realpathSync(mkdtempSync(path.join(tmpdir(), "changes-")));
  root = path.join(base, "work");
  mkdirSync(root);
  kept = new KeptFiles(path.join(base, "kept"));
  recorder = new ChangeRecorder(kept, path.join(base, "indexes"));
  writeFileSync(file("a.txt"), "a\n");
  writeFileSync(file("b.txt"), "b\n");
  writeFileSync(file(".gitignore"), "out\n");
  git("init", "-q");
  git("add", "-A");
  git("commit", "-qm", "first");
});
afterEach(() => rmSync(base, { recursive: true, force: true }));

const AGENT = {};

/** What is told of an action: each file's texts before and after, and what is unclear. */
async function changesOf(action: () => Promise<void>, owner = AGENT) {
  const diffs: SessionEventFields<"diff">[] = [];
  const unclear: string[] = [];
  const listener = {
    nameOf: (place: string) => path.relative(root, place),
    onDiff: (diff: SessionEventFields<"diff">) => void diffs.push(diff),
    onConflictEnded() {},
    onUnclear: (paths: string[]) => void unclear.push(...paths),
  };
  await recorder.during(root, owner, listener, action);
  const read = async (name: string | null | undefined) =>
    name ? (await kept.read(name.slice(0, 64)))?.toString() : name;
  const changes: Record<string, unknown[]> = {};
  for (const diff of diffs)
    changes[diff.path] = [...(changes[diff.path] ?? []), await read(diff.before), await read(diff.after)];
  return { changes, unclear };
}

test("a command's changes are those that it made, whoever had changed the file before", async () => {
  writeFileSync(file("b.txt"), "b, by me\n");
  writeFileSync(file("mine.txt"), "mine\n");
  const command =
    "echo 1 > a.txt; sed -i s/me/you/ b.txt; mkdir n out; echo c > n/c.txt; echo > out/x; rm mine.txt";
  expect(await changesOf(() => sh(command))).toEqual({
    changes: {
      "a.txt": ["a\n", "1\n"],
      "b.txt": ["b, by me\n", "b, by you\n"],
      "n/c.txt": [null, "c\n"],
      "mine.txt": ["mine\n", null],
    },
    unclear: [],
  });
  writeFileSync(file("a.txt"), "mine now\n");
  expect(await changesOf(() => sh("mv n/c.txt d.txt; chmod +x b.txt; git add -A"))).toEqual({
    changes: {
      "n/c.txt": ["c\n", null],
      "d.txt": [null, "c\n"],
      "b.txt": ["b, by you\n", "b, by you\n"],
    },
    unclear: [],
  });
});

test("thousands of new files are named by their folder, and hide nothing else", async () => {
  const install =
    "mkdir -p modules/x; i=0; while [ $i -lt 2100 ]; do echo $i > modules/x/$i.js; i=$((i+1)); done";
  const { changes, unclear } = await changesOf(() => sh(`${install}; echo 1 > a.txt; echo lock > lock.json`));
  expect([changes, unclear]).toEqual([
    { "a.txt": ["a\n", "1\n"], "lock.json": [null, "lock\n"] },
    ["modules/"],
  ]);
  expect(await changesOf(() => sh("echo 2 > a.txt"))).toEqual({
    changes: { "a.txt": ["1\n", "2\n"] },
    unclear: [],
  });
});

test.each([
  [510, 1020, []],
  [2100, 0, ["new/", "old/"]],
])(
  "a folder with %i files is moved whole or not at all",
  async (count, told, named) => {
    await sh(`mkdir old; cd old; seq ${count} | split -l 1 -a 4 -`);
    git("add", "-A");
    git("commit", "-qm", "many");
    const { changes, unclear } = await changesOf(() => sh("mv old new"));
    expect([Object.keys(changes).length, unclear.sort()]).toEqual([told, named]);
  },
  300_000,
);

test("a command that edits hundreds of files has changed them all", async () => {
  await sh("seq 510 | split -l 1 -a 4 -");
  git("add", "-A");
  git("commit", "-qm", "many");
  const { changes, unclear } = await changesOf(() => sh("for file in xa*; do echo >> $file; done"));
  expect([Object.keys(changes).length, unclear]).toEqual([510, []]);
}, 300_000);

test("commits and branches are no changes of files", async () => {
  git("checkout", "-qb", "other");
  writeFileSync(file("a.txt"), "other\n");
  git("commit", "-qam", "other");
  writeFileSync(file("b.txt"), "half\n");
  expect(await changesOf(() => sh("git checkout -q main 2>/dev/null || git checkout -q master"))).toEqual({
    changes: {},
    unclear: [],
  });
  const commit = "git -c user.name=A -c user.email=a@b.c commit -qam half";
  expect(await changesOf(() => sh(commit))).toEqual({ changes: {}, unclear: [] });
  expect((await changesOf(() => sh("echo new > b.txt"))).changes).toEqual({ "b.txt": ["half\n", "new\n"] });
});

test("what a command changes and commits at once is known, and what others had committed isn't its own", async () => {
  const commit = "git add -A; git -c user.name=A -c user.email=a@b.c commit -qm";
  git("checkout", "-qb", "other");
  await sh(`echo theirs > b.txt; ${commit} theirs`);
  git("checkout", "-q", "-");
  writeFileSync(file("mine.txt"), "mine\n");
  const both = `echo 1 > a.txt; ${commit} one; echo new > new.txt; ${commit} two; echo 2 >> a.txt`;
  const made = { "a.txt": ["a\n", "1\n2\n"], "new.txt": [null, "new\n"] };
  expect(await changesOf(() => sh(both))).toEqual({ changes: made, unclear: [] });

  git("checkout", "-q", "a.txt");
  const amend = `rm new.txt; echo c > c.txt; ${commit} three --amend`;
  expect((await changesOf(() => sh(amend))).changes).toEqual({
    "new.txt": ["new\n", null],
    "c.txt": [null, "c\n"],
  });
  const elsewhere = `git checkout -q other; echo 1 >> b.txt; ${commit} four; echo 3 > a.txt`;
  expect((await changesOf(() => sh(elsewhere))).changes).toEqual({
    "b.txt": ["theirs\n", "theirs\n1\n"],
    "a.txt": ["a\n", "3\n"],
  });
  expect(await changesOf(() => sh("git reset -q HEAD~1"))).toEqual({ changes: {}, unclear: [] });

  rmSync(file(".git"), { recursive: true });
  git("init", "-q");
  expect((await changesOf(() => sh(`echo 5 > new.txt; ${commit} first`))).changes).toEqual({
    "new.txt": [null, "5\n"],
  });
});

test("a command's changes are known after git was killed at a look", async () => {
  await changesOf(() => sh("true"));
  const indexes = path.join(base, "indexes");
  for (const name of readdirSync(indexes)) writeFileSync(path.join(indexes, `${name}.lock`), "");
  recorder = new ChangeRecorder(kept, indexes);
  expect(await changesOf(() => sh("echo 1 > a.txt"))).toEqual({
    changes: { "a.txt": ["a\n", "1\n"] },
    unclear: [],
  });
});

test("what the editor saves while a command runs is the user's", async () => {
  const { changes } = await changesOf(async () => {
    await sh("echo 1 >> a.txt");
    await save("a.txt", "a\n1\nmine\n");
    await save("b.txt", "mine\n");
    await save("out", "ignored\n");
    await sh("echo 2 >> a.txt");
  });
  expect(changes).toEqual({ "a.txt": ["a\n", "a\n1\n", "a\n1\nmine\n", "a\n1\nmine\n2\n"] });
});

test("what the user does to files while a command runs is in doubt, and nothing else", async () => {
  writeFileSync(file("b.txt"), "half\n");
  const { changes, unclear } = await changesOf(async () => {
    await sh("echo 1 > a.txt");
    await recorder.duringUserAction(root, () => sh("git restore b.txt; mv .gitignore moved"));
  });
  expect([changes, unclear.sort()]).toEqual([{ "a.txt": ["a\n", "1\n"] }, [".gitignore", "b.txt", "moved"]]);

  // Begun before the command, or gone on after it.
  let end = () => {};
  const ended = new Promise<void>((resolve) => (end = resolve));
  const action = recorder.duringUserAction(root, () => ended);
  expect(await changesOf(() => sh("echo 2 > a.txt"))).toEqual({ changes: {}, unclear: ["a.txt"] });
  end();
  await action;
  expect((await changesOf(() => sh("echo 3 > a.txt"))).changes).toEqual({ "a.txt": ["2\n", "3\n"] });
});

test("what the editor saved before the user did something else with files is the user's", async () => {
  const { changes, unclear } = await changesOf(async () => {
    await sh("echo 1 >> a.txt");
    await save("a.txt", "a\n1\nmine\n");
    // Whatever was changed a moment ago is read again anyway.
    await pause(50);
    await recorder.duringUserAction(root, () => sh("mv b.txt c.txt"));
  });
  expect([changes, unclear.sort()]).toEqual([{ "a.txt": ["a\n", "a\n1\n"] }, ["b.txt", "c.txt"]]);
});

test("what is being saved at the moment of a look isn't told as a new file", async () => {
  let finish = () => {};
  const isFinished = new Promise<void>((resolve) => (finish = resolve));
  let saved = Promise.resolve();
  const told = await changesOf(async () => {
    const isWritten = new Promise<void>((resolve) => {
      const beforeReplacing = () => {
        resolve();
        return isFinished;
      };
      saved = writeFileAtomic(file("b.txt"), "mine\n", { beforeReplacing });
    });
    await isWritten;
  });
  finish();
  await saved;
  expect(told).toEqual({ changes: {}, unclear: [] });
});

test("commands of one agent that overlap are told once, whichever ends first", async () => {
  const diffs: SessionEventFields<"diff">[] = [];
  const listener = {
    nameOf: (place: string) => place,
    onDiff: (diff: SessionEventFields<"diff">) => void diffs.push(diff),
    onConflictEnded() {},
    onUnclear: (paths: string[]) => expect(paths).toEqual([]),
  };
  const command = (text: string) =>
    recorder.during(root, AGENT, listener, () => run("sh", ["-c", text], { cwd: root }));
  await Promise.all([
    command("echo 1 >> a.txt; sleep 0.3; echo 2 >> a.txt; sleep 0.6; echo 5 >> a.txt"),
    pause(100).then(() => command("sleep 0.3; echo 3 >> a.txt")),
    pause(200).then(() => command("sleep 0.4; echo 4 >> a.txt")),
  ]);
  const states = diffs.flatMap(({ before, after }) => [before, after]);
  const texts = await Promise.all(states.map(async (name) => (await kept.read(name ?? ""))?.toString()));
  expect([texts[0], texts.at(-1)]).toEqual(["a\n", "a\n1\n2\n3\n4\n5\n"]);
  // Each goes on from the one before.
  expect(states.slice(2).filter((_, index) => index % 2 === 0)).toEqual(
    states.slice(1, -1).filter((_, index) => index % 2 === 0),
  );
});

test("beside any number of new files, a command's changes are known", async () => {
  const install = (from: number, to: number) =>
    sh(`mkdir -p modules; cd modules; seq ${from} ${to} | split -l 1 -a 4 - ${from}-`);
  for (const count of [2500, 11_000]) {
    await install(count, 2 * count);
    const { changes, unclear } = await changesOf(() => sh("echo 1 > a.txt; echo new > new.txt"));
    expect([changes, unclear]).toEqual([{ "a.txt": ["a\n", "1\n"], "new.txt": [null, "new\n"] }, []]);
    await sh("git restore a.txt; rm new.txt");
  }
});

test("of two agents' commands at the same time nobody can tell what each has changed", async () => {
  const [first, second] = await Promise.all([
    changesOf(async () => {
      await pause(300);
      await sh("echo 1 > a.txt");
    }),
    changesOf(() => pause(600), {}),
  ]);
  expect([first, second]).toEqual([
    { changes: {}, unclear: ["a.txt"] },
    { changes: {}, unclear: ["a.txt"] },
  ]);
});

test("what changes while a command goes on in the background is named, unless somebody known did it", async () => {
  const agent = { isBusy: false };
  const unclear: string[][] = [];
  const listener = {
    nameOf: (place: string) => path.relative(root, place),
    onDiff() {},
    onConflictEnded() {},
    onUnclear: (paths: string[]) => void unclear.push(paths.sort()),
  };
  const command = (text: string) => recorder.during(root, agent, listener, () => sh(text));
  const turn = (work: () => Promise<void>) => recorder.duringTurn(root, agent, listener, work);
  await turn(async () => {
    await sh("echo mine > mine.txt");
    await command("echo 0 > c.txt");
    await sh("echo mine > b.txt");
    agent.isBusy = true;
    await command("echo 1 > c.txt");
    await sh("echo 1 > gen.txt; echo 2 > c.txt; touch mine.txt b.txt");
    await save("a.txt", "mine\n");
    await command("echo 1 > d.txt");
    await sh("echo 2 > gen.txt");
  });
  expect(unclear).toEqual([["c.txt", "gen.txt"], ["gen.txt"]]);
  await sh("echo 3 > gen.txt");
  await turn(() => sh("echo 2 > d.txt"));
  expect(unclear.slice(2)).toEqual([["d.txt"]]);
});

test("without git, files that an agent has edited are followed", async () => {
  rmSync(file(".git"), { recursive: true });
  const listener = { nameOf: (place: string) => place, onDiff() {}, onConflictEnded() {}, onUnclear() {} };
  await recorder.edit(root, file("a.txt"), { before: "a\n", after: "a\n" }, listener, async () => {});
  expect((await changesOf(() => sh("echo 1 > a.txt; echo 1 > b.txt"))).changes).toEqual({
    "a.txt": ["a\n", "1\n"],
  });
});

test("of all that several write into a file, an agent's edits and commands are undone and committed, or a clash is told", async () => {
  const isOwn = (by: string) => by === "agent" || by === "command";
  const told = { undone: 0, committed: 0 };
  const RUNS = 60;
  for (let seed = 1; seed <= RUNS; seed++) {
    const { first, steps, expected } = writeTogether(seed);
    writeFileSync(file("a.txt"), first);
    git("commit", "-qam", `run ${seed}`, "--allow-empty");
    const diffs: SessionEventFields<"diff">[] = [];
    const listener = {
      nameOf: (place: string) => place,
      onDiff: (diff: SessionEventFields<"diff">) => void diffs.push(diff),
      onConflictEnded() {},
      onUnclear: (paths: string[]) => expect(paths, `seed ${seed}`).toEqual([]),
    };
    const others = { ...listener, onDiff() {} };
    const write = async ({ by, before, after }: (typeof steps)[number]) => {
      if (by === "command") writeFileSync(file("a.txt"), after ?? "");
      else if (by.includes("agent"))
        await recorder.edit(
          root,
          file("a.txt"),
          { before, after: after ?? "" },
          by === "agent" ? listener : others,
          () => save("a.txt", after ?? ""),
        );
      else await save("a.txt", after ?? "");
    };
    // Every other run has one long command, beside which the others write.
    if (seed % 2 === 0)
      await recorder.during(root, AGENT, listener, async () => {
        for (const step of steps) await write(step);
      });
    else
      for (const step of steps)
        if (step.by === "command") await recorder.during(root, AGENT, listener, () => write(step));
        else await write(step);

    const changes =
      changesByFile(
        diffs.map((diff) => ({ type: "diff", ...diff }) as SessionEvent),
        "",
      )[0]?.changes ?? [];
    const back = await planWayBack(file("a.txt"), changes, kept);
    if (back.clashes) told.undone++;
    else
      expect((await kept.read(back.to ?? ""))?.toString(), `undone, seed ${seed}`).toBe(
        expected((by) => !isOwn(by)),
      );
    const { part, text, isMixed } = await planCommit(root, file("a.txt"), changes, 0, kept);
    const committed = part === "part" ? text : part === "all" ? readFileSync(file("a.txt"), "utf8") : first;
    if (part === "none" && isMixed) told.committed++;
    else expect(committed, `committed, seed ${seed}`).toBe(expected(isOwn));
  }
  expect(Math.max(told.undone, told.committed)).toBeLessThan(RUNS / 2);
});

test.each([
  ["a stash", ["git stash -qu", "true", "git stash pop -q", "sed -i s/2/two/ a.txt"]],
  [
    "a stash with an edit below it",
    ["git stash -qu", "sed -i s/2/two/ a.txt; git commit -qam two", "git stash pop -q"],
  ],
  ["a stash and an edit at once", ["git stash -qu", "git stash pop -q; sed -i s/2/two/ a.txt"]],
  ["a copy", ["cp a.txt out; git restore a.txt", "cp out a.txt", "sed -i s/2/two/ a.txt"]],
  [
    "a stash and other commits",
    ["git stash -qu; git merge -q other", "git stash pop -q", "sed -i s/2/two/ a.txt"],
  ],
])("the user's work that an agent puts aside and back isn't committed: %s", async (_name, commands) => {
  for (const [key, value] of ["user.name=A", "user.email=a@b.c"].map((line) => line.split("=")))
    git("config", key as string, value as string);
  const lines = (two: string, last: string) => ["1", two, "3", "4", "5", "6", "7", last, ""].join("\n");
  writeFileSync(file("a.txt"), lines("2", "8"));
  git("commit", "-qam", "lines");
  git("checkout", "-qb", "other");
  git("commit", "-qm", "theirs", "--allow-empty");
  git("checkout", "-q", "-");
  git("commit", "-qm", "ours", "--allow-empty");
  writeFileSync(file("a.txt"), lines("2", "half wri"));
  writeFileSync(file("mine.txt"), "mine\n");
  const diffs: SessionEvent[] = [];
  const listener = {
    nameOf: (place: string) => path.relative(root, place),
    onDiff: (diff: SessionEventFields<"diff">) => void diffs.push({ type: "diff", ...diff } as SessionEvent),
    onConflictEnded() {},
    onUnclear: (paths: string[]) => expect(paths).toEqual([]),
  };
  let before = 0;
  for (const command of commands) {
    before = changesByFile(diffs, "").find((changed) => changed.path === "a.txt")?.changes.length ?? 0;
    await recorder.during(root, AGENT, listener, () => sh(command));
  }
  expect(readFileSync(file("a.txt"), "utf8")).toBe(lines("two", "half wri"));
  const files = changesByFile(diffs, "");
  // As one turn, and with the last command in a turn of its own.
  for (const from of [0, before])
    for (const { path: name, changes } of files) {
      const { part, text } = await planCommit(root, file(name), changes, name === "a.txt" ? from : 0, kept);
      const committed = part === "all" ? readFileSync(file(name), "utf8") : text;
      const isDone = git("show", "HEAD:a.txt").includes("two");
      expect([name, committed]).toEqual([name, name === "a.txt" && !isDone ? lines("two", "8") : undefined]);
    }
});

test("what others have taken back isn't committed again beside their half-written lines", async () => {
  const text = (...lines: string[]) => ["1", "2", "3", "4", "5", "6", "7", ...lines, ""].join("\n");
  writeFileSync(file("a.txt"), text());
  git("commit", "-qam", "lines");
  const diffs: SessionEvent[] = [];
  const listener = {
    nameOf: (place: string) => path.relative(root, place),
    onDiff: (diff: SessionEventFields<"diff">) => void diffs.push({ type: "diff", ...diff } as SessionEvent),
    onConflictEnded() {},
    onUnclear() {},
  };
  await recorder.during(root, AGENT, listener, () => sh("sed -i s/2/two/ a.txt"));
  git("commit", "-qam", "two");
  git("revert", "--no-edit", "HEAD");
  writeFileSync(file("a.txt"), text("half wri"));
  await recorder.during(root, AGENT, listener, () => sh("sed -i s/5/five/ a.txt"));
  const changes = changesByFile(diffs, "")[0]?.changes ?? [];
  const plan = await planCommit(root, file("a.txt"), changes, 0, kept);
  expect(plan).toMatchObject({ part: "part", text: text().replace("5", "five") });
});

const eight = (changed: Record<number, string> = {}) =>
  [1, 2, 3, 4, 5, 6, 7, 8].map((line) => `${changed[line] ?? line}\n`).join("");

test.each<[string, isNoted: boolean, written: Record<number, string>]>([
  ["wrote the line themselves", true, { 2: "mine" }],
  ["wrote beside it", true, { 3: "mine" }],
  ["took it back by hand and wrote beside it", false, { 3: "mine" }],
])("what users have undone isn't committed, though they %s since", async (_where, isNoted, written) => {
  writeFileSync(file("a.txt"), eight());
  git("commit", "-qam", "lines");
  const events: SessionEvent[] = [];
  const listener = {
    nameOf: (place: string) => path.relative(root, place),
    onDiff: (diff: SessionEventFields<"diff">) => void events.push({ type: "diff", ...diff } as SessionEvent),
    onConflictEnded() {},
    onUnclear() {},
  };
  const plan = async () => {
    const [{ changes } = { changes: [] }] = changesByFile(events, "");
    return planCommit(root, file("a.txt"), changes, 0, kept);
  };
  await recorder.during(root, AGENT, listener, () => sh("sed -i s/2/two/ a.txt"));
  if (isNoted) {
    events.push(...undoneEvents(events, ["a.txt"]));
    expect(changesByFile(events, "")).toEqual([]);
    events.push(...undoneEvents(events, ["a.txt"], true));
    expect(await plan()).toMatchObject({ part: "all" });
    events.push(...undoneEvents(events, ["a.txt"]));
  }
  writeFileSync(file("a.txt"), eight(written));
  await recorder.during(root, AGENT, listener, () => sh("sed -i s/7/seven/ a.txt"));
  expect(await plan()).toMatchObject({ part: "part", text: eight({ 7: "seven" }) });
});

test.each<[string, now: string | Buffer | null, part: string, text?: string]>([
  [
    "corrected",
    eight({ 2: "env.TOKEN", 6: "six", 8: "half wri" }),
    "part",
    eight({ 2: "env.TOKEN", 6: "six" }),
  ],
  [
    "removed",
    eight({ 6: "six", 8: "half wri" }).replace("2\n", ""),
    "part",
    eight({ 6: "six" }).replace("2\n", ""),
  ],
  ["taken back", eight({ 6: "six", 8: "half wri" }), "part", eight({ 6: "six" })],
  ["changed together with the next line", eight({ 2: "env.TOKEN", 3: "half wri" }), "none"],
  ["made something else of", Buffer.from([0, 1, 2]), "none"],
  ["removed the file of", null, "none"],
])("no line is committed that the user has %s", async (_how, now, part, text) => {
  writeFileSync(file("a.txt"), eight());
  git("commit", "-qam", "lines");
  const events: SessionEvent[] = [];
  const listener = {
    nameOf: (place: string) => path.relative(root, place),
    onDiff: (diff: SessionEventFields<"diff">) => void events.push({ type: "diff", ...diff } as SessionEvent),
    onConflictEnded() {},
    onUnclear() {},
  };
  await recorder.during(root, AGENT, listener, () => sh("sed -i 's/2/token-1234/; s/6/six/' a.txt"));
  if (now === null) rmSync(file("a.txt"));
  else writeFileSync(file("a.txt"), now);
  const changes = changesByFile(events, "")[0]?.changes ?? [];
  const plan = await planCommit(root, file("a.txt"), changes, 0, kept);
  expect(plan).toMatchObject({ part, isMixed: true, ...(text && { text }) });
});

test("each step of an agent can be committed, right beside the last one and with the user's lines around", async () => {
  writeFileSync(file("a.txt"), eight());
  git("commit", "-qam", "lines");
  writeFileSync(file("a.txt"), eight({ 8: "half wri" }));
  const events: SessionEvent[] = [];
  const listener = {
    nameOf: (place: string) => path.relative(root, place),
    onDiff: (diff: SessionEventFields<"diff">) => void events.push({ type: "diff", ...diff } as SessionEvent),
    onConflictEnded() {},
    onUnclear() {},
  };
  const done: Record<number, string> = {};
  for (const [line, word] of [
    [2, "two"],
    [3, "three"],
    [2, "zwei"],
    [4, "four"],
  ] as const) {
    await recorder.during(root, AGENT, listener, () => sh(`sed -i '${line}s/.*/${word}/' a.txt`));
    done[line] = word;
    const changes = changesByFile(events, "")[0]?.changes ?? [];
    const plan = await planCommit(root, file("a.txt"), changes, 0, kept);
    expect(plan).toMatchObject({ part: "part", text: eight(done) });
    writeFileSync(file("a.txt"), eight(done));
    git("commit", "-qam", word);
    writeFileSync(file("a.txt"), eight({ ...done, 8: "half wri" }));
  }
});

test("what git brings from others' commits is no work of the agent whose command fetched it", async () => {
  const PULLS = [
    "git pull -q --no-rebase --no-edit --autostash",
    "git pull -q --rebase --autostash",
    "git stash -q; git pull -q --rebase; git stash pop -q",
    "git stash -q; git reset -q --hard; git pull -q --no-rebase --no-edit; git stash pop -q",
  ];
  const colleague = path.join(base, "colleague");
  const commit = "git -c user.name=B -c user.email=b@b.c commit -q";
  for (const setting of ["user.name=A", "user.email=a@b.c"]) git("config", ...setting.split("="));
  const names = ["a.txt", "b.txt"];
  for (const name of names) await sh(`seq 0 59 > ${name}`);
  git("commit", "-qam", "numbers");
  await sh(`git clone -q --bare . ../shared.git; git clone -q ../shared.git "${colleague}"`);
  git("remote", "add", "origin", "../shared.git");
  git("fetch", "-q");
  const branch = git("branch", "--show-current").trim();
  git("branch", "-qu", `origin/${branch}`);
  for (let seed = 1; seed <= 10; seed++) {
    const random = randomFrom(seed);
    const below = (limit: number) => Math.floor(random() * limit);
    git("fetch", "-q");
    git("reset", "-q", "--hard", `origin/${branch}`);
    const expected = Object.fromEntries(
      names.map((name) => [name, readFileSync(file(name), "utf8").split("\n")]),
    );
    const diffs: SessionEvent[] = [];
    const listener = {
      nameOf: (place: string) => path.relative(root, place),
      onDiff: (diff: SessionEventFields<"diff">) =>
        void diffs.push({ type: "diff", ...diff } as SessionEvent),
      onConflictEnded() {},
      onUnclear: (paths: string[]) => expect(paths, `seed ${seed}`).toEqual([]),
    };
    // Each has lines of their own.
    const edit = (by: number) => {
      const name = names[below(2)] as string;
      const line = 2 + 12 * below(5) + 4 * by;
      const text = `${["agent", "theirs", "mine"][by]} ${seed} ${below(1000)}`;
      if (by > 0) (expected[name] as string[])[line] = text;
      return `sed -i '${line + 1}s/.*/${text}/' ${name}`;
    };
    await sh(edit(2));
    for (let count = 2 + below(3); count > 0; count--) {
      const commands = [edit(0)];
      if (random() < 0.7) {
        execFileSync("sh", ["-c", `git pull -q; ${edit(1)}; ${commit} -am theirs; git push -q`], {
          cwd: colleague,
        });
        commands.push(PULLS[below(PULLS.length)] as string);
      }
      if (random() < 0.5) commands.reverse();
      if (random() < 0.5) await recorder.during(root, AGENT, listener, () => sh(commands.join(" && ")));
      else for (const command of commands) await recorder.during(root, AGENT, listener, () => sh(command));
    }
    for (const { path: name, changes } of changesByFile(diffs, "")) {
      const { to, clashes } = await planWayBack(file(name), changes, kept);
      const text = (await kept.read(to ?? ""))?.toString();
      expect([clashes, text], `${name}, seed ${seed}`).toEqual([false, expected[name]?.join("\n")]);
    }
  }
});

test("what a merge brings is no work of the agent, before it is committed and afterwards", async () => {
  for (const setting of ["user.name=A", "user.email=a@b.c"]) git("config", ...setting.split("="));
  git("checkout", "-qb", "other");
  await sh(
    "echo theirs > a.txt; echo theirs > b.txt; echo theirs > new.txt; git add -A; git commit -qm theirs",
  );
  git("checkout", "-q", "-");
  await sh("echo ours > a.txt; git commit -qam ours");
  const merge = "git merge other || true";
  const told = async (command: string) => (await changesOf(() => sh(command))).changes;
  expect(Object.keys(await told(merge))).toEqual(["a.txt"]);
  expect(await told("git merge --abort")).toEqual({});
  expect(Object.keys(await told(merge))).toEqual(["a.txt"]);
  expect(await told("echo both > a.txt; git add a.txt")).toEqual({ "a.txt": [expect.anything(), "both\n"] });
  expect(await told("git commit -qm merged; echo 2 >> b.txt")).toEqual({
    "b.txt": ["theirs\n", "theirs\n2\n"],
  });
});

test.each([
  ["moved", ["mv a.txt b/n.txt; mv mine.txt b"]],
  [
    "moved and edited later",
    ["sed -i s/^2$/two/ a.txt", "mv a.txt b/n.txt; mv mine.txt b", "sed -i s/^4$/four/ b/n.txt"],
  ],
  [
    "moved and edited at once",
    ["mv mine.txt b; mv a.txt b; sed -i s/^2$/two/ b/a.txt", "mv b/a.txt b/n.txt"],
  ],
  ["renamed and edited at once", ["mv mine.txt b; mv a.txt b/n.txt; sed -i s/^2$/two/ b/n.txt"]],
])("what the user wrote in a file isn't committed when an agent has %s it", async (_name, commands) => {
  const lines = (...last: string[]) => `${["1", "2", "3", "4", "5", "6", ...last].join("\n")}\n`;
  writeFileSync(file("a.txt"), lines());
  await sh("git rm -q --cached b.txt; rm b.txt; mkdir b");
  git("commit", "-qam", "lines");
  writeFileSync(file("a.txt"), lines("half wri"));
  writeFileSync(file("mine.txt"), "mine\n");
  const diffs: SessionEvent[] = [];
  const listener = {
    nameOf: (place: string) => path.relative(root, place),
    onDiff: (diff: SessionEventFields<"diff">) => void diffs.push({ type: "diff", ...diff } as SessionEvent),
    onConflictEnded() {},
    onUnclear: (paths: string[]) => expect(paths).toEqual([]),
  };
  for (const command of commands) await recorder.during(root, AGENT, listener, () => sh(command));
  const listed = git("status", "--short", "-uall", "--no-renames")
    .split("\n")
    .map((line) => line.slice(3));
  const parts: Record<string, unknown> = {};
  for (const { path: name, changes, origins = [] } of changesByFile(diffs, "")) {
    const places = origins.map((origin) => ({ ...origin, file: file(origin.path) }));
    const { part, text } = await planCommit(root, file(name), changes, 0, kept, places);
    if (listed.includes(name)) parts[name] = text ?? part;
  }
  let own = lines();
  if (commands.join().includes("two")) own = own.replace("2", "two");
  if (commands.join().includes("four")) own = own.replace("4", "four");
  expect(parts).toEqual({ "a.txt": "all", "b/n.txt": own, "b/mine.txt": "none" });
});

test("what the user writes in a file that an agent has moved isn't committed", async () => {
  writeFileSync(file("a.txt"), eight());
  git("commit", "-qam", "lines");
  const events: SessionEvent[] = [];
  const listener = {
    nameOf: (place: string) => path.relative(root, place),
    onDiff: (diff: SessionEventFields<"diff">) => void events.push({ type: "diff", ...diff } as SessionEvent),
    onConflictEnded() {},
    onUnclear() {},
  };
  await recorder.during(root, AGENT, listener, () => sh("mv a.txt c.txt"));
  writeFileSync(file("c.txt"), eight({ 2: "half wri", 5: "5\nmore" }));
  await recorder.during(root, AGENT, listener, () => sh("sed -i s/7/seven/ c.txt"));
  const moved = changesByFile(events, "").find(({ path: name }) => name === "c.txt");
  const places = moved?.origins?.map((origin) => ({ ...origin, file: file(origin.path) }));
  const plan = await planCommit(root, file("c.txt"), moved?.changes ?? [], 0, kept, places);
  expect(plan).toMatchObject({ part: "part", text: eight({ 7: "seven" }) });
});

test("what a command changes in the repository, but beside the folder, is named", async () => {
  await sh("mkdir app; echo 1 > app/x; git add -A");
  git("commit", "-qm", "app");
  writeFileSync(file("b.txt"), "mine\n");
  const named: string[] = [];
  const listener = {
    nameOf: (place: string) => place,
    onDiff: (diff: SessionEventFields<"diff">) => expect(diff.path).toBe(file("app/x")),
    onConflictEnded() {},
    onUnclear: (paths: string[]) => void named.push(...paths),
  };
  await recorder.during(file("app"), AGENT, listener, () => sh("echo 2 > app/x; echo lock > a.txt"));
  expect(named).toEqual([file("a.txt")]);
});

test.each([
  ["a merge", "git merge -q other || true", ["git commit -qam merged"]],
  ["a merge, resolved and committed at once", "git merge -q other || true", []],
  ["a merge by the user", "", ["git commit -qam merged"]],
  ["a rebase", "git rebase -q other || true", ["git add a.txt; GIT_EDITOR=true git rebase --continue"]],
])("what resolved the conflicts of %s isn't undone", async (name, start, end) => {
  for (const setting of ["user.name=A", "user.email=a@b.c"]) git("config", ...setting.split("="));
  const lines = (first: string, middle: string, last: string) =>
    `${first}\n2\n3\n4\n${middle}\n6\n7\n8\n${last}\n`;
  writeFileSync(file("a.txt"), lines("1", "5", "9"));
  git("commit", "-qam", "lines");
  git("checkout", "-qb", "other");
  writeFileSync(file("a.txt"), lines("1", "theirs", "9"));
  git("commit", "-qam", "theirs");
  git("checkout", "-q", "-");
  writeFileSync(file("a.txt"), lines("1", "ours", "9"));
  git("commit", "-qam", "ours");
  if (!start) await sh("git merge -q other || true");
  const events: SessionEvent[] = [];
  const listener = {
    nameOf: (place: string) => path.relative(root, place),
    onDiff: (diff: SessionEventFields<"diff">) => void events.push({ type: "diff", ...diff } as SessionEvent),
    onConflictEnded: (ended: SessionEventFields<"conflict_ended">) =>
      void events.push({ type: "conflict_ended", ...ended } as SessionEvent),
    onUnclear: (paths: string[]) => expect(paths).toEqual([]),
  };
  const resolve = "sed -i '/^[<=>]/d' a.txt";
  const commands = [
    ...(start ? ["sed -i s/^1$/one/ a.txt; git commit -qam one", start] : []),
    ...(end.length > 0 ? [resolve, ...end] : [`${resolve}; git commit -qam merged`]),
    "sed -i s/^9$/nine/ a.txt",
  ];
  for (const command of commands) await recorder.during(root, AGENT, listener, () => sh(command));
  const both = name === "a rebase" ? "theirs\nours" : "ours\ntheirs";
  expect(readFileSync(file("a.txt"), "utf8")).toBe(lines(start ? "one" : "1", both, "nine"));
  const { to, clashes } = await planWayBack(file("a.txt"), changesByFile(events, "")[0]?.changes ?? [], kept);
  expect([(await kept.read(to ?? ""))?.toString(), clashes]).toEqual([lines("1", both, "9"), false]);
});

test("what made a file a program is undone beside what others wrote in it, and theirs isn't", async () => {
  const changes: KnownChange[] = [];
  const listener = {
    nameOf: (place: string) => place,
    onDiff: ({ before = null, after = null }: SessionEventFields<"diff">) =>
      void changes.push({ before, after }),
    onConflictEnded() {},
    onUnclear() {},
  };
  writeFileSync(file("a.txt"), "1\n2\n3\n4\n");
  await recorder.during(root, AGENT, listener, () => sh("chmod +x a.txt; echo 5 >> a.txt"));
  const stateWithout = async () => (await planWayBack(file("a.txt"), changes, kept)).to;
  await sh("sed -i 1i0 a.txt");
  const left = idOf(Buffer.from("0\n1\n2\n3\n4\n"));
  expect(await stateWithout()).toBe(left);
  changes.length = 0;
  await sh("chmod -x a.txt");
  await recorder.during(root, AGENT, listener, () => sh("echo 6 >> a.txt"));
  await sh("sed -i 1s/0/zero/ a.txt; chmod +x a.txt");
  expect(await stateWithout()).toMatch(/x$/);
});

test("what is kept goes when nobody has needed it for long", async () => {
  const id = await kept.keep(Buffer.from("old"));
  const place = path.join(base, "kept", id.slice(0, 2), id.slice(2));
  await kept.removeOld();
  expect(existsSync(place)).toBe(true);
  execFileSync("touch", ["-d", "70 days ago", place]);
  await kept.removeOld();
  expect(await kept.read(id)).toBeNull();
});
