/*
 * Runs real git in test repositories and checks how the service behaves while a merge, rebase,
 * cherry-pick or revert waits. The tests build branches that conflict, start the operation with
 * git itself, where the helper is expected to throw at the conflict, and then stage, resolve,
 * continue, skip or abort through the service. Results are read back from the status, the files on
 * disk, the log and the stash list. The rule behind most of the later tests is that own
 * uncommitted lines survive: in their file where they fit, otherwise in a stash. One workspace is
 * shared, so each repository has a name of its own.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, readFileSync, rmSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { createTrustedRepository, git, writeFiles } from "../testing/localService.ts";
import { openTestWorkspace } from "../testing/workspace.ts";
import { checkoutBranch, createBranch } from "./branches.ts";
import { commitWithOptions } from "./commit.ts";
import {
  abortMerge,
  abortOperation,
  abortRebase,
  continueMerge,
  continueOperation,
  continueRebase,
  markResolved,
  resolveConflictWithSide,
  skipOperation,
} from "./conflicts.ts";
import {
  deleteUntracked,
  discardAll,
  discardFileChanges,
  stageAll,
  unstageAll,
  unstageFile,
} from "./staging.ts";
import { stashPush } from "./stashes.ts";
import { getGitStatus } from "./status.ts";
import { getRebaseSides, listLeftOut, readEmptyPick } from "./waiting.ts";

const workspace = await openTestWorkspace();
/**
 * Passes for any result whose ok is true, whatever else it holds.
 */
const ok = expect.objectContaining({ ok: true });

/** On main, where "feat" has other texts in three files; one of them was changed here too. */
function makeBranches(name: string): string {
  // In a git pathspec "[1]" is a character class, and in a shell the blank splits the name, so "x
  // [1].txt" shows whether paths are quoted and taken literally.
  const root = createTrustedRepository(workspace, name, {
    "x [1].txt": "base\n",
    "y.txt": "base\n",
    "z.txt": "base\n",
  });
  git(root, "checkout", "-qb", "feat");
  writeFiles(root, { "x [1].txt": "feat\n", "y.txt": "feat\n", "z.txt": "feat\n" });
  git(root, "commit", "-qam", "Feature");
  git(root, "checkout", "-q", "main");
  // Only x [1].txt is now changed on both sides. Merging feat therefore conflicts there, while
  // y.txt and z.txt take feat's text and are staged by git.
  writeFiles(root, { "x [1].txt": "main\n" });
  git(root, "commit", "-qam", "Main");
  return root;
}
const changesOf = async (root: string) =>
  (await getGitStatus(root)).changes.map(({ status, path }) => `${status} ${path}`);

it("keeps a merge and its conflicts through staging and unstaging", async () => {
  const root = makeBranches("merge");
  expect(() => git(root, "merge", "feat")).toThrow();
  const merging = ["UU x [1].txt", "M  y.txt", "M  z.txt"];
  expect(await changesOf(root)).toEqual(merging);
  // Unstaging has to move the M of y.txt and z.txt to the second column and leave UU alone. A
  // plain "git reset" would drop the conflict entries and end the merge.
  expect(await unstageAll(root)).toEqual(ok);
  expect(await changesOf(root)).toEqual(["UU x [1].txt", " M y.txt", " M z.txt"]);
  expect(await stageAll(root)).toEqual(ok);
  expect(await changesOf(root)).toEqual(merging);

  await resolveConflictWithSide("x [1].txt", "ours", root);
  expect(await listLeftOut("merge", root)).toEqual([]);
  // With y.txt unstaged the index holds main's text for it, so a merge commit made now would leave
  // out feat's change. That is what listLeftOut has to name.
  await unstageFile("y.txt", root);
  expect(await listLeftOut("merge", root)).toEqual(["y.txt"]);
  await stageAll(root);
  const resolved = await changesOf(root);
  const refused = { ok: false, output: "A merge is in progress. Continue or abort it first." };
  // Each of these is turned down while the merge waits, and must not have touched anything by
  // then: the comparison with resolved after the loop checks that.
  for (const action of [
    () => createBranch("new", root),
    () => checkoutBranch("feat", root),
    () => stashPush("", true, root),
    () => discardAll(root),
    () => commitWithOptions("", { amend: true }, root),
  ])
    expect(await action()).toEqual(refused);
  expect(await changesOf(root)).toEqual(resolved);
  expect(await continueMerge(root)).toEqual(ok);
  // %p prints the short ids of the parents; two of them prove that this became a merge commit and
  // not an ordinary one.
  expect(git(root, "log", "-1", "--format=%p").trim().split(" ")).toHaveLength(2);
  expect(readFileSync(path.join(root, "z.txt"), "utf8")).toBe("feat\n");
});

