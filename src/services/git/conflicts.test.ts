/*
 * Tries the handling of stopped merges, rebases, picks and patches on real repositories in a test
 * workspace that the tests share, hence the different folder names. A test brings git to a stop,
 * which shows as a thrown error, and writes a solution or changes of the user's own. It then calls
 * the functions under test and compares the history, the status and the files with what should be
 * there. The short status matters most: it tells whether the user's own changes survived without
 * being staged or committed.
 */
import { existsSync, readFileSync, rmSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { createTrustedRepository, git, writeFiles } from "../testing/localService.ts";
import { openTestWorkspace } from "../testing/workspace.ts";
import { commitStaged } from "./commit.ts";
import {
  abortRebase,
  continueMerge,
  continueOperation,
  continueRebase,
  isOnlyOnOtherSide,
  markResolved,
  resolveConflictWithSide,
  skipOperation,
} from "./conflicts.ts";

const workspace = await openTestWorkspace();
const ok = expect.objectContaining({ ok: true });

/**
 * The subject and a line of the body begin with "#", which git would drop as comments if it
 * cleaned the message in its usual way.
 */
const MESSAGE = "#42 Fix login\n\n## What changed\nmore";

/** On main, which is in conflict with the first of two commits on "task". */
function makeBranches(name: string): string {
  // Both branches rewrite the only line of "a.txt", so it conflicts. In "c.txt" only task changes
  // the last line, which leaves room for a user's line at the top.
  const root = createTrustedRepository(workspace, name, { "a.txt": "base\n", "c.txt": "1\n2\n3\n4\n" });
  git(root, "checkout", "-qb", "task");
  writeFiles(root, { "a.txt": "task\n", "c.txt": "1\n2\n3\ntask\n" });
  git(root, "commit", "-qam", MESSAGE);
  writeFiles(root, { "b.txt": "task\n" });
  git(root, "add", "-A");
  // Touches a file of its own, so it applies without a conflict once the first commit is through.
  git(root, "commit", "-qm", "#43 Next");
  git(root, "checkout", "-q", "main");
  writeFiles(root, { "a.txt": "main\n" });
  git(root, "commit", "-qam", "main");
  return root;
}

// The log shows the newest commit first, and the blank line after a message comes from the log
// itself. A merge adds one commit with one message.
it.each([
  ["rebase", ["rebase", "main", "task"], continueRebase, `#43 Next\n\n${MESSAGE}\n\n`],
  [
    "cherry-pick",
    ["cherry-pick", "main..task"],
    (root: string) => continueOperation("cherry-pick", root),
    `#43 Next\n\n${MESSAGE}\n\n`,
  ],
  ["merge", ["merge", "-m", MESSAGE, "task"], continueMerge, `${MESSAGE}\n\n`],
] as const)("keeps every line of the messages when a %s goes on", async (name, command, goOn, messages) => {
  const root = makeBranches(`messages ${name}`);
  expect(() => git(root, ...command)).toThrow();
  writeFiles(root, { "a.txt": "both\n" });
  await markResolved("a.txt", root);
  expect(await goOn(root)).toEqual(ok);
  expect(git(root, "status", "--short")).toBe("");
  // This folder holds the picks still to come, so its absence shows that nothing waits any more.
  expect(existsSync(path.join(root, ".git/sequencer"))).toBe(false);
  const count = name === "merge" ? "-1" : "-2";
  expect(git(root, "log", count, "--first-parent", "--format=%B")).toBe(messages);
});

it.each([
  ["continued", continueRebase, MESSAGE],
  ["aborted", abortRebase, "main"],
  ["left out", (root: string) => skipOperation("rebase", root), "main"],
] as const)("patches that a terminal applies can be %s", async (name, act, last) => {
  const root = makeBranches(`patches ${name}`);
  // The patches lie inside .git, where the status doesn't list them.
  git(root, "format-patch", "-1", "task~1", "-o", ".git/patches");
  writeFiles(root, { "own.txt": "mine\n" });
  // With -3 git falls back to a merge, which leaves "a.txt" in conflict and joins "c.txt". With -k
  // the subject keeps its "[PATCH] ", which is taken off again below.
  expect(() => git(root, "am", "-3", "-k", ".git/patches/0001-42-Fix-login.patch")).toThrow();
  const joined = path.join(root, "c.txt");
  // The user's line goes on top of what git has joined, so one file holds changes of both.
  writeFiles(root, { "a.txt": "both\n", "c.txt": `mine\n${readFileSync(joined, "utf8")}` });
  // Leaving the operation has to work while "a.txt" is still in conflict.
  if (name === "continued") await markResolved("a.txt", root);
  expect(await act(root)).toEqual(ok);
  expect(git(root, "log", "-1", "--format=%B").replace("[PATCH] ", "").trim()).toBe(last);
  expect(git(root, "status", "--short")).toBe(" M c.txt\n?? own.txt\n");
  // The operation's last line stays or goes with the commit, "task" or "4", but the user's first
  // line is there either way.
  expect(readFileSync(joined, "utf8")).toBe(`mine\n1\n2\n3\n${name === "continued" ? "task" : "4"}\n`);
});

it.each([
  ["Continue", false, (root: string) => continueOperation("cherry-pick", root)],
  ["Skip", false, (root: string) => skipOperation("cherry-pick", root)],
  ["Continue after a refusal", true, (root: string) => continueOperation("cherry-pick", root)],
] as const)("own changes are in the way of no further picked commit: %s", async (name, isRefused, act) => {
  // Six lines keep the user's line at the top well apart from the commit's line at the end, so the
  // two can be joined.
  const lines = "1\n2\n3\n4\n5\n6\n";
  const root = createTrustedRepository(workspace, `in the way ${name}`, {
    "a.txt": "base\n",
    "b.txt": lines,
  });
  git(root, "checkout", "-qb", "task");
  writeFiles(root, { "a.txt": "task\n" });
  git(root, "commit", "-qam", "one");
  writeFiles(root, { "b.txt": `${lines}task\n` });
  git(root, "commit", "-qam", "two");
  git(root, "checkout", "-q", "main");
  const mine = { "b.txt": `mine\n${lines}` };
  // Main stays where task began, so "one" applies and git stops only at "two", which would write
  // into the changed "b.txt". In the other cases "one" conflicts first.
  if (isRefused) writeFiles(root, mine);
  else {
    writeFiles(root, { "a.txt": "main\n" });
    git(root, "commit", "-qam", "main");
  }
  expect(() => git(root, "cherry-pick", "main..task")).toThrow();
  if (!isRefused) {
    writeFiles(root, { ...mine, "a.txt": "both\n" });
    await markResolved("a.txt", root);
  }
  expect(await act(root)).toEqual(ok);
  // Also after Skip, which leaves out "one" but not the commit behind it.
  expect(git(root, "log", "-1", "--format=%s")).toBe("two\n");
  expect(git(root, "status", "--short")).toBe(" M b.txt\n");
  expect(readFileSync(path.join(root, "b.txt"), "utf8")).toBe(`mine\n${lines}task\n`);
});

it("begins again with a commit that was refused, instead of leaving it out", async () => {
  const root = makeBranches("refused");
  expect(() => git(root, "cherry-pick", "main..task")).toThrow();
  // An untracked "b.txt" is in the way of the second commit, which adds a file of that name.
  writeFiles(root, { "a.txt": "both\n", "b.txt": "mine\n" });
  await markResolved("a.txt", root);
  // The first attempt commits the solution and fails at the next pick. The second must fail as
  // well, not take that pick for done.
  for (let attempt = 0; attempt < 2; attempt++)
    expect(await continueOperation("cherry-pick", root)).toMatchObject({ ok: false });
  writeFiles(root, { "own.txt": "mine\n" });
  git(root, "add", "own.txt");
  // This moves HEAD while a pick is waiting, and the log below must still show "#43 Next" on top
  // of it.
  expect(await commitStaged("Mine", root)).toEqual(ok);
  rmSync(path.join(root, "b.txt"));
  expect(await continueOperation("cherry-pick", root)).toEqual(ok);
  expect(git(root, "log", "-3", "--format=%s")).toBe("#43 Next\nMine\n#42 Fix login\n");
  expect([git(root, "status", "--short"), existsSync(path.join(root, ".git/sequencer"))]).toEqual([
    "",
    false,
  ]);
});

it("joins the messages of squashed commits without git's words around them", async () => {
  const root = makeBranches("squash");
  const squash = "sequence.editor=sed -i.old 2s/pick/squash/";
  expect(() => git(root, "-c", squash, "rebase", "-i", "main", "task")).toThrow();
  writeFiles(root, { "a.txt": "both\n" });
  await markResolved("a.txt", root);
  expect(await continueRebase(root)).toEqual(ok);
  // The word comes from the comment that git puts above the joined messages.
  expect(git(root, "log", "-1", "--format=%B")).not.toContain("combination");
});

it("knows which side would delete a file that only the other has", async () => {
  const root = createTrustedRepository(workspace, "renamed folder", { "old/a.txt": "1\n", "b.txt": "1\n" });
  git(root, "checkout", "-qb", "other");
  writeFiles(root, { "old/new.txt": "theirs\n", "b.txt": "theirs\n" });
  git(root, "add", "-A");
  git(root, "commit", "-qm", "theirs");
  git(root, "checkout", "-q", "main");
  // The other branch adds a file to "old", which is "docs" here. git moves that file along and
  // reports a conflict in which only their side has a version, so taking ours would delete it.
  git(root, "mv", "old", "docs");
  writeFiles(root, { "b.txt": "ours\n" });
  git(root, "commit", "-qam", "ours");
  expect(() => git(root, "merge", "other")).toThrow();
  const sides = ["ours", "theirs"] as const;
  const deletes = (file: string) => Promise.all(sides.map((side) => isOnlyOnOtherSide(file, side, root)));
  expect(await deletes("docs/new.txt")).toEqual([true, false]);
  expect(await deletes("b.txt")).toEqual([false, false]);
});

it.each(["ours", "theirs"] as const)("takes a submodule's commit of %s", async (side) => {
  const library = createTrustedRepository(workspace, `library ${side}`, { "lib.txt": "0\n" });
  const root = createTrustedRepository(workspace, `with library ${side}`, { "a.txt": "1\n" });
  const lib = path.join(root, "pkg/lib");
  git(root, "submodule", "--quiet", "add", library, "pkg/lib");
  git(root, "commit", "-qm", "Add the library");
  const start = git(lib, "rev-parse", "HEAD").trim();
  const commits: Record<string, string> = {};
  for (const [branch, name] of [
    ["other", "theirs"],
    ["main", "ours"],
  ] as const) {
    git(root, "checkout", "-q", ...(branch === "main" ? [branch] : ["-b", branch]));
    // Changing the branch outside leaves the submodule's checkout alone. Without going back, the
    // second commit would build on the first, and git could settle the merge by itself.
    git(lib, "checkout", "-q", start);
    git(lib, "commit", "-q", "--allow-empty", "-m", name);
    git(root, "commit", "-qam", name);
    commits[name] = git(lib, "rev-parse", "HEAD").trim();
  }
  expect(() => git(root, "merge", "other")).toThrow();
  // Called from a subfolder, so the path counts from "pkg" and not from the top.
  expect(await resolveConflictWithSide("lib", side, path.join(root, "pkg"))).toEqual(ok);
  // 160000 is git's mode for a submodule, and stage 0 means that the conflict is resolved.
  expect(git(root, "ls-files", "--stage", "pkg/lib")).toBe(`160000 ${commits[side]} 0\tpkg/lib\n`);
  // The checkout has to follow the index, else the next add would record the wrong commit.
  expect(git(lib, "rev-parse", "HEAD").trim()).toBe(commits[side]);
});
