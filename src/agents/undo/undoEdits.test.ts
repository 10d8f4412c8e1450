/*
 * Checks `undoEdits` and the `takeBack` of its result on real repositories, by file contents,
 * links, modes and git's status. Events come from `eventsOfCommand`, or are built by hand: either
 * with a diff in `unified`, undone against the snapshot "HEAD", or with the states `before` and
 * `after`, which `planWayBack` supplies and which need no snapshot. Where the undo has to ask, a
 * test subscribes to `questions` and answers in the user's place.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, existsSync, readFileSync, readlinkSync, statSync, symlinkSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { fileDiff } from "../../../tarnwick-orchestrator/agent/fileDiff.ts";
import { questions } from "../../app/notices/notices.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { checkoutAgentBranch, checkoutWithWork } from "../../services/git/agentBranch.ts";
import { createCheckpoint } from "../../services/git/checkpoints.ts";
import { createAgentWorktree } from "../../services/git/worktrees.ts";
import { planWayBack } from "../../services/orchestrator/index.ts";
import { createRepository, git, writeFiles } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { whatStays, withMoves } from "./agentEdits.ts";
import { eventsOfCommand } from "./testing/agentCommand.ts";
import { undoEdits } from "./undoEdits.ts";

const workspace = await openTestWorkspace();

it("keeps what was written while the user was asked", async () => {
  const root = createRepository(workspace, "asked", { "a.txt": "first\n" });
  // The diff leads from "first" to "agent", but the file says "mine" by the time of the undo, so
  // there is something to ask about.
  const unified = fileDiff("a.txt", "first\n", "agent\n");
  const diff = { type: "diff", path: "a.txt", unified } as SessionEvent;
  writeFiles(root, { "a.txt": "mine\n" });
  const stop = questions.subscribe(() => {
    const [question] = questions.get();
    if (!question) return;
    // Written before the answer is given. "all" agrees to lose "mine", which was there when the
    // question came up, but not this later text, so the file has to be reported as failed.
    writeFiles(root, { "a.txt": "mine, later\n" });
    question.answer("all");
  });
  const result = await undoEdits({ root, snapshot: "HEAD", events: [diff], title: "Before" });
  stop();
  expect(result).toMatchObject({ undone: [], failed: [{ path: "a.txt" }] });
  expect(readFileSync(path.join(root, "a.txt"), "utf8")).toBe("mine, later\n");
});

it("says what is brought back when an undo is taken back over later changes", async () => {
  const root = createRepository(workspace, "brought back", { "a.txt": "first\n" });
  const events = await eventsOfCommand(workspace, root, "echo agent >a.txt");
  const result = await undoEdits({ root, snapshot: null, events, title: "Before" });
  writeFiles(root, { "a.txt": "mine\n" });
  const asked: string[] = [];
  // The subscriber reads this variable at each question, so the same one can answer "others" first
  // and "all" later.
  let answer = "others";
  const stop = questions.subscribe(() => {
    const [question] = questions.get();
    if (question) asked.push(String(question.message), ...question.choices.map(({ label }) => label));
    question?.answer(answer);
  });
  expect(await result?.takeBack()).toEqual([]);
  expect(readFileSync(path.join(root, "a.txt"), "utf8")).toBe("mine\n");
  answer = "all";
  // The first call brought nothing back and has not used up the undo: a second one asks again, and
  // this time overwrites "mine".
  expect(await result?.takeBack()).toEqual(["a.txt"]);
  stop();
  // The message and the labels are joined by line breaks, so this also pins the label of the
  // choice that comes right after the message.
  expect(asked.join("\n")).toMatch(/To bring the agent's work back there.*\nBring back there, too\n/);
  expect(readFileSync(path.join(root, "a.txt"), "utf8")).toBe("agent\n");
});

it("takes back an edit of lines that others had written since the snapshot", async () => {
  const text = (...own: string[]) => ["1", "2", "3", "4", "5", ...own, "6"].join("\n");
  const root = createRepository(workspace, "since", { "a.txt": text() });
  // The committed text has neither "mine" nor "too", so this edit can't be replayed on the
  // snapshot. The line to put back is known from the diff alone.
  const unified = fileDiff("a.txt", text("mine", "too"), text("agent's", "too"));
  const diff = { type: "diff", path: "a.txt", unified } as SessionEvent;
  writeFiles(root, { "a.txt": text("agent's", "too") });
  const result = await undoEdits({ root, snapshot: "HEAD", events: [diff], title: "Before" });
  expect(result).toMatchObject({ undone: ["a.txt"], failed: [] });
  expect(readFileSync(path.join(root, "a.txt"), "utf8")).toBe(text("mine", "too"));
});

it("puts back a link that was renamed, and leaves the file that it leads to", async () => {
  const root = createRepository(workspace, "links", { "a.txt": "mine\n" });
  symlinkSync("a.txt", path.join(root, "link"));
  git(root, "add", "link");
  git(root, "commit", "-qm", "link");
  // Two cases in one command: a link that was committed and gets a new name, and a new link in a
  // new folder, whose target is relative to that folder.
  const command = "mv link renamed; mkdir new; ln -s ../a.txt new/other";
  const events = await eventsOfCommand(workspace, root, command);
  // `readlinkSync` throws for anything but a link, so a copy of the file that the link leads to
  // would not pass.
  const linkAt = (name: string) => readlinkSync(path.join(root, name));
  const done = await undoEdits({ root, snapshot: null, events, title: "Before" });
  // `-uall` names files in untracked folders one by one. Empty output means that `link` is back,
  // both of the agent's links are gone, and `a.txt` is as committed.
  expect(git(root, "status", "--porcelain", "-uall")).toBe("");
  await done?.takeBack();
  expect([linkAt("renamed"), linkAt("new/other")]).toEqual(["a.txt", "../a.txt"]);
  expect(readFileSync(path.join(root, "a.txt"), "utf8")).toBe("mine\n");
});

it("doesn't claim to have undone what was renamed meanwhile", async () => {
  const root = createRepository(workspace, "renamed", { "a.txt": "first\n", "b.txt": "first\n" });
  // With no changes to go back over, `from` is the state of the file as it is now. Called before
  // and after a change, this gives the two ends of an event; null stands for no file.
  const keep = async () => (await planWayBack(root, [{ path: "a.txt", changes: [] }]))[0]?.from ?? null;
  const before = await keep();
  writeFiles(root, { "a.txt": "agent\n", "b.txt": "agent\n" });
  // One change serves both files, as they hold the same text before and after: "first", then
  // "agent".
  const change = { type: "diff", unified: "", before, after: await keep() };
  const events = ["a.txt", "b.txt"].map((name) => ({ ...change, path: name }) as SessionEvent);
  // The agent's text lives on in `c.txt`, a name that no event knows. `a.txt` therefore has to be
  // reported as gone, not as undone, while `b.txt` is undone as usual.
  git(root, "mv", "a.txt", "c.txt");
  const result = await undoEdits({ root, snapshot: null, events, title: "Before" });
  expect(result).toMatchObject({ undone: ["b.txt"], gone: ["a.txt"], failed: [] });
  expect(whatStays(events, result?.gone ?? [])).toContain("Not undone: a.txt");
  expect(readFileSync(path.join(root, "c.txt"), "utf8")).toBe("agent\n");
});

it("doesn't claim to have undone what is committed on another branch", async () => {
  const root = createRepository(workspace, "elsewhere", { "a.txt": "first\n" });
  const keep = async () => (await planWayBack(root, [{ path: "a.txt", changes: [] }]))[0]?.from ?? null;
  const before = await keep();
  git(root, "checkout", "-qb", "agent's");
  writeFiles(root, { "a.txt": "first\nagent\n" });
  // `after` has to be read before the commit and the checkout below, while the agent's text is
  // still in the folder.
  const events = [{ type: "diff", path: "a.txt", unified: "", before, after: await keep() } as SessionEvent];
  git(root, "commit", "-qam", "Agent's");
  git(root, "checkout", "-q", "main");
  const undo = () => undoEdits({ root, snapshot: null, events, title: "Before" });
  // On `main` the file already says "first", the state before the agent's change. There is nothing
  // to write, and the work still exists on the other branch, so the file counts as unchanged.
  expect(await undo()).toMatchObject({ undone: [], unchanged: ["a.txt"], failed: [] });
  git(root, "checkout", "-q", "agent's");
  // The same events work once the agent's branch is checked out again: the outcome depends on what
  // the folder holds at the time of the call.
  expect(await undo()).toMatchObject({ undone: ["a.txt"], unchanged: [], failed: [] });
});

it("takes the work back in the user's checkout as well, while its branch is there", async () => {
  const lines = (two = "2", eight = "8") => ["1", two, "3", "4", "5", "6", "7", eight, "9", ""].join("\n");
  const workspaceRoot = createRepository(workspace, "brought", { "a.txt": lines() });
  const made = await createAgentWorktree("agent", "HEAD", workspaceRoot);
  const worktree = path.join(workspaceRoot, made.path ?? "");
  const events = await eventsOfCommand(workspace, worktree, "sed -i s/2/two/ a.txt; echo 1 > new.txt");
  const copyNow = () => checkoutWithWork({ worktree, workspaceRoot });
  // The user's checkout doesn't have the agent's work yet, so there is no second place to undo it
  // in. That changes with `checkoutAgentBranch` below.
  expect(await copyNow()).toBeUndefined();
  expect(await checkoutAgentBranch(worktree, workspaceRoot, "Work")).toMatchObject({ ok: true });
  writeFiles(workspaceRoot, { "a.txt": lines("two", "mine") });
  const copy = await copyNow();
  const result = await undoEdits({ root: worktree, copy, snapshot: null, events, title: "Before" });
  // In the order in which the command's changes were seen.
  expect(result?.undone.toSorted()).toEqual(["a.txt", "new.txt"]);
  expect(result?.failed).toEqual([]);
  const textIn = (folder: string) => readFileSync(path.join(folder, "a.txt"), "utf8");
  expect([worktree, workspaceRoot].map(textIn)).toEqual([lines(), lines("2", "mine")]);
  expect(existsSync(path.join(workspaceRoot, "new.txt"))).toBe(false);
  await result?.takeBack();
  expect([worktree, workspaceRoot].map(textIn)).toEqual([lines("two"), lines("two", "mine")]);
  // `-f` throws away the uncommitted changes that could block the checkout. With the branch gone
  // from the user's folder, there is no copy any more.
  git(workspaceRoot, "checkout", "-q", "-f", "main");
  expect(await copyNow()).toBeUndefined();
});

it("leaves staged what the user has staged, but nothing of the agent's", async () => {
  // The keys count from 0: `lines({ 5: "mine" })` replaces the sixth of 40 lines, which reads "5".
  const lines = (changes: Record<number, string> = {}) =>
    Array.from({ length: 40 }, (_, index) => `${changes[index] ?? index}\n`).join("");
  const root = createRepository(workspace, "staged", { "a.txt": lines(), "b.txt": lines() });
  // Staged right after this, so the index holds the user's line alone for `a.txt`, but for `b.txt`
  // the agent's line as well.
  writeFiles(root, { "a.txt": lines({ 5: "mine" }), "b.txt": lines({ 5: "mine", 20: "agent" }) });
  git(root, "add", "-A");
  writeFiles(root, { "a.txt": lines({ 5: "mine", 20: "agent", 35: "half" }) });
  const events = ["a.txt", "b.txt"].map((name) => {
    const unified = fileDiff(name, lines({ 5: "mine" }), lines({ 5: "mine", 20: "agent" }));
    return { type: "diff", path: name, unified } as SessionEvent;
  });
  const result = await undoEdits({ root, snapshot: "HEAD", events, title: "Before" });
  expect(result).toMatchObject({ undone: ["a.txt", "b.txt"], failed: [] });
  // The first letter is for the index, the second for the folder. `a.txt` keeps "mine" staged and
  // "half" unstaged. In `b.txt` the agent's line was staged along with the user's, so nothing
  // stays staged there, and "mine" remains as an unstaged change.
  expect(git(root, "status", "--porcelain")).toBe("MM a.txt\n M b.txt\n");
  expect(git(root, "show", ":a.txt")).toBe(lines({ 5: "mine" }));
});

it("leaves new and renamed files staged, without the agent's lines", async () => {
  const lines = (changes: Record<number, string> = {}) =>
    Array.from({ length: 40 }, (_, index) => `${changes[index] ?? index}\n`).join("");
  const root = createRepository(workspace, "staged news", { "old.txt": lines() });
  writeFiles(root, { "new.txt": lines(), "own.txt": lines() });
  git(root, "mv", "old.txt", "moved.txt");
  git(root, "add", "-A");
  writeFiles(root, { "own.txt": lines({ 30: "later" }) });
  // `sed` changes the line "5" in all three files, but only `new.txt` is staged with it;
  // `made.txt` is the agent's own and staged, too.
  const command = "sed -i s/^5$/agent/ *.txt; git add new.txt; echo agent >made.txt; git add made.txt";
  const events = await eventsOfCommand(workspace, root, command);
  const result = await undoEdits({ root, snapshot: null, events, title: "Before" });
  // The state before the command: `made.txt` is gone from folder and index, and the rename is
  // still staged as one.
  const status = "A  new.txt\nR  old.txt -> moved.txt\nAM own.txt\n";
  expect(git(root, "status", "--porcelain").split("\n").sort()).toEqual(status.split("\n").sort());
  expect(git(root, "show", ":own.txt")).toBe(lines());
  await result?.takeBack();
  // Taking the undo back doesn't stage the agent's lines again, not even in `new.txt`, where the
  // agent had staged them.
  for (const name of ["new.txt", "moved.txt", "own.txt"]) expect(git(root, "show", `:${name}`)).toBe(lines());
});

it("brings back files where folders came, and folders where files came, and takes that back", async () => {
  const root = createRepository(workspace, "swapped", { folder: "file\n", "dir/deep/f": "f\n" });
  const keep = async (name: string) => {
    const [way] = await planWayBack(root, [{ path: name, changes: [] }]);
    return way?.from ?? null;
  };
  // Both have to be read before the command below puts a folder in place of the file, and a file
  // in place of the folder.
  const [folder, inDir] = [await keep("folder"), await keep("dir/deep/f")];
  execFileSync("sh", ["-c", "rm -r folder dir; mkdir folder; echo in > folder/in; echo file > dir"], {
    cwd: root,
  });
  const events = [
    { path: "dir", before: null, after: await keep("dir") },
    { path: "dir/deep/f", before: inDir, after: null },
    { path: "folder", before: folder, after: null },
    { path: "folder/in", before: null, after: await keep("folder/in") },
  ].map((change) => ({ type: "diff", unified: "", ...change }) as SessionEvent);
  // Whichever comes first in the list, `folder/in` has to go before `folder` can be a file again,
  // and the file `dir` before `dir/deep/f` can be written. The second round can start from the
  // same state because `takeBack` restores what the agent had left.
  for (const list of [events, events.toReversed()]) {
    const result = await undoEdits({ root, snapshot: null, events: list, title: "Before" });
    expect(result?.failed).toEqual([]);
    expect(readFileSync(path.join(root, "folder"), "utf8")).toBe("file\n");
    expect(readFileSync(path.join(root, "dir/deep/f"), "utf8")).toBe("f\n");
    await result?.takeBack();
    expect(readFileSync(path.join(root, "folder/in"), "utf8")).toBe("in\n");
    expect(readFileSync(path.join(root, "dir"), "utf8")).toBe("file\n");
  }
});

it("brings files and folders back as closed as they were", async () => {
  // Of a file's permissions git records only whether it is executable, so 0o600 and 0o640 can't
  // come back from a commit. `keys` is a folder, and git records no mode of its own for it.
  const modes = { "a.env": 0o600, "moved.txt": 0o640, "run.sh": 0o700, keys: 0o700, "keys/b": 0o644 };
  const files = { "a.env": "a\n", "moved.txt": "moved\n", "run.sh": "run\n", "keys/b": "b\n" };
  const root = createRepository(workspace, "closed", files);
  writeFiles(root, { "new/c.env": "c\n" });
  const all = { ...modes, new: 0o750, "new/c.env": 0o400 };
  // Set by `chmodSync`, which ignores the umask, so that the modes are the same wherever the test
  // runs.
  for (const [name, mode] of Object.entries(all)) chmodSync(path.join(root, name), mode);
  // The mask drops the bits that tell files from folders and leaves the permissions.
  const modesNow = () =>
    Object.fromEntries(Object.keys(all).map((name) => [name, statSync(path.join(root, name)).mode & 0o777]));
  // As before each prompt.
  await createCheckpoint("closed", root);
  // `mv` keeps 0o640 for `other.txt`. With umask 077 the shell creates `made` as 0o666 without
  // 0o077, which is 0o600; both have to return when the undo is taken back.
  const command = "mv moved.txt other.txt; rm -rf a.env run.sh keys new; umask 077; echo secret >made";
  const events = await eventsOfCommand(workspace, root, command);
  const result = await undoEdits({ root, snapshot: null, events, title: "Before" });
  expect(result).toMatchObject({ failed: [], left: [] });
  expect(modesNow()).toEqual(all);
  await result?.takeBack();
  const brought = ["other.txt", "made"].map((name) => statSync(path.join(root, name)).mode & 0o777);
  expect(brought).toEqual([0o640, 0o600]);
});

it("brings a folder back that was moved away, with a link in its place", async () => {
  const root = createRepository(workspace, "linked", { "dir/a": "a\n", "dir/b": "b\n" });
  // Uncommitted when the agent moves the folder, so the text can't be brought back from the last
  // commit.
  writeFiles(root, { "dir/b": "mine\n" });
  // As long as the link stands, `dir/b` leads to `moved/b`. The undo has to remove the link before
  // it can put files in a real `dir`.
  const events = await eventsOfCommand(workspace, root, "mv dir moved; ln -s moved dir");
  const result = await undoEdits({ root, snapshot: null, events, title: "Before" });
  expect(result).toMatchObject({ gone: [], left: [], failed: [] });
  // Just the user's change is left: no `moved` folder, no link, and nothing staged.
  expect(git(root, "status", "--short")).toBe(" M dir/b\n");
  expect(readFileSync(path.join(root, "dir/b"), "utf8")).toBe("mine\n");
  await result?.takeBack();
  expect(readlinkSync(path.join(root, "dir"))).toBe("moved");
  expect(readFileSync(path.join(root, "moved/b"), "utf8")).toBe("mine\n");
});

it("leaves conflicts as they were before an agent resolved them", async () => {
  const root = createRepository(workspace, "merging", { "a.txt": "base\n", "b.txt": "base\n" });
  const commit = (text: string) => {
    writeFiles(root, { "a.txt": text, "b.txt": text });
    git(root, "commit", "-qam", text);
  };
  git(root, "checkout", "-qb", "other");
  writeFiles(root, { "joined.txt": "theirs\n" });
  git(root, "add", ".");
  commit("theirs\n");
  git(root, "checkout", "-q", "main");
  commit("ours\n");
  writeFiles(root, { "a.txt": "stashed\n", "b.txt": "stashed\n" });
  // The stash is based on "ours". The commit after it changes the same line, so that popping the
  // stash has to conflict later on.
  git(root, "stash");
  commit("ours, later\n");
  const status = "UU a.txt\nUU b.txt\nA  joined.txt\n";
  // The merge stops with conflicts in both files and adds `joined.txt`. `sed` then strips the
  // markers from `a.txt` without staging it.
  const events = await eventsOfCommand(workspace, root, "git merge other; sed -i '/^[<=>]/d' a.txt");
  await undoEdits({ root, snapshot: null, events, title: "Before" });
  for (const name of ["a.txt", "b.txt"])
    expect(readFileSync(path.join(root, name), "utf8")).toMatch(/^<<<.*\nours, later\n===.*\ntheirs\n>>>/);
  await undoResolving(root, status);
  git(root, "merge", "--abort");
  // The second kind of conflict: `git stash pop` exits with an error, but leaves both files
  // unmerged without a merge being under way. That is why `joined.txt` is missing from the status
  // expected next.
  expect(() => git(root, "stash", "pop")).toThrow();
  await undoResolving(root, "UU a.txt\nUU b.txt\n");
});

/**
 * Plays an agent that resolves conflicts by overwriting and staging the files, and expects the
 * undo to restore markers and index. `before` is the short status that the repository has on
 * entry, and has again after each round.
 */