it("tells what of a merge was put back to what it was before", async () => {
  const root = makeBranches("put back");
  git(root, "checkout", "-q", "feat");
  writeFiles(root, { "sub/new é.txt": "feat\n" });
  git(root, "add", "-A");
  git(root, "commit", "-qm", "More");
  git(root, "checkout", "-q", "main");
  expect(() => git(root, "merge", "feat")).toThrow();
  await resolveConflictWithSide("x [1].txt", "ours", root);
  // main has no folder sub, so once everything is unstaged its new file is untracked and can be
  // deleted, and discarding y.txt gives "base" again. When all is staged once more, z.txt alone
  // still brings feat's text. x [1].txt was a conflict that somebody decided, so it isn't
  // reported.
  await unstageAll(root);
  await discardFileChanges("y.txt", root);
  await deleteUntracked("sub/", root);
  // Brings the folder sub back, as the loop below asks from inside it too. The answer has to be
  // the same there, with paths from the repository's top.
  writeFiles(root, { "sub/own.txt": "mine\n" });
  await stageAll(root);
  for (const folder of [root, path.join(root, "sub")])
    expect(await listLeftOut("merge", folder)).toEqual(["sub/new é.txt", "y.txt"]);
  expect(await commitWithOptions("Merged", {}, root)).toMatchObject({ ok: false });
  expect(await continueMerge(root)).toEqual(ok);

  expect(() => git(root, "cherry-pick", "feat~1", "main~1")).toThrow();
  await resolveConflictWithSide("x [1].txt", "theirs", root);
  expect(await listLeftOut("cherry-pick", root)).toEqual([]);
  // A commit by hand ends the first pick, but main~1 still waits in git's sequencer. An operation
  // is in progress then without a picked commit whose changes could be missing, and the list has
  // to be empty.
  expect(await commitWithOptions("By hand", {}, root)).toEqual(ok);
  expect(await listLeftOut("cherry-pick", root)).toEqual([]);
});

it("tells of changes that git had put aside for a merge and can't bring back", async () => {
  const root = makeBranches("put aside");
  for (const [later, result] of [
    ["mine\n", { ok: true }],
    ["mine, later\n", { ok: false, output: expect.stringContaining("autostash resulted in conflicts") }],
  ] as const) {
    writeFiles(root, { "own.txt": "own\n" });
    git(root, "add", "own.txt");
    // The reset at the end of the loop goes back to this commit, so in the second round own.txt
    // has nothing new to commit, and git would refuse without --allow-empty.
    git(root, "commit", "-qm", "Own", "--allow-empty");
    const before = git(root, "rev-parse", "HEAD").trim();
    writeFiles(root, { "own.txt": "mine\n" });
    // autoStash puts "mine" aside, so own.txt reads "own" while the merge waits, and git applies
    // the stash once the merge is committed. In the first round that works. In the second, "mine,
    // later" was written meanwhile: the stash no longer applies, git keeps it in the list, and the
    // newer text has to stay in the file.
    expect(() => git(root, "-c", "merge.autoStash=true", "merge", "feat")).toThrow();
    await resolveConflictWithSide("x [1].txt", "ours", root);
    if (later !== "mine\n") writeFiles(root, { "own.txt": later });
    expect(await continueMerge(root)).toMatchObject(result);
    expect(readFileSync(path.join(root, "own.txt"), "utf8")).toBe(later);
    git(root, "reset", "-q", "--hard", before);
  }
  expect(git(root, "stash", "list")).toContain("autostash");
});

it("stages everything where nothing was committed yet", async () => {
  const root = createTrustedRepository(workspace, "unborn", {});
  // Deletes the branch that HEAD points to and so leaves it without a commit. Unstaging can't take
  // the old state from HEAD here, and a.txt has to become untracked again.
  git(root, "update-ref", "-d", "HEAD");
  writeFiles(root, { "a.txt": "1\n" });
  expect(await stageAll(root)).toEqual(ok);
  expect(await changesOf(root)).toEqual(["A  a.txt"]);
  expect(await unstageAll(root)).toEqual(ok);
  expect(await changesOf(root)).toEqual(["?? a.txt"]);
});

