/*
 * Checks on real git repositories which commits KnownCommits takes for a stranger's and which for
 * the project's own. A template with a shared bare repository and three people's clones is built
 * once; each test works in a fresh copy of it, since the scripts rewrite branches and remotes. The
 * user's clone is asked about once before anything happens in it, then git commands change it,
 * then it is asked again. The answer is null where nothing is foreign, else it tells the count,
 * the authors, the tip to accept and, for a stranger's remote, its name.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { appendFileSync, cpSync, mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { git } from "../../src/services/testing/localService.ts";
import { tempFolder } from "../../system/testing/tempFolder.ts";
import { KnownCommits } from "./foreignCommits.ts";

/**
 * Appends, so that the same name can be written again and still gives git something to commit.
 */
const write = (root: string, name: string) => {
  appendFileSync(path.join(root, name), "more\n");
  git(root, "add", "-A");
  git(root, "commit", "-qm", name);
};

/**
 * The refspec puts the pull request into a local branch "gift" without switching to it.
 */
const FETCH = "fetch -q origin pull/1/head:gift";

/** The user's clone of a project, a colleague's, and a stranger's copy from which a pull request comes. */
let template: string;
beforeAll(() => {
  template = mkdtempSync(path.join(tmpdir(), "tarnwick-people-"));
  const clone = (from: string, name: string, ...options: string[]) => {
    git(template, "clone", "-q", ...options, from, name);
    const place = path.join(template, name);
    // git would note the template's absolute path. The relative one leads each copied clone to the
    // home.git copied along with it, so that no test fetches from or pushes to the template.
    git(place, "config", "remote.origin.url", `../${from}`);
    // Commits carry the clone's name as their author, which is how a test can expect the author
    // "stranger". Nobody commits in the bare one.
    if (!options.includes("--bare")) git(place, "config", "user.name", name);
    return place;
  };
  git(template, "init", "-q", "-b", "main", "start");
  write(path.join(template, "start"), "a");
  clone("start", "home.git", "--bare");
  // Cloned before the others push, so the user has neither "feature" nor the pull request until a
  // script fetches them.
  clone("home.git", "user");
  const colleague = clone("home.git", "colleague");
  git(colleague, "checkout", "-qb", "feature");
  write(colleague, "feature");
  git(colleague, "push", "-q", "origin", "feature");
  const stranger = clone("home.git", "stranger");
  git(stranger, "checkout", "-qb", "gift");
  // Two commits, hence the count of 2 in most of the cases below.
  write(stranger, "gift");
  write(stranger, "more gift");
  // Lies outside refs/heads, so a plain fetch passes it over, while the colleague's pushed branch
  // comes along.
  git(stranger, "push", "-q", "origin", "gift:refs/pull/1/head");
});

afterAll(() => rmSync(template, { recursive: true, force: true }));

async function meetPeople() {
  const folder = tempFolder();
  cpSync(template, folder, { recursive: true });
  const user = path.join(folder, "user");
  const known = new KnownCommits(path.join(folder, "known.json"));
  expect(await known.findForeign(user)).toBeNull();
  // Splits at "; " and at single spaces, with no regard for quotes, so no argument can contain a
  // space. "write b" commits a file b in the user's clone; "switch -q gift" goes to git as it is.
  const run = (script: string) => {
    for (const line of script.split("; ")) {
      const [command = "", ...args] = line.split(" ");
      if (command === "write") write(user, args.join(" "));
      else git(user, command, ...args);
    }
  };
  return { folder, user, colleague: path.join(folder, "colleague"), known, run };
}

