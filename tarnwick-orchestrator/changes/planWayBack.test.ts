/*
 * Checks what a file becomes when an agent's recorded changes are taken out and everything else in
 * it stays. Commands run under the recorder, changesByFile collects their events by file, and
 * planWayBack names the resulting state, whose text can be read from kept. The cases are resolved
 * git conflicts, the executable bit, and editor saves during a command that moves the files; the
 * last looks at the recorded moves alone.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { expect, test } from "vitest";
import { changesByFile } from "../../src/agents/undo/agentEdits.ts";
import { idOf } from "./keptFiles.ts";
import { planWayBack } from "./takeBack.ts";
import {
  AGENT,
  agentRuns,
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
  ["a merge", "git merge -q other || true", ["git commit -qam merged"]],
  ["a merge, resolved and committed at once", "git merge -q other || true", []],
  ["a merge by the user", "", ["git commit -qam merged"]],
  ["a rebase", "git rebase -q other || true", ["git add a.txt; GIT_EDITOR=true git rebase --continue"]],
])("what resolved the conflicts of %s isn't undone", async (name, start, end) => {
  // The conflict is in the middle line, while the agent edits the first and last, far enough away
  // to be taken out separately.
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
  const notes = takeNotes();
  // Deletes just the conflict markers, so both sides stay, one below the other.
  const resolve = "sed -i '/^[<=>]/d' a.txt";
  // The first edit is committed before the merge, which would otherwise refuse to overwrite it.
  // When the user has started the merge it is left out, since that commit would conclude the merge
  // with the markers in it.
  const commands = [
    ...(start ? ["sed -i s/^1$/one/ a.txt; git commit -qam one", start] : []),
    ...(end.length > 0 ? [resolve, ...end] : [`${resolve}; git commit -qam merged`]),
    "sed -i s/^9$/nine/ a.txt",
  ];
  await agentRuns(notes, ...commands);
  expect(notes.unclear).toEqual([]);
  // A rebase replays "ours" on top of the other branch, so the sides change places.
  const both = name === "a rebase" ? "theirs\nours" : "ours\ntheirs";
  expect(readFileSync(file("a.txt"), "utf8")).toBe(lines(start ? "one" : "1", both, "nine"));
  const { to, clashes } = await planWayBack(
    file("a.txt"),
    changesByFile(notes.events, "")[0]?.changes ?? [],
    kept,
  );
  expect([(await kept.read(to ?? ""))?.toString(), clashes]).toEqual([lines("1", both, "9"), false]);
});

test("what made a file a program is undone beside what others wrote in it, and theirs isn't", async () => {
  const notes = takeNotes();
  writeFileSync(file("a.txt"), "1\n2\n3\n4\n");
  await agentRuns(notes, "chmod +x a.txt; echo 5 >> a.txt");
  const stateWithout = async () =>
    (await planWayBack(file("a.txt"), changesByFile(notes.events, "")[0]?.changes ?? [], kept)).to;
  await sh("sed -i 1i0 a.txt");
  const left = idOf(Buffer.from("0\n1\n2\n3\n4\n"));
  expect(await stateWithout()).toBe(left);
  // Starts a new history; otherwise the first command's chmod would be taken out as well.
  notes.events.length = 0;
  await sh("chmod -x a.txt");
  await agentRuns(notes, "echo 6 >> a.txt");
  await sh("sed -i 1s/0/zero/ a.txt; chmod +x a.txt");
  // The agent's change left the file without the bit and the user set it later, so the present
  // sign wins over the one from before the change.
  expect(await stateWithout()).toMatch(/x$/);
});

test("what the editor saves while a command runs stays the user's when the command moves it", async () => {
  const lines = "1\n2\n3\n4\n5\n";
  mkdirSync(file("old"));
  writeFileSync(file("old/a.txt"), lines);
  writeFileSync(file("old/dirty.txt"), lines);
  git("add", "-A");
  git("commit", "-qm", "lines");
  // Differs from the commit before the run begins, unlike old/a.txt, so its former state comes
  // from the first look and not from git.
  writeFileSync(file("old/dirty.txt"), `0\n${lines}`);
  const notes = takeNotes();
  await recorder.during(root, AGENT, notes, async () => {
    await save("old/a.txt", `${lines}mine\n`);
    await save("old/dirty.txt", `0\n${lines}mine, too\n`);
    // Created and moved within one run, so no look finds it at its old place; the save alone tells
    // of it.
    await save("old/new.txt", "my new one\n");
    await sh("mv old new; mv b.txt new");
    await save("new/b.txt", "b\nmine\n");
  });
  // Leaves out the diffs that tell of a removal. A save taken for the agent's would show up here
  // as one more entry.
  const moves = notes.events.flatMap((event) =>
    event.type === "diff" && event.after ? [[event.movedFrom, event.path]] : [],
  );
  expect(moves.sort()).toEqual([
    ["b.txt", "new/b.txt"],
    ...["a.txt", "dirty.txt", "new.txt"].map((name) => [`old/${name}`, `new/${name}`]),
  ]);
});