it("tells of a picked commit that nothing is left, and goes on without it", async () => {
  const root = makeBranches("pick");
  git(root, "checkout", "-q", "feat");
  // Makes feat's commit anew so that it changes x [1].txt alone. The soft reset keeps all three
  // texts staged, the next reset takes y.txt and z.txt out again, and the checkout after the
  // commit gives them their base text on disk.
  git(root, "reset", "-q", "--soft", "HEAD~1");
  git(root, "reset", "-q", "--", "y.txt", "z.txt");
  git(root, "commit", "-qm", "Only x");
  git(root, "checkout", "-q", "--", ".");
  git(root, "checkout", "-q", "main");
  expect(() => git(root, "cherry-pick", "feat")).toThrow();
  // With main's side chosen, the picked commit changes nothing any more. readEmptyPick then gives
  // its subject, and skipping is the way on.
  await resolveConflictWithSide("x [1].txt", "ours", root);
  expect(await readEmptyPick("cherry-pick", root)).toBe("Only x");
  expect(await skipOperation("cherry-pick", root)).toEqual(ok);
  expect(await getGitStatus(root)).toMatchObject({ operation: null, changes: [] });

  git(root, "checkout", "-q", "feat");
  expect(() => git(root, "rebase", "main")).toThrow();
  // A rebase replays feat's commits on top of main, so git's "ours" is main here, not the branch
  // being rebased.
  expect(await getRebaseSides(root)).toEqual({ ours: "main", theirs: "feat" });
  await resolveConflictWithSide("x [1].txt", "ours", root);
  expect(await readEmptyPick("rebase", root)).toBe("Only x");
  // Brings the conflict back although it was resolved, so that the other side can be chosen.
  // feat's text does differ from main's, so the commit is no longer empty and the rebase can
  // continue with it.
  git(root, "checkout", "-q", "--merge", "--", "x [1].txt");
  await resolveConflictWithSide("x [1].txt", "theirs", root);
  expect(await readEmptyPick("rebase", root)).toBeNull();
  expect(await continueRebase(root)).toEqual(ok);
  expect(existsSync(path.join(root, ".git/rebase-merge"))).toBe(false);
  expect(git(root, "log", "-1", "--format=%s").trim()).toBe("Only x");
});

it.each([
  ["Abort of a merge", "merge", abortMerge],
  ["Skip of a picked commit", "cherry-pick", (at: string) => skipOperation("cherry-pick", at)],
])("%s keeps uncommitted lines in files that git has left alone", async (way, begin, leave) => {
  const old = {
    "moved.txt": "1\n2\n",
    "gone.txt": "3\n4\n",
    "chosen.txt": "5\n6\n",
    "picture.png": "\0base",
    "chosen.png": "\0base",
    "back.txt": "7\n8\n",
  };
  const root = createTrustedRepository(workspace, way, old);
  git(root, "checkout", "-qb", "feat");
  // Each file conflicts in its own way: moved.txt gets a different name on each side, gone.txt and
  // chosen.txt are deleted on feat and changed on main, and back.txt the other way round. The
  // leading NUL byte makes git treat the pictures as binary, so it can't join them.
  git(root, "mv", "moved.txt", "theirs.txt");
  git(root, "rm", "-q", "gone.txt", "chosen.txt");
  writeFiles(root, { "picture.png": "\0feat", "chosen.png": "\0feat", "back.txt": "7\n8\nfeat\n" });
  git(root, "commit", "-qam", "feat");
  git(root, "checkout", "-q", "main");
  git(root, "mv", "moved.txt", "ours é.txt");
  git(root, "rm", "-q", "back.txt");
  writeFiles(root, { "gone.txt": "3\n4\nmain\n", "chosen.txt": "5\n6\nmain\n" });
  writeFiles(root, { "picture.png": "\0main", "chosen.png": "\0main" });
  git(root, "commit", "-qam", "main");
  // Own work from before the operation begins. git can start all the same, as it has no need to
  // write these files, but they belong to conflicts, so leaving the operation must not reset them
  // along with the rest.
  const mine = {
    "moved.txt": "new\n",
    "ours é.txt": "1\nmine\n",
    "gone.txt": "mine\n",
    "picture.png": "\0mine",
  };
  writeFiles(root, mine);
  const before = await changesOf(root);
  expect(() => git(root, begin, "feat")).toThrow();
  for (const name of ["chosen.txt", "chosen.png", "back.txt"])
    expect(await resolveConflictWithSide(name, "theirs", root)).toEqual(ok);
  // main has deleted back.txt, so unstaging it leaves feat's text as an untracked file. It came
  // with the operation and has to go as well, since the status must equal the one from before.
  await unstageFile("back.txt", root);
  expect(await leave(root)).toEqual(ok);
  expect(await changesOf(root)).toEqual(before);
  for (const [name, text] of Object.entries(mine))
    expect(readFileSync(path.join(root, name), "utf8")).toBe(text);
});

