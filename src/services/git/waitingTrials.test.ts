/** Whatever the user does by the way, a waiting operation stays one, and aborting it takes back exactly its own. */
import { readFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { createTrustedRepository, git, writeFiles } from "../testing/localService.ts";
import { openTestWorkspace } from "../testing/workspace.ts";
import { checkoutBranch, createBranch, mergeBranch } from "./branches.ts";
import { createCheckpoint, restoreCheckpoint } from "./checkpoints.ts";
import {
  cherryPick,
  commitAll,
  commitFiles,
  commitStaged,
  commitWithOptions,
  resetTo,
  revertCommit,
  undoLastCommit,
} from "./commit.ts";
import {
  abortMerge,
  abortOperation,
  abortRebase,
  continueOperation,
  continueRebase,
  isInConflict,
  markResolved,
  resolveConflictWithSide,
} from "./conflicts.ts";
import { discardAll, stageAll, stageFile, unstageAll, unstageFile } from "./staging.ts";
import { popStash, stashPush } from "./stashes.ts";
import { getGitStatus } from "./status.ts";

/**
 * Builds small real repositories, stops a merge, rebase, cherry-pick or revert at a conflict, and
 * calls the services as a user might meanwhile. The first test draws eight random steps per seed,
 * checks after each that the operation still waits on the same HEAD, then aborts and compares with
 * the state noted before it began. The other tests fix one sequence each, for commits that would
 * lose part of a merge, for authorship in a rebase and for a cherry-pick of several commits. All
 * repositories share one workspace, so each needs a name of its own.
 */
const workspace = await openTestWorkspace();

/**
 * The same seed gives the same choices, so a failing trial can be run again. An empty list gives
 * undefined in spite of the cast, which "moveOne" relies on.
 */
function createRandom(seed: number) {
  let state = seed;
  const next = () => {
    // The unsigned shift keeps the state from 0 to 2^32 - 1, so the quotient stays below 1 and the
    // index within the list.
    state = (Math.imul(state ^ (state >>> 15), 0x2c1b3c6d) + 0x9e3779b9) >>> 0;
    return state / 2 ** 32;
  };
  return <T>(list: readonly T[]) => list[Math.floor(next() * list.length)] as T;
}

/**
 * Only the last line differs between branches; the lines above leave room for the user's own
 * lines.
 */
const A = "1\n2\n3\na\n";
const B = "1\n2\n3\nb\n";

/** On main, in conflict with "feat" over a.txt; own.txt is nobody's but the user's. */
function makeBranches(name: string): string {
  const root = createTrustedRepository(workspace, name, {
    "a.txt": A,
    "b.txt": B,
    "gone.txt": "gone\n",
    "own.txt": "own\n",
  });
  git(root, "checkout", "-qb", "feat");
  writeFiles(root, {
    "a.txt": A.replace("a", "feat"),
    "b.txt": B.replace("b", "feat"),
    "new é.txt": "new\n",
  });
  git(root, "rm", "-q", "gone.txt");
  git(root, "add", "-A");
  git(root, "commit", "-qm", "One");
  // A second commit that conflicts with nothing, so that a cherry-pick of both still has one to do
  // when it stops at the first.
  writeFiles(root, { "later.txt": "later\n" });
  git(root, "add", "-A");
  git(root, "commit", "-qm", "Two");
  git(root, "checkout", "-q", "main");
  // Changes the line of a.txt that "feat" changed too, but leaves b.txt alone, which git therefore
  // joins by itself.
  writeFiles(root, { "a.txt": A.replace("a", "main"), "main.txt": "main\n" });
  git(root, "add", "-A");
  git(root, "commit", "-qm", "Main");
  return root;
}

const OPERATIONS = {
  merge: { begin: ["merge", "feat"], abort: abortMerge },
  rebase: { begin: ["rebase", "feat"], abort: abortRebase },
  "cherry-pick": {
    begin: ["cherry-pick", "feat~1", "feat"],
    abort: (root: string) => abortOperation("cherry-pick", root),
  },
  revert: {
    begin: ["revert", "--no-edit", "feat~1"],
    abort: (root: string) => abortOperation("revert", root),
  },
};
const kinds = Object.keys(OPERATIONS) as (keyof typeof OPERATIONS)[];

// Twelve seeds over four kinds make three trials of each: seed 1 is a rebase, seed 4 a merge.
it.each(Array.from({ length: 12 }, (_, seed) => seed + 1))("seed %i", async (seed) => {
  const pick = createRandom(seed);
  const kind = kinds[seed % kinds.length] as (typeof kinds)[number];
  const { begin, abort } = OPERATIONS[kind];
  const root = makeBranches(`trial-${seed}`);
  // A rebase doesn't begin while a tracked file has changes, so there only the untracked note is
  // the user's.
  const own: Record<string, string> = {
    "own note.txt": "mine\n",
    ...(kind !== "rebase" && { "own.txt": "mine\n" }),
  };
  writeFiles(root, own);
  const read = (name: string) => readFileSync(path.join(root, name), "utf8");
  const state = () => [git(root, "rev-parse", "HEAD"), git(root, "status", "--porcelain", "--branch")];
  const before = state();
  expect(() => git(root, ...begin)).toThrow();
  // Read after the stop, because a rebase has by then moved HEAD onto "feat".
  const head = git(root, "rev-parse", "HEAD");
  if (pick([true, false])) await resolveConflictWithSide("a.txt", pick(["ours", "theirs"]), root);

  const steps: string[] = [];
  // What the actions return is ignored: each may refuse or succeed, as long as the operation and
  // HEAD stay as they are.
  const actions = {
    stageAll: () => stageAll(root),
    unstageAll: () => unstageAll(root),
    discardAll: () => discardAll(root),
    undoLastCommit: () => undoLastCommit(root),
    amend: () => commitWithOptions("x", { amend: true }, root),
    reset: () => resetTo("mixed", "HEAD", root),
    pick: () => cherryPick("feat", root),
    revert: () => revertCommit("HEAD", root),
    merge: () => mergeBranch("feat", root),
    checkout: () => checkoutBranch("feat", root),
    createBranch: () => createBranch("other", root),
    stash: () => stashPush("", true, root),
    popStash: () => popStash(undefined, root),
    commitFiles: () => commitFiles("agent", ["own note.txt"], root),
    resolve: async () => {
      // The step is pushed before it runs, so the number is unique: as third step of a merge this
      // gives "1, 2, own 3, 3, main".
      const text = git(root, "show", "HEAD:a.txt").replace("2\n", `2\nown ${steps.length}\n`);
      writeFiles(root, { "a.txt": text });
      await markResolved("a.txt", root);
    },
    // What git has joined itself needs no solution: the line is the user's.
    write: async () => {
      const line = `own ${steps.length}\n`;
      for (const name of ["a.txt", "b.txt"]) writeFiles(root, { [name]: line + read(name) });
      // Expected after the abort: the user's lines above the text from before the operation,
      // without what "feat" brought. A write as second step gives "own 2, 1, 2, 3, b".
      own["b.txt"] = line + (own["b.txt"] ?? B);
    },
    restore: async () => {
      const kept = await createCheckpoint(`trial-${seed}`, root);
      if (kept) await restoreCheckpoint(kept.ref, root);
    },
    moveOne: async () => {
      const { changes } = await getGitStatus(root);
      // Leaves out files in conflict, since staging one would count as solving it.
      const change = pick(changes.filter(({ status }) => !/U|AA|DD/.test(status)));
      if (change) await pick([stageFile, unstageFile])(change.path, root);
    },
  };
  for (let count = 0; count < 8; count++) {
    const name = pick(Object.keys(actions) as (keyof typeof actions)[]);
    steps.push(name);
    await actions[name]();
    expect((await getGitStatus(root)).operation, `${kind}: ${steps}`).toBe(kind);
    expect(git(root, "rev-parse", "HEAD"), `${kind}: ${steps}`).toBe(head);
  }
  // A solution ends where it was staged: what stands in the file beyond that is later work.
  const isResolved = !(await isInConflict("a.txt", root));
  // ":a.txt" is the staged text, which exists only once the conflict is solved. Until then the
  // whole file counts as the solution, and "later" is empty.
  const solution = isResolved ? git(root, "show", ":a.txt") : read("a.txt");
  // With "own 3" staged and "own 5" written above it afterwards, only "own 5" must outlive the
  // abort.
  const later = (read("a.txt").match(/^own.*\n/gm) ?? []).filter((line) => !solution.includes(line));
  expect(await abort(root), `${kind}: ${steps}`).toMatchObject({ ok: true });
  for (const [name, text] of Object.entries(own)) expect(read(name), `${kind}: ${steps}`).toBe(text);
  for (const line of later) expect(read("a.txt"), `${kind}: ${steps}`).toContain(line);
  // The lines that rightly survived would show in the status, so both files go back before the
  // comparison with "before".
  if (later.length > 0) git(root, "checkout", "--", "a.txt");
  if (own["b.txt"]) git(root, "checkout", "--", "b.txt");
  expect(state(), `${kind}: ${steps}`).toEqual(before);
  expect(git(root, "stash", "list")).toBe("");
});

it("ends no merge by a commit that lacks some of it", async () => {
  const root = makeBranches("commit");
  expect(() => git(root, "merge", "feat")).toThrow();
  // The panel may not know of the conflict yet.
  expect(await commitAll("Everything", root)).toMatchObject({ ok: false });
  await resolveConflictWithSide("a.txt", "ours", root);
  // The file stays on disk but leaves the index, so a merge commit made now would record it as
  // deleted.
  await unstageFile("new é.txt", root);
  for (const commit of [commitStaged, (words: string) => commitWithOptions(words, { signoff: true }, root)])
    expect(await commit("Merged", root)).toMatchObject({
      ok: false,
      output: expect.stringContaining("new é.txt"),
    });
  await stageAll(root);
  expect(await commitStaged("Merged", root)).toMatchObject({ ok: true });
  expect(git(root, "show", "HEAD:new é.txt")).toBe("new\n");
});

it("leaves a rebased commit to its author", async () => {
  const root = makeBranches("authors");
  git(root, "commit", "-q", "--amend", "--no-edit", "--author=Grace <grace@example.org>");
  expect(() => git(root, "rebase", "feat")).toThrow();
  await resolveConflictWithSide("a.txt", "theirs", root);
  expect(await commitStaged("Mine", root)).toMatchObject({ ok: false });
  expect(await commitAll("Mine", root)).toMatchObject({ ok: false });
  expect(await continueRebase(root)).toMatchObject({ ok: true });
  expect(git(root, "log", "-1", "--format=%an: %s")).toBe("Grace: Main\n");

  // Who stops to make two commits of one may do so.
  git(root, "-c", "sequence.editor=sed -i s/^pick/edit/", "rebase", "-q", "-i", "HEAD~1");
  writeFiles(root, { "more.txt": "more\n" });
  await stageAll(root);
  expect(await commitStaged("More", root)).toMatchObject({ ok: true });
});

it("goes on with the other commits when one of them was committed by hand", async () => {
  const root = makeBranches("several");
  expect(() => git(root, "cherry-pick", "feat~1", "feat")).toThrow();
  await resolveConflictWithSide("a.txt", "theirs", root);
  expect(await commitStaged("By hand", root)).toMatchObject({ ok: true });
  // Nothing is left to commit, yet the operation still waits, because the second commit hasn't
  // been applied.
  expect(await getGitStatus(root)).toMatchObject({ operation: "cherry-pick", changes: [] });
  expect(await continueOperation("cherry-pick", root)).toMatchObject({ ok: true });
  expect(await getGitStatus(root)).toMatchObject({ operation: null });
  // Newest first: the commit by hand stands in place of "One", and "Two" follows it.
  expect(git(root, "log", "-3", "--format=%s")).toBe("Two\nBy hand\nMain\n");
});