async function undoResolving(root: string, before: string): Promise<void> {
  expect(git(root, "status", "--short")).toBe(before);
  const marked = readFileSync(path.join(root, "a.txt"), "utf8");

  // First one of the two conflicts is resolved, then both. `new.txt` goes along as a file that
  // didn't exist, so its `before` is null.
  for (const names of [["a.txt"], ["a.txt", "b.txt"]]) {
    const files = [...names, "new.txt"];
    const keep = async () =>
      (
        await planWayBack(
          root,
          files.map((name) => ({ path: name, changes: [] })),
        )
      ).map((way) => way.from ?? null);
    const old = await keep();
    writeFiles(root, Object.fromEntries(files.map((name) => [name, "agent\n"])));
    // Staging a file replaces its unmerged entries in the index with a single one. Writing the
    // markers back into the file would not be enough to make git say "UU" again.
    git(root, "add", ...files);
    const now = await keep();
    const events = files.map(
      (name, index) =>
        ({ type: "diff", unified: "", path: name, before: old[index], after: now[index] }) as SessionEvent,
    );
    const result = await undoEdits({ root, snapshot: null, events, title: "Before" });
    expect(result?.failed).toEqual([]);
    expect(readFileSync(path.join(root, "a.txt"), "utf8")).toBe(marked);
    expect(git(root, "status", "--short")).toBe(before);
  }
}