const NINE = "1\n2\n3\n4\n5\n6\n7\n8\n9\n";
const pickAbort = (at: string) => abortOperation("cherry-pick", at);
const continuePick = (at: string) => continueOperation("cherry-pick", at);
const pickSkip = (at: string) => skipOperation("cherry-pick", at);

it.each([
  ["Abort of a merge", ["merge", "feat"], abortMerge],
  ["Abort of a cherry-pick", ["cherry-pick", "feat"], pickAbort],
  ["Abort of several picked commits", ["cherry-pick", "feat~1", "feat"], pickAbort],
  ["Skip of a picked commit", ["cherry-pick", "feat"], pickSkip],
  ["Abort of a revert", ["revert", "HEAD~1"], (at: string) => abortOperation("revert", at)],
  ["Abort of a rebase", ["rebase", "feat"], abortRebase],
  ["Abort of a merge by an older git", ["merge", "feat"], abortMerge, "older"],
  ["Abort of a rebase by an older git", ["rebase", "feat"], abortRebase, "older"],
])("%s keeps own lines in files that were joined or resolved", async (way, begin, leave, age = "") => {
  const sides = ["ours", "theirs"] as const;
  const names = [
    "plain é.txt",
    "staged.txt",
    "both.txt",
    "unstaged.txt",
    "moved.txt",
    "earlier.txt",
    ...sides,
  ];
  const root = createTrustedRepository(workspace, `joined ${way}`, {
    "a.txt": "base\n",
    "gone.txt": "base\n",
    "deleted.txt": NINE,
    ...Object.fromEntries(names.map((name) => [name, NINE])),
  });
  const read = (name: string) => readFileSync(path.join(root, name), "utf8");
  const commit = (text: string) => {
    git(root, "add", "-A");
    git(root, "commit", "-qm", text);
  };
  git(root, "checkout", "-qb", "feat");
  // In a commit of its own, as the test with several picks takes it first and without a conflict.
  // earlier.txt is then already committed when git stops at the next pick, and the abort has to
  // undo that too.
  writeFiles(root, { "earlier.txt": NINE.replace("5", "feat") });
  commit("earlier");
  const joined = [...names.filter((name) => name !== "earlier.txt"), "deleted.txt"];
  writeFiles(root, Object.fromEntries(joined.map((name) => [name, NINE.replace("5", "feat")])));
  writeFiles(root, { "a.txt": "feat\n", "new.txt": "feat\n" });
  git(root, "mv", "moved.txt", "new name.txt");
  git(root, "rm", "-q", "gone.txt");
  commit("feat");
  // A revert has to undo feat's commit where it is part of the history, so that test stays on
  // feat, and HEAD~1 is that commit once "main" is added. The others stop when feat and main meet.
  if (begin[0] !== "revert") git(root, "checkout", "-q", "main");
  // feat renames moved.txt, so its lines stand in "new name.txt" on feat itself and after git has
  // joined the sides. The disk is asked on each call, as starting and aborting an operation change
  // the answer.
  const present = (name: string) =>
    name === "moved.txt" && !existsSync(path.join(root, name)) ? "new name.txt" : name;
  for (const name of ["both.txt", "deleted.txt", "moved.txt"].map(present))
    writeFiles(root, { "a.txt": "main\n", [name]: read(name).replace("9", "main") });
  for (const name of sides) writeFiles(root, { [name]: read(name).replace(/5|feat/, "main") });
  commit("main");
  const old = names.map((name) => read(present(name)));
  expect(() => git(root, ...begin)).toThrow();
  // Newer versions of git keep the result of their own merge under AUTO_MERGE. Without it, own
  // lines must still be told from the joined ones.
  if (age) rmSync(path.join(root, ".git/AUTO_MERGE"));

  // The joined text stays on disk while the index goes back to HEAD. A comparison of the two would
  // now take feat's line for an own one.
  git(root, "reset", "-q", "--", "unstaged.txt");
  for (const side of sides) expect(await resolveConflictWithSide(side, side, root)).toEqual(ok);
  for (const name of names.map(present)) writeFiles(root, { [name]: `mine\n${read(name)}` });
  git(root, "add", "staged.txt");
  // After a merge or a pick of feat, gone.txt is missing because git deleted it as feat did, and a
  // new file under that name must outlast the abort. In a rebase onto feat it was the checkout of
  // feat that removed it, so that case is left out.
  const isGone = !existsSync(path.join(root, "gone.txt")) && begin[0] !== "rebase";
  if (isGone) writeFiles(root, { "gone.txt": "mine\n" });
  rmSync(path.join(root, "deleted.txt"));
  expect(await leave(root)).toEqual(ok);
  expect(await getGitStatus(root)).toMatchObject({ operation: null });
  expect(names.map((name) => read(present(name)))).toEqual(old.map((text) => `mine\n${text}`));
  if (isGone) expect(read("gone.txt")).toBe("mine\n");
  // Once the own edits (" M") are filtered out, nothing may remain: nothing staged, none of feat's
  // new files, and no deletion either, so deleted.txt, removed during the operation, has to be
  // back.
  expect(git(root, "status", "--short").replace(/^ M .*\n/gm, "")).toBe("");
  expect(git(root, "stash", "list")).toBe("");
});