// Each script must leave nothing foreign at the commit that is checked out. Having fetched a pull
// request doesn't count by itself, nor does cherry-picking its last commit. In the worktree case,
// HEAD@{1} is where HEAD stood before the last switch: the commit b, made on no branch.
test.each([
  ["a colleague's branch", "fetch -q; switch -q feature"],
  ["a pull of it", "pull -q origin feature"],
  ["own commits", "write b; write c; commit -q --amend -m other"],
  ["own work on top of a colleague's", "fetch -q; switch -q feature; write b; rebase -q main"],
  ["an own branch that is put elsewhere", "switch -qc own; write b; fetch -q; rebase -q origin/feature"],
  [
    "own work that was put elsewhere and merged, its branch deleted",
    "write a; switch -qc side HEAD~1; write b; rebase -q main; switch -q main; merge -q side; branch -q -d side",
  ],
  ["a merge of both", "write b; fetch -q; merge -q -m both origin/feature"],
  [
    "an own worktree's work, merged",
    "worktree add -q -b side ../side; checkout -q --detach; write b; switch -q side --ignore-other-worktrees; merge -q HEAD@{1}",
  ],
  ["an older commit", "write b; checkout -q HEAD~1"],
  ["a copy of a colleague's fix", "write b; fetch -q; cherry-pick origin/feature"],
  [
    "a colleague's branch in one commit",
    `fetch -q; merge -q --squash origin/feature; commit -qm all; ${FETCH}`,
  ],
  ["what the user takes out of a pull request", `write b; ${FETCH}; cherry-pick gift`],
  ["a copy of own work", "switch -qc side; write b; switch -q main; write c; cherry-pick side"],
  ["what comes from a remote with a new name", "remote rename origin upstream; pull -q upstream feature"],
  [
    "a branch that the clone has no place for",
    "config remote.origin.fetch +refs/heads/main:refs/remotes/origin/main; pull -q origin feature",
  ],
])("%s is the project's own", async (_, script) => {
  const { known, user, run } = await meetPeople();
  run(script);
  expect(await known.findForeign(user)).toBeNull();
});

// The last value is the number of foreign commits. Merging the gift gives 2: neither the user's b
// nor the merge commit counts. With c on top and all of it rebased at once it is 3, as c was
// rewritten together with the stranger's two.
test.each([
  ["a pull request", `${FETCH}; switch -q gift`, 2],
  ["one without a name", "fetch -q origin pull/1/head; checkout -q FETCH_HEAD", 2],
  ["one that is merged", `write b; ${FETCH}; merge -q -m both gift`, 2],
  ["one that is being merged", `write b; ${FETCH}; merge -q --no-commit gift`, 2],
  ["one that was brought up to date", `write b; ${FETCH}; rebase -q main gift`, 2],
  [
    "one that was brought up to date while it was open",
    `write b; ${FETCH}; switch -q gift; rebase -q main`,
    2,
  ],
  ["one that was amended", `${FETCH}; switch -q gift; commit -q --amend -m other`, 2],
  [
    "one with own work on top, put elsewhere",
    `write b; ${FETCH}; switch -q gift; write c; rebase -q main`,
    3,
  ],
  [
    "one among everybody's",
    "fetch -q origin +refs/pull/*/head:refs/remotes/origin/pr/*; checkout -q origin/pr/1",
    2,
  ],
  [
    "one that was fetched among everybody's by a command alone",
    "fetch -q origin +refs/pull/*/head:refs/remotes/origin/gifts/*; checkout -q origin/gifts/1",
    2,
  ],
  [
    "one that was brought up to date and merged, and its branch deleted",
    `write b; ${FETCH}; rebase -q main gift; switch -q main; merge -q gift; branch -q -d gift`,
    2,
  ],
  ["a stranger's remote", "remote add friend ../stranger; fetch -q friend; switch -q -t friend/gift", 2],
])("%s is not", async (_, script, count) => {
  const { known, user, run } = await meetPeople();
  // Fetches from origin now also put pull requests under refs/remotes/origin/pr. Lying among
  // origin's remote branches must therefore not be enough to make a commit the project's own.
  run("config --add remote.origin.fetch +refs/pull/*/head:refs/remotes/origin/pr/*");
  run(script);
  expect(await known.findForeign(user)).toMatchObject({ count });
});

test("what the user has accepted stays so, and a remote with all that comes from it", async () => {
  const { folder, known, user, run } = await meetPeople();
  run(`${FETCH}; switch -q gift`);
  const found = await known.findForeign(user);
  expect(found).toMatchObject({ authors: ["stranger"] });
  // One tip answers for the commits below it too: afterwards neither of the two is reported, also
  // once they are merged into main.
  await known.accept(user, found?.tip ?? "");
  expect(await known.findForeign(user)).toBeNull();
  run("write own; switch -q main; merge -q gift");
  expect(await known.findForeign(user)).toBeNull();

  const stranger = path.join(folder, "stranger");
  write(stranger, "later");
  run("remote add friend ../stranger; fetch -q friend; switch -q -t -c later friend/gift");
  const more = await known.findForeign(user);
  // The count is 1, not 3, because the two commits below "later" were accepted before.
  expect(more).toMatchObject({ count: 1, remote: "friend" });
  // With the remote's name given, "last" needs no question, although it is committed only
  // afterwards.
  await known.accept(user, more?.tip ?? "", more?.remote);
  write(stranger, "last");
  run("pull -q");
  expect(await known.findForeign(user)).toBeNull();
});

