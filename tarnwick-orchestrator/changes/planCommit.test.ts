import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { expect, test } from "vitest";
import { changesByFile, historyByFile, undoneEvents } from "../../src/agents/undo/agentEdits.ts";
import { idOf } from "./keptFiles.ts";
import { planCommit, planWayBack } from "./takeBack.ts";
import {
  agentRuns,
  eight,
  file,
  git,
  kept,
  recorder,
  root,
  save,
  sh,
  takeNotes,
  withFolder,
} from "./testing/folder.ts";

withFolder();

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
  const lines = (two: string, last: string) => ["1", two, "3", "4", "5", "6", "7", last, ""].join("\n");
  writeFileSync(file("a.txt"), lines("2", "8"));
  git("commit", "-qam", "lines");
  git("checkout", "-qb", "other");
  git("commit", "-qm", "theirs", "--allow-empty");
  git("checkout", "-q", "-");
  git("commit", "-qm", "ours", "--allow-empty");
  writeFileSync(file("a.txt"), lines("2", "half wri"));
  writeFileSync(file("mine.txt"), "mine\n");
  const notes = takeNotes();
  for (const command of commands) await agentRuns(notes, command);
  expect(notes.unclear).toEqual([]);
  expect(readFileSync(file("a.txt"), "utf8")).toBe(lines("two", "half wri"));
  for (const { path: name, changes } of changesByFile(notes.events, "")) {
    const { part, text } = await planCommit(root, file(name), changes, kept);
    const committed = part === "all" ? readFileSync(file(name), "utf8") : text;
    const isDone = git("show", "HEAD:a.txt").includes("two");
    expect([name, committed]).toEqual([name, name === "a.txt" && !isDone ? lines("two", "8") : undefined]);
  }
});

test.each([
  ["* text=auto", "\r\n"],
  ["* text eol=crlf", "\n"],
])("lines that only end in another way than in git (%s) are nobody's change", async (attributes, end) => {
  const lines = (changed?: Record<number, string>) => eight(changed).replaceAll("\n", end);
  writeFileSync(file(".gitattributes"), attributes);
  writeFileSync(file("a.txt"), lines());
  git("add", "-A");
  git("commit", "-qm", "lines");
  const notes = takeNotes();
  await agentRuns(notes, "sed -i s/2/two/ a.txt");
  writeFileSync(file("a.txt"), lines({ 2: "two", 6: "mine" }));
  const changes = changesByFile(notes.events, "")[0]?.changes ?? [];
  const plan = await planCommit(root, file("a.txt"), changes, kept);
  expect(plan).toMatchObject({ part: "part", text: lines({ 2: "two" }) });
  expect(await planWayBack(file("a.txt"), changes, kept)).toMatchObject({
    to: idOf(Buffer.from(lines({ 6: "mine" }))),
    clashes: false,
  });
});

test("what others have taken back isn't committed again beside their half-written lines", async () => {
  const text = (...lines: string[]) => ["1", "2", "3", "4", "5", "6", "7", ...lines, ""].join("\n");
  writeFileSync(file("a.txt"), text());
  git("commit", "-qam", "lines");
  const notes = takeNotes();
  await agentRuns(notes, "sed -i s/2/two/ a.txt");
  git("commit", "-qam", "two");
  git("revert", "--no-edit", "HEAD");
  writeFileSync(file("a.txt"), text("half wri"));
  await agentRuns(notes, "sed -i s/5/five/ a.txt");
  const changes = changesByFile(notes.events, "")[0]?.changes ?? [];
  const plan = await planCommit(root, file("a.txt"), changes, kept);
  expect(plan).toMatchObject({ part: "part", text: text().replace("5", "five") });
});

test.each<[string, isNoted: boolean, written: Record<number, string>]>([
  ["wrote the line themselves", true, { 2: "mine" }],
  ["wrote beside it", true, { 3: "mine" }],
  ["took it back by hand and wrote beside it", false, { 3: "mine" }],
])("what users have undone isn't committed, though they %s since", async (_where, isNoted, written) => {
  writeFileSync(file("a.txt"), eight());
  git("commit", "-qam", "lines");
  const notes = takeNotes();
  const plan = async () => {
    const [{ changes } = { changes: [] }] = changesByFile(notes.events, "");
    return planCommit(root, file("a.txt"), changes, kept);
  };
  await agentRuns(notes, "sed -i s/2/two/ a.txt");
  if (isNoted) {
    notes.events.push(...undoneEvents(notes.events, ["a.txt"]));
    expect(changesByFile(notes.events, "")).toEqual([]);
    notes.events.push(...undoneEvents(notes.events, ["a.txt"], true));
    expect(await plan()).toMatchObject({ part: "all" });
    notes.events.push(...undoneEvents(notes.events, ["a.txt"]));
  }
  writeFileSync(file("a.txt"), eight(written));
  await agentRuns(notes, "sed -i s/7/seven/ a.txt");
  expect(await plan()).toMatchObject({ part: "part", text: eight({ 7: "seven" }) });
});