it("keeps in a stash what doesn't fit after a merge was aborted", async () => {
  const root = createTrustedRepository(workspace, "joined and gone", { "a.txt": "base\n", "b.txt": NINE });
  git(root, "checkout", "-qb", "feat");
  writeFiles(root, { "a.txt": "feat\n", "b.txt": NINE.replace("5", "feat"), "new.txt": NINE });
  git(root, "add", "-A");
  git(root, "commit", "-qm", "feat");
  git(root, "checkout", "-q", "main");
  writeFiles(root, { "a.txt": "main\n" });
  git(root, "commit", "-qam", "main");
  // Neither fits after the abort. In b.txt "mine" stands in place of feat's line, which is "5"
  // again on main, and new.txt came with feat and is gone.
  const own = { "b.txt": NINE.replace("5", "mine"), "new.txt": `mine\n${NINE}` };
  for (const [name, text] of Object.entries(own)) {
    expect(() => git(root, "merge", "feat")).toThrow();
    writeFiles(root, { [name]: text });
    git(root, "add", name);
    expect(await abortMerge(root)).toMatchObject({ output: expect.stringContaining("kept under Stashes") });
    expect(git(root, "status", "--short")).toBe("");
    expect(git(root, "show", `stash@{0}:${name}`)).toBe(text);
  }
});

it.each(["cherry-pick", "rebase"] as const)(
  "takes own lines along to the next conflict of a %s",
  async (operation) => {
    const root = createTrustedRepository(workspace, `next ${operation}`, {
      "a.txt": "base\n",
      "b.txt": NINE,
    });
    git(root, "checkout", "-qb", "feat");
    for (const line of ["5", "9"]) {
      writeFiles(root, {
        "a.txt": `${line}\n`,
        "b.txt": readFileSync(path.join(root, "b.txt"), "utf8").replace(line, "feat"),
      });
      git(root, "commit", "-qam", line);
    }
    git(root, "checkout", "-q", "main");
    writeFiles(root, { "a.txt": "main\n" });
    git(root, "commit", "-qam", "main");
    // Either way feat's two commits are applied on top of main one by one, and both conflict in
    // a.txt: a cherry-pick begins on main, a rebase on feat.
    if (operation === "rebase") git(root, "checkout", "-q", "feat");
    expect(() => git(root, operation, ...(operation === "rebase" ? ["main"] : ["main..feat"]))).toThrow();
    const read = () => readFileSync(path.join(root, "b.txt"), "utf8");
    writeFiles(root, { "b.txt": `mine\n${read()}` });
    await skipOperation(operation, root);
    expect(await changesOf(root)).toEqual(["UU a.txt", "MM b.txt"]);
    expect(read()).toBe(`mine\n${NINE.replace("9", "feat")}`);
    expect(git(root, "stash", "list")).toBe("");
  },
);