it("brings a moved file back with what others have written in it, and takes that back", async () => {
  const lines = (changed: Record<number, string>) =>
    `${[1, 2, 3, 4, 5, 6, 7, 8, 9].map((line) => changed[line] ?? line).join("\n")}\n`;
  const root = createRepository(workspace, "moved", { "a/a.txt": lines({}) });
  // null tells a missing file from an empty one.
  const read = (name: string) =>
    existsSync(path.join(root, name)) ? readFileSync(path.join(root, name), "utf8") : null;
  const textsNow = () => ["a/a.txt", "b/c.txt"].map(read);
  const events = await eventsOfCommand(
    workspace,
    root,
    "mkdir b; mv a/a.txt b/c.txt; rmdir a; sed -i s/2/two/ b/c.txt",
  );
  // Naming the new place is enough: the place that the file came from is added, so that both are
  // treated together.
  expect([...withMoves(events, root, ["b/c.txt"])].sort()).toEqual(["a/a.txt", "b/c.txt"]);
  writeFiles(root, { "b/c.txt": lines({ 2: "two", 6: "mine" }) });
  const undo = () => undoEdits({ root, snapshot: null, events, title: "Before" });
  const result = await undo();
  expect(textsNow()).toEqual([lines({ 6: "mine" }), null]);
  writeFiles(root, { "a/a.txt": lines({ 6: "mine", 9: "later" }) });
  await result?.takeBack();
  const moved = lines({ 2: "two", 6: "mine", 9: "later" });
  expect(textsNow()).toEqual([null, moved]);

  // In the way of the old place.
  writeFiles(root, { a: "mine" });
  // `a` is a file now, so `a/a.txt` can't be written. Both places fail together: removing
  // `b/c.txt` all the same would lose the text.
  expect(await undo()).toMatchObject({ undone: [], failed: [{ path: "a/a.txt" }, { path: "b/c.txt" }] });
  expect([read("a"), read("b/c.txt")]).toEqual(["mine", moved]);
});