test("an agent's edits that lead back to the last commit take no lines from the user, nor from the agent", async () => {
  writeFileSync(file("a.txt"), eight());
  git("commit", "-qam", "lines");
  const notes = takeNotes();
  const edit = (after: string) =>
    recorder.edit(root, file("a.txt"), { before: readFileSync(file("a.txt"), "utf8"), after }, notes, () =>
      save("a.txt", after),
    );
  const plan = () => planCommit(root, file("a.txt"), historyByFile(notes.events, "")[0]?.changes ?? [], kept);
  writeFileSync(file("a.txt"), eight({ 4: "4\nmine" }));
  await edit(eight());
  notes.events.push(...undoneEvents(notes.events, ["a.txt"]));
  writeFileSync(file("a.txt"), eight({ 4: "4\nmine" }));
  for (const line of ["seven", "7", "sieben"]) await edit(eight({ 4: "4\nmine", 7: line }));
  expect(await plan()).toMatchObject({ part: "part", text: eight({ 7: "sieben" }) });

  git("checkout", "-q", "a.txt");
  notes.events.length = 0;
  for (const line of ["two", "2", "zwei"]) await edit(eight({ 2: line }));
  expect(await plan()).toMatchObject({ part: "all" });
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
  [
    "changed together with the next line, but elsewhere",
    eight({ 2: "env.TOKEN", 3: "half wri", 6: "six" }),
    "part",
    eight({ 6: "six" }),
  ],
  ["made something else of", Buffer.from([0, 1, 2]), "none"],
  ["removed the file of", null, "none"],
])("no line is committed that the user has %s", async (_how, now, part, text) => {
  writeFileSync(file("a.txt"), eight());
  git("commit", "-qam", "lines");
  const notes = takeNotes();
  await agentRuns(notes, "sed -i 's/2/token-1234/; s/6/six/' a.txt");
  if (now === null) rmSync(file("a.txt"));
  else writeFileSync(file("a.txt"), now);
  const changes = changesByFile(notes.events, "")[0]?.changes ?? [];
  const plan = await planCommit(root, file("a.txt"), changes, kept);
  expect(plan).toMatchObject({ part, isMixed: true, ...(text && { text }) });
});

test("each step of an agent can be committed, right beside the last one and with the user's lines around", async () => {
  writeFileSync(file("a.txt"), eight());
  git("commit", "-qam", "lines");
  writeFileSync(file("a.txt"), eight({ 8: "half wri" }));
  const notes = takeNotes();
  const done: Record<number, string> = {};
  for (const [line, word] of [
    [2, "two"],
    [3, "three"],
    [2, "zwei"],
    [4, "four"],
  ] as const) {
    await agentRuns(notes, `sed -i '${line}s/.*/${word}/' a.txt`);
    done[line] = word;
    const changes = changesByFile(notes.events, "")[0]?.changes ?? [];
    const plan = await planCommit(root, file("a.txt"), changes, kept);
    expect(plan).toMatchObject({ part: "part", text: eight(done) });
    writeFileSync(file("a.txt"), eight(done));
    git("commit", "-qam", word);
    writeFileSync(file("a.txt"), eight({ ...done, 8: "half wri" }));
  }
});

test("a new file stays out as a whole when another agent was at work during some of the commands that wrote it", async () => {
  const notes = takeNotes();
  await agentRuns(notes, "echo 1 >> new.txt", "echo 2 >> new.txt");
  await recorder.during(root, {}, takeNotes(), () => agentRuns(notes, "echo 3 >> new.txt"));
  await agentRuns(notes, "echo 4 >> new.txt");
  expect(notes.unclear).toEqual(["new.txt"]);
  const changes = changesByFile(notes.events, "")[0]?.changes ?? [];
  const plan = await planCommit(root, file("new.txt"), changes, kept);
  expect(plan).toEqual({ part: "none", isMixed: true, unified: "" });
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
  const notes = takeNotes();
  await agentRuns(notes, ...commands);
  expect(notes.unclear).toEqual([]);
  const listed = git("status", "--short", "-uall", "--no-renames")
    .split("\n")
    .map((line) => line.slice(3));
  const parts: Record<string, unknown> = {};
  for (const { path: name, changes, origins = [] } of changesByFile(notes.events, "")) {
    const places = origins.map((origin) => ({ ...origin, file: file(origin.path) }));
    const { part, text } = await planCommit(root, file(name), changes, kept, places);
    if (listed.includes(name)) parts[name] = text ?? part;
  }
  let own = lines();
  if (commands.join().includes("two")) own = own.replace("2", "two");
  if (commands.join().includes("four")) own = own.replace("4", "four");
  expect(parts).toEqual({ "a.txt": "all", "b/n.txt": own, "b/mine.txt": "none" });
});

test.each<[string, command: string, done: Record<number, string>]>([
  ["moved", "mv a.txt c.txt", {}],
  ["moved and edited at once", "mv a.txt c.txt; sed -i s/8/eight/ c.txt", { 8: "eight" }],
])("what the user writes in a file that an agent has %s isn't committed", async (_how, command, done) => {
  writeFileSync(file("a.txt"), eight());
  git("commit", "-qam", "lines");
  const notes = takeNotes();
  const plan = () => {
    const moved = changesByFile(notes.events, "").find(({ path: name }) => name === "c.txt");
    const places = moved?.origins?.map((origin) => ({ ...origin, file: file(origin.path) }));
    return planCommit(root, file("c.txt"), moved?.changes ?? [], kept, places);
  };
  await agentRuns(notes, command);
  const written = { ...done, 2: "half wri", 5: "5\nmore" };
  writeFileSync(file("c.txt"), eight(written));
  expect(await plan()).toMatchObject({ part: "part", text: eight(done) });
  await agentRuns(notes, "sed -i s/7/seven/ c.txt");
  const committed = eight({ ...done, 7: "seven" });
  expect(await plan()).toMatchObject({ part: "part", text: committed });

  writeFileSync(file("c.txt"), committed);
  git("add", "-A");
  git("commit", "-qm", "moved");
  writeFileSync(file("c.txt"), eight({ ...written, 7: "seven" }));
  await agentRuns(notes, "sed -i s/1/one/ c.txt");
  expect(await plan()).toMatchObject({ part: "part", text: eight({ ...done, 1: "one", 7: "seven" }) });
});