it.each([
  ["Abort", abortRebase, "task"],
  ["Skip", (at: string) => skipOperation("rebase", at), "main"],
])("%s of a rebase leaves alone what was changed beside it", async (way, leave, text) => {
  const root = createTrustedRepository(workspace, `beside ${way}`, {
    "a.txt": "base\n",
    "picture.png": "\0base\n",
    "own é.txt": "1\n2\n3\n",
  });
  git(root, "checkout", "-qb", "task");
  writeFiles(root, { "a.txt": "task\n", "picture.png": "\0task\n" });
  git(root, "commit", "-qam", "task");
  git(root, "checkout", "-q", "main");
  writeFiles(root, { "a.txt": "main\n", "picture.png": "\0main\n" });
  git(root, "commit", "-qam", "main");
  git(root, "checkout", "-q", "task");
  expect(() => git(root, "rebase", "main")).toThrow();
  writeFiles(root, { "own é.txt": "1\n2\nan agent's\n", "new.txt": "new\n", "picture.png": "\0resolved\n" });
  git(root, "add", "-A", "own é.txt");
  expect(await leave(root)).toEqual(ok);
  const read = (name: string) => readFileSync(path.join(root, name), "utf8");
  // An abort returns to task and its text. Skipping the only commit ends the rebase with main's
  // text. picture.png was part of the conflict, so its resolved content goes, while the two files
  // beside the rebase keep theirs, staged or untracked.
  expect(["a.txt", "picture.png", "own é.txt", "new.txt"].map(read)).toEqual([
    `${text}\n`,
    `\0${text}\n`,
    "1\n2\nan agent's\n",
    "new\n",
  ]);
  expect(git(root, "stash", "list")).toBe("");
});

it("keeps in a stash what doesn't fit after a rebase was aborted", async () => {
  const root = createTrustedRepository(workspace, "beside and gone", {
    "a.txt": "base\n",
    "b.txt": "base\n",
  });
  git(root, "checkout", "-qb", "task");
  writeFiles(root, { "a.txt": "task\n" });
  git(root, "commit", "-qam", "task");
  git(root, "checkout", "-q", "main");
  writeFiles(root, { "a.txt": "main\n", "b.txt": "main\n" });
  git(root, "commit", "-qam", "main");
  git(root, "checkout", "-q", "task");
  expect(() => git(root, "rebase", "main")).toThrow();
  // During the rebase b.txt has main's text, and "mine" replaces that line. On task the line is
  // "base", so the change has no place there after the abort.
  writeFiles(root, { "b.txt": "mine\n" });
  expect(await abortRebase(root)).toMatchObject({
    output: expect.stringMatching(/^What you have changed .* kept under Stashes/),
  });
  expect(git(root, "status", "--short")).toBe("");
  expect(git(root, "branch", "--show-current")).toBe("task\n");
  expect(git(root, "show", "stash@{0}:b.txt")).toBe("mine\n");
});

it("goes through a rebase with changes beside it, conflict by conflict", async () => {
  const root = createTrustedRepository(workspace, "beside all", {
    "a.txt": "base\n",
    "own é.txt": "1\n",
    "gone.txt": "1\n",
  });
  const commit = (text: string) => {
    writeFiles(root, { "a.txt": `${text}\n` });
    git(root, "commit", "-qam", text);
  };
  git(root, "checkout", "-qb", "task");
  for (const text of ["one", "two", "three"]) commit(text);
  git(root, "checkout", "-q", "main");
  commit("main");
  git(root, "checkout", "-q", "task");
  expect(() => git(root, "rebase", "main")).toThrow();
  writeFiles(root, { "own é.txt": "mine\n" });
  rmSync(path.join(root, "gone.txt"));
  const own = [" D gone.txt", " M own é.txt"];
  const resolve = async () => {
    writeFiles(root, { "a.txt": "both\n" });
    expect(await markResolved("a.txt", root)).toEqual(ok);
  };
  // The first round commits "one" and stops at "two"; the second skips "two" and stops at "three".
  // The deleted and the changed file have to come through both, without a stash left over.
  for (const step of [continueRebase, (at: string) => skipOperation("rebase", at)]) {
    await resolve();
    expect((await step(root)).output).not.toContain("Stashes");
    expect(await changesOf(root)).toEqual(["UU a.txt", ...own]);
    expect(git(root, "stash", "list")).toBe("");
  }
  await resolveConflictWithSide("a.txt", "theirs", root);
  expect(await continueRebase(root)).toEqual(ok);
  expect(await getGitStatus(root)).toMatchObject({ operation: null });
  expect(await changesOf(root)).toEqual(own);
  // Newest first: "two" is missing because it was skipped, and a.txt is the only file in either
  // commit, so nothing changed beside the rebase has slipped into one.
  expect(git(root, "log", "--format=%s", "--name-only", "main..").split("\n").filter(Boolean)).toEqual([
    "three",
    "a.txt",
    "one",
    "a.txt",
  ]);
  expect(git(root, "stash", "list")).toBe("");
});