it("asks nothing about a place through which the agent has only moved a file", async () => {
  const root = createRepository(workspace, "through", { "a.txt": "1\n2\n3\n" });
  const events = await eventsOfCommand(workspace, root, "mv a.txt b.txt");
  // Written between the two moves, so it belongs to neither command's changes, and has to travel
  // back to `a.txt` with the file.
  writeFiles(root, { "b.txt": "1\nmine\n3\n" });
  events.push(...(await eventsOfCommand(workspace, root, "mv b.txt c.txt")));
  await undoEdits({ root, snapshot: null, events, title: "Before" });
  // Lists untracked files: nothing may be left at `b.txt` or `c.txt`. No subscriber answers
  // questions in this test, so the undo has to manage without one.
  expect(git(root, "ls-files", "--others")).toBe("");
  expect(readFileSync(path.join(root, "a.txt"), "utf8")).toBe("1\nmine\n3\n");
});

it.each([
  ["over the agent's line", "1\nmine\n3\n4\n5\n6\n"],
  ["away from it", "1\ntwo\n3\n4\n5\nmine\n"],
])("leaves a moved file where it is, and nowhere else: others have written %s", async (place, text) => {
  const root = createRepository(workspace, `left ${place}`, { "a.txt": "1\n2\n3\n4\n5\n6\n" });
  const events = await eventsOfCommand(workspace, root, "sed -i s/2/two/ a.txt");
  writeFiles(root, { "a.txt": text });
  events.push(...(await eventsOfCommand(workspace, root, "mv a.txt b.txt")));
  const later = text.replace(/mine|two/, "later");
  writeFiles(root, { "b.txt": later });
  // "others" keeps what others have written, so the file has to stay as it is.
  const stop = questions.subscribe(() => questions.get()[0]?.answer("others"));
  const result = await undoEdits({ root, snapshot: null, events, title: "Before" });
  stop();
  expect(result).toMatchObject({ undone: [], left: ["a.txt", "b.txt"], failed: [] });
  // `a.txt` is still missing and `b.txt` still untracked. Bringing back the old place while the
  // new one stays would leave the file in both.
  expect(git(root, "status", "--short")).toBe(" D a.txt\n?? b.txt\n");
  expect(readFileSync(path.join(root, "b.txt"), "utf8")).toBe(later);
});
