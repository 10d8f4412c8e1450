/*
 * Checks, with real git repositories, that a stash is either brought back whole or leaves things
 * as they were, and that a conflict from it can be undone. Each fixed scenario starts from a fresh
 * repository with one prepared stash, then compares git's status, file contents and the stash list
 * before and after. The seeded trials at the end build their own repositories from random edits
 * and compare full snapshots.
 */
import { existsSync, mkdirSync, readFileSync, rmSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { dice } from "../../../system/testing/dice.ts";
import {
  createRepository,
  git,
  startTestWorkspace,
  type TestWorkspace,
  writeFiles,
} from "../testing/localService.ts";
import { abortStash, canAbortStash } from "./applyStash.ts";
import { markResolved, resolveConflictWithSide } from "./conflicts.ts";
import { applyStash, listStashes, popStash } from "./stashes.ts";

/**
 * The workspace is shared by the tests, while root is replaced before each one; count keeps the
 * repository names apart.
 */
let workspace: TestWorkspace;
let root: string;
let count = 0;
beforeAll(async () => {
  workspace = await startTestWorkspace();
});
afterAll(() => workspace.close());

const ok = expect.objectContaining({ ok: true });
const status = () => git(root, "status", "--short", "--untracked-files=all");
const read = (name: string) => readFileSync(path.join(root, name), "utf8");

/** A stash of several files, of which "clash é.txt" has another text by now. */
beforeEach(() => {
  root = createRepository(workspace, `stash ${count++}`, {
    "clash é.txt": "base\n",
    "clean.txt": "base\n",
    "gone.txt": "base\n",
    "own.txt": "base\n",
    "pkg/deep.txt": "base\n",
  });
  writeFiles(root, {
    "clash é.txt": "stashed\n",
    "clean.txt": "stashed\n",
    "added.txt": "stashed\n",
    "pkg/new/file.txt": "stashed\n",
    "other new.txt": "stashed\n",
  });
  // Staging only these two gives the stash a staged addition and a staged deletion beside unstaged
  // edits and untracked files.
  git(root, "add", "added.txt");
  git(root, "rm", "-q", "gone.txt");
  git(root, "stash", "-q", "--include-untracked");
});
const makeClash = () => {
  writeFiles(root, { "clash é.txt": "ours\n" });
  git(root, "commit", "-qam", "ours");
};

it.each([
  ["pop", popStash],
  ["apply", applyStash],
])("leads back from a conflict after a %s, with all that had nothing to do with it", async (_, bring) => {
  // makeClash commits with -a and takes this edit along, so the stash's deletion of gone.txt meets
  // a file changed since.
  writeFiles(root, { "gone.txt": "ours\n" });
  makeClash();
  writeFiles(root, { "own.txt": "staged\n" });
  git(root, "add", "own.txt");
  writeFiles(root, {
    "own.txt": "staged, and more\n",
    "mine.txt": "mine\n",
    "gone.txt": "not committed\n",
  });
  const before = status();
  // The calls are made from a subfolder, although the stash also touches files above it.
  const pkg = path.join(root, "pkg");
  expect(await bring(undefined, pkg)).toMatchObject({ ok: false });
  expect(status()).toContain("UU");
  expect(await canAbortStash(root)).toBe(true);

  // Both files came from the stash and are edited during the conflict. The new one must survive
  // the abort with its edit, while the tracked one goes back to "base".
  writeFiles(root, { "other new.txt": "changed since\n", "clean.txt": "changed since\n" });
  expect(await abortStash(pkg)).toEqual(ok);
  expect(status()).toBe(`${before}?? "other new.txt"\n`);
  expect(["clash é.txt", "clean.txt", "own.txt", "gone.txt"].map(read)).toEqual([
    "ours\n",
    "base\n",
    "staged, and more\n",
    "not committed\n",
  ]);
  expect(existsSync(path.join(root, "pkg/new"))).toBe(false);
  // git keeps a stash whose pop ends in a conflict, so one entry is expected for both commands.
  expect(await listStashes(root)).toHaveLength(1);
  expect(await canAbortStash(root)).toBe(false);
});

it("leads back as long as one file is in conflict, and not from somebody else's", async () => {
  makeClash();
  await popStash(undefined, root);
  await resolveConflictWithSide("clash é.txt", "theirs", root);
  // The only conflict is settled, so no unmerged entry remains to lead back from.
  expect(await canAbortStash(root)).toBe(false);
  git(root, "commit", "-qam", "resolved");
  writeFiles(root, { "clash é.txt": "another\n" });
  git(root, "stash", "-q");
  writeFiles(root, { "clash é.txt": "ours again\n" });
  git(root, "commit", "-qam", "ours again");
  // Popped by plain git, which leaves no note of the state before. The conflict noted by the
  // earlier popStash had other contents and must not be mistaken for this one.
  expect(() => git(root, "stash", "pop")).toThrow();
  expect(await canAbortStash(root)).toBe(false);
  expect(await abortStash(root)).toMatchObject({ ok: false });
  expect(await markResolved("clash é.txt", root)).toEqual(ok);
});

it("brings back all of a stash or nothing", async () => {
  writeFiles(root, { "clean.txt": "not committed\n" });
  const before = status();
  expect(await popStash(undefined, root)).toMatchObject({
    ok: false,
    output: expect.stringContaining("would be overwritten"),
  });
  // git refuses because of clean.txt, and the stash's untracked files must not be left lying
  // around either.
  expect(status()).toBe(before);
  git(root, "restore", "clean.txt");

  writeFiles(root, { "other new.txt": "mine\n" });
  expect(await popStash(undefined, root)).toMatchObject({
    ok: false,
    output: expect.stringContaining("exist here already, so nothing was changed:\nother new.txt"),
  });
  expect(status()).toBe('?? "other new.txt"\n');
  expect(read("other new.txt")).toBe("mine\n");
  // Removes the user's untracked file, which was the last thing in the way of the stash.
  git(root, "clean", "-fdq");
  expect(await popStash(undefined, root)).toEqual(ok);
  // Six changed paths, two edited, one added, one deleted and two untracked, plus the empty piece
  // after the last line break.
  expect(status().split("\n")).toHaveLength(7);
  expect(await listStashes(root)).toEqual([]);
});

/**
 * TRIALS sets the number of seeded runs; they count from 1, so the default gives seeds 1 to 8.
 */
const SEEDS = Number(process.env.TRIALS ?? 8);
it.each(Array.from({ length: SEEDS }, (_, index) => index + 1))("is all as before, seed %i", async (seed) => {
  const random = dice(seed).below;
  const names = ["a", "b", "c d", "dir/a", "dir/b", "dir/deep/a"];
  // Six numbered lines such as "0 3" let two edits of a file differ in some lines and agree in
  // others.
  const text = () => Array.from({ length: 6 }, (_, line) => `${line} ${random(6)}\n`).join("");
  const trial = createRepository(
    workspace,
    `trial ${seed}`,
    Object.fromEntries(names.map((name) => [name, text()])),
  );
  const change = (times: number) => {
    for (let time = 0; time < times; time++) {
      const files = git(trial, "ls-files", "-z").split("\0").filter(Boolean);
      const file = files[random(files.length)] ?? "a";
      const free = `${["", "dir/", "new/"][random(3)]}n${random(3)}`;
      const act = random(5);
      // 0 and 1 rewrite a file, 2 deletes and 3 renames. 4 adds a new file, as do 2 and 3 when
      // their conditions fail, provided the name is free.
      if (act < 2) writeFiles(trial, { [file]: text() });
      else if (act === 2 && files.length > 2) rmSync(path.join(trial, file), { force: true });
      else if (act === 3 && !existsSync(path.join(trial, free)) && existsSync(path.join(trial, file))) {
        // git mv does not create the target's folder.
        mkdirSync(path.dirname(path.join(trial, free)), { recursive: true });
        git(trial, "mv", file, free);
      } else if (!existsSync(path.join(trial, free))) writeFiles(trial, { [free]: text() });
      if (random(3) === 0) git(trial, "add", "-A");
    }
  };
  const snapshot = () => {
    const files = git(trial, "ls-files", "-z", "--cached", "--others").split("\0").filter(Boolean);
    // An unmerged path is listed once for each stage, hence the Set. Null stands for a file that
    // is in the index but gone from disk.
    const texts = [...new Set(files)].sort().map((file) => {
      const place = path.join(trial, file);
      return [file, existsSync(place) ? readFileSync(place, "utf8") : null];
    });
    return { staged: git(trial, "ls-files", "--stage"), texts };
  };
  change(4);
  git(trial, "stash", "-q", "--include-untracked");
  // The random edits can cancel out, and then there is no stash to try.
  if (git(trial, "stash", "list") === "") return;
  change(3);
  git(trial, "add", "-A");
  git(trial, "commit", "-q", "--allow-empty", "-m", "ours");
  change(random(3));
  const before = snapshot();
  const { ok: isBack } = await popStash(undefined, trial);
  if (isBack) return;
  // Without unmerged entries popStash itself must have restored everything, so the snapshot is
  // compared with no abort in between.
  if (git(trial, "ls-files", "--unmerged")) expect(await abortStash(trial)).toEqual(ok);
  expect(snapshot(), `seed ${seed}`).toEqual(before);
  expect(await listStashes(trial)).toHaveLength(1);
});