it.each([
  ["Abort of a merge", ["merge", "feat"], abortMerge],
  ["Abort of a rebase", ["rebase", "feat"], abortRebase],
  ["Skip in a cherry-pick that goes on", ["cherry-pick", "feat~1", "feat"], pickSkip],
] as const)("%s brings back what fits, and names what doesn't", async (way, begin, leave) => {
  const names = ["1.txt", "2 é.txt", "3.txt", "4.txt", "5.txt"];
  const root = createTrustedRepository(workspace, `some of it ${way}`, {
    "a.txt": "base\n",
    ...Object.fromEntries(names.map((name) => [name, NINE])),
  });
  git(root, "checkout", "-qb", "feat");
  writeFiles(root, {
    "a.txt": "feat\n",
    "2 é.txt": NINE.replace("5", "feat"),
    "4.txt": NINE.replace("5", "feat"),
  });
  git(root, "commit", "-qam", "feat");
  writeFiles(root, { "a.txt": "more\n" });
  git(root, "commit", "-qam", "more");
  git(root, "checkout", "-q", "main");
  writeFiles(root, { "a.txt": "main\n" });
  git(root, "commit", "-qam", "main");
  expect(() => git(root, ...begin)).toThrow();
  const read = (name: string) => readFileSync(path.join(root, name), "utf8");
  for (const name of names) writeFiles(root, { [name]: `mine\n${read(name)}` });
  // This own edit sits on the line that feat brought, and has no place once that line is "5"
  // again. 4.txt was changed by feat too, but its own line stands apart on top and can be brought
  // back.
  writeFiles(root, { "2 é.txt": read("2 é.txt").replace("feat", "feat, mine") });
  const own = read("2 é.txt");
  const { ok, output } = await leave(root);
  expect([ok, output.split("\n", 1)[0]]).toEqual([
    false,
    expect.stringMatching(
      /^What you have changed in 2 é\.txt beside .* any more\. It is kept under Stashes\.$/,
    ),
  ]);
  expect(names.map(read)).toEqual(names.map((name) => (name === "2 é.txt" ? NINE : `mine\n${NINE}`)));
  expect(git(root, "-c", "core.quotePath=false", "stash", "show", "--name-only")).toBe("2 é.txt\n");
  expect(git(root, "show", "stash@{0}:2 é.txt")).toBe(own);
  // There is one entry, and it names a single file: what was brought back must not be kept a
  // second time.
  expect(git(root, "stash", "list").trim().split("\n")).toHaveLength(1);
});

it.each([
  ["rebase", ["main"], continueRebase, abortRebase],
  ["cherry-pick", ["task~2", "task~1", "task"], continuePick, pickAbort],
  [
    "revert",
    ["--no-edit", "task~1", "task~3"],
    (at: string) => continueOperation("revert", at),
    (at: string) => abortOperation("revert", at),
  ],
] as const)(
  "tells which commits with own lines go when a %s is aborted",
  async (operation, onto, goOn, leave) => {
    const root = createTrustedRepository(workspace, `made by ${operation}`, {
      "a.txt": "base\n",
      "own.txt": "1\n",
    });
    const commit = (name: string, text: string) => {
      writeFiles(root, { [name]: `${text}\n` });
      git(root, "add", "-A");
      git(root, "commit", "-qm", text);
    };
    git(root, "checkout", "-qb", "task");
    commit("b.txt", "clean");
    commit("a.txt", "one");
    commit("a.txt", "two");
    git(root, "checkout", "-q", "main");
    commit("a.txt", "main");
    if (operation !== "cherry-pick") git(root, "checkout", "-q", "task");
    const begin = () => expect(() => git(root, operation, ...onto)).toThrow();
    begin();
    // At this first stop, the operation has made at most a copy of "clean", which holds no own
    // lines, so the abort has nothing to warn of.
    expect((await leave(root)).output).toBe("");
    begin();
    writeFiles(root, { "a.txt": "both\n", "own.txt": "mine\n" });
    git(root, "add", "-A");
    // Continuing commits own.txt along with the resolved conflict and then stops at the next one,
    // hence not ok. The abort drops that commit and "mine" with it, so its output has to give the
    // id that still leads there.
    expect(await goOn(root)).toMatchObject({ ok: false });
    const { ok, output } = await leave(root);
    expect([ok, git(root, "status", "--short")]).toEqual([true, ""]);
    // The pattern has room for one commit only. A copy of "clean" is dropped as well where one was
    // made, but must not be listed.
    const [, id = "", subject] =
      /^Warning: you are leaving .*\n.*:\n\n {2}(\w+) (.*)\n\n$/.exec(output) ?? [];
    expect(subject).toBe(operation === "revert" ? 'Revert "one"' : "one");
    expect(git(root, "show", `${id}:own.txt`)).toBe("mine\n");
  },
);