test("what is accepted while it is being merged needs no second question", async () => {
  const { known, user, run } = await meetPeople();
  run(`write b; ${FETCH}; merge -q --no-commit gift`);
  const found = await known.findForeign(user);
  await known.accept(user, found?.tip ?? "");
  // HEAD doesn't contain the gift yet; the merge only becomes a commit in the next step, which
  // must not bring the question back.
  expect(await known.findForeign(user)).toBeNull();
  run("commit -qm merged");
  expect(await known.findForeign(user)).toBeNull();
});

test("work stays the user's own when the worktree and the branch it was done on are gone", async () => {
  const { folder, known, user, run } = await meetPeople();
  run("worktree add -q -b side ../side");
  write(path.join(folder, "side"), "b");
  // Asked only so that the work is seen while its branch exists: git drops the logs of the
  // worktree and of the branch together with them.
  await known.findForeign(user);
  run("worktree remove ../side; merge -q side; branch -q -d side");
  expect(await known.findForeign(user)).toBeNull();
});

test("own work stays so in a clone that lacks what a stranger's commits hold", async () => {
  const { folder, known } = await meetPeople();
  const stranger = path.join(folder, "stranger");
  write(stranger, "gift");
  git(stranger, "push", "-q", "origin", "gift:refs/pull/1/head");
  git(folder, "-C", "home.git", "config", "uploadpack.allowFilter", "true");
  git(folder, "clone", "-q", "--filter=blob:none", `file://${folder}/home.git`, "partial");
  const partial = path.join(folder, "partial");
  expect(await known.findForeign(partial)).toBeNull();
  git(partial, "fetch", "-q", "origin", "pull/1/head:gift");
  write(partial, "own");
  expect(await known.findForeign(partial)).toBeNull();
});

test("a branch that somebody has put elsewhere on the remote stays known", async () => {
  const { known, colleague, user, run } = await meetPeople();
  run("fetch -q; switch -q --no-track -c own origin/feature; write b; switch -q main");
  git(colleague, "commit", "-q", "--amend", "-m", "other");
  // After the next fetch origin/feature names the amended commit; the one below the user's b is no
  // longer on any branch of the remote.
  git(colleague, "push", "-qf", "origin", "feature");
  run("fetch -q; switch -q own");
  expect(await known.findForeign(user)).toBeNull();
});

test("a branch that its remote no longer has stays known", async () => {
  const { known, colleague, user, run } = await meetPeople();
  run("fetch -q; switch -q feature");
  // Has to come before the pruning fetch, which removes origin/feature, the remote's only name for
  // the colleague's commit.
  await known.findForeign(user);
  git(colleague, "push", "-q", "origin", ":feature");
  run("fetch -q --prune; write own");
  expect(await known.findForeign(user)).toBeNull();
});

test("who hears of changes at once waits for a branch to be written, not for a commit's message", async () => {
  // cat holds the commit open until its input is closed, then "false" makes the editor fail, so
  // that no commit comes of it.
  const { user, known } = await meetPeople();
  // The message ends with the input.
  const env = { ...process.env, GIT_EDITOR: "cat; false" };
  const start = (...args: string[]) =>
    spawn("git", args, { cwd: user, env, stdio: ["pipe", "ignore", "ignore"] });
  // Tells the two situations apart: a commit waiting for its message has already filled
  // index.lock, while a checkout keeps it empty until the files are written. Without a lock it is
  // undefined, which satisfies neither poll, so both wait for the lock to appear.
  const lockSize = () => statSync(path.join(user, ".git", "index.lock"), { throwIfNoEntry: false })?.size;

  appendFileSync(path.join(user, "a"), "mine\n");
  const commit = start("commit", "-a");
  await expect.poll(lockSize).toBeGreaterThan(0);
  expect(await known.findForeignOnceNoted(user)).toBeNull();
  // The lock is still there, so the answer came without waiting for the message.
  expect(lockSize()).toBeGreaterThan(0);
  commit.stdin.end();
  await once(commit, "exit");

  git(user, "checkout", "-q", "a");
  git(user, ...FETCH.split(" "));
  // Written into .git, the attributes slow each file that is checked out by a second without
  // changing the work tree themselves; cat hands the contents on as they are.
  writeFileSync(path.join(user, ".git", "info", "attributes"), "* filter=slow\n");
  git(user, "config", "filter.slow.smudge", "sleep 1; cat");
  const checkout = start("checkout", "-q", "gift");
  await expect.poll(lockSize).toBe(0);
  expect(await known.findForeignOnceNoted(user)).toMatchObject({ count: 2 });
  // The answer came only after the checkout had ended; one given earlier would have looked at the
  // old branch.
  expect(checkout.exitCode).toBe(0);
});