/** Stopped at a conflict over a.txt; b.txt was joined, and c.txt is nobody's. */
function stopAtConflict(name: string, begin: readonly string[]): string {
  const root = createTrustedRepository(workspace, name, { "a.txt": "base\n", "b.txt": NINE, "c.txt": NINE });
  git(root, "checkout", "-qb", "feat");
  writeFiles(root, { "a.txt": "feat\n", "b.txt": NINE.replace("1", "feat") });
  git(root, "commit", "-qam", "feat");
  git(root, "checkout", "-q", "main");
  writeFiles(root, { "a.txt": "main\n" });
  git(root, "commit", "-qam", "main");
  expect(() => git(root, ...begin)).toThrow();
  return root;
}

it("loses nothing that another program writes while a merge is aborted", async () => {
  const root = stopAtConflict("written meanwhile", ["merge", "feat"]);
  // Adds a numbered line to b.txt about every 30 ms and prints the same line, so written tells
  // what has to be found afterwards. The loop's condition is an assignment that succeeds each
  // time, so it runs until it is killed.
  const script = "while i=$((i + 1)); do echo own $i | tee -a b.txt; sleep 0.03; done";
  const writer = spawn("sh", ["-c", script], { cwd: root });
  let written = "";
  writer.stdout.on("data", (data) => {
    written += data;
  });
  // Waits for the first line, so that the abort meets a writer already at work.
  await once(writer.stdout, "data");
  await abortMerge(root);
  writer.kill();
  await once(writer, "close");
  // A line may have stayed in b.txt or gone into the stash; either will do. With an empty stash
  // list the && stops before git show, which would fail without an entry.
  const stashed = git(root, "stash", "list") && git(root, "show", "stash@{0}:b.txt");
  const kept = `${readFileSync(path.join(root, "b.txt"), "utf8")}${stashed}`.split("\n");
  expect(written.split("\n").filter((line) => !kept.includes(line))).toEqual([]);
});

it.each([
  ["Abort of a merge", ["merge", "feat"], abortMerge],
  ["Abort of a rebase", ["rebase", "feat"], abortRebase],
  ["Abort of a rebase by patches", ["rebase", "--apply", "feat"], abortRebase],
  ["Skip in a rebase", ["rebase", "feat"], (at: string) => skipOperation("rebase", at)],
] as const)(
  "%s resets no file that is written while own changes are put aside",
  async (way, begin, leave) => {
    const root = stopAtConflict(`beside, meanwhile ${way}`, begin);
    const joined = readFileSync(path.join(root, "b.txt"), "utf8");
    writeFiles(root, { "b.txt": `${joined}mine\n` });
    // Waits until "mine" vanishes from b.txt, the moment when own changes are put aside, and
    // writes to c.txt right then. That file has no part in the conflict, and a reset of the whole
    // work tree would wipe out the new line.
    const script = "while grep -q mine b.txt; do :; done; echo theirs >>c.txt";
    // Listens for the end before leave is called, as the script may be done before leave returns
    // and the event would be missed.
    const written = once(spawn("sh", ["-c", script], { cwd: root }), "close");
    await leave(root);
    await written;
    expect(readFileSync(path.join(root, "c.txt"), "utf8")).toBe(`${NINE}theirs\n`);
    expect(readFileSync(path.join(root, "b.txt"), "utf8")).toContain("mine\n");
  },
);

it("an abort that comes too late leaves alone what is staged for another commit", async () => {
  const root = stopAtConflict("too late", ["merge", "feat"]);
  // Concludes the merge without the service. What is staged from here on belongs to the next
  // commit, and an abort that still reset the index or the files would destroy it.
  git(root, "commit", "-qam", "Merged in a terminal");
  writeFiles(root, { "c.txt": "mine\n", "new.txt": "mine\n" });
  git(root, "add", "-A");
  expect(await abortMerge(root)).toMatchObject({ ok: false });
  expect(await changesOf(root)).toEqual(["M  c.txt", "A  new.txt"]);
});
