/*
 * Drives the git actions against real repositories on disk and judges them by the status, by what
 * git itself prints and by the files that are left. The tests share one workspace and build their
 * repositories with the helpers for it; several add bare clones as servers, or hooks and filters
 * that act in the middle of an action. An action answers with an object whose `ok` tells the
 * outcome, so a refusal is checked as a value, while the `git` helper throws when git fails.
 * Settings made with `--global` outlast a single repository and have to be taken back within their
 * test.
 */
import { createHash } from "node:crypto";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { describe, expect, it, vi } from "vitest";
import {
  createRepository,
  createTrustedRepository,
  git,
  refuseTrust,
  writeFiles,
} from "../testing/localService.ts";
import { openTestWorkspace } from "../testing/workspace.ts";
import { askForTrustBy, trustRoot } from "../workspace/folderTrust.ts";
import { blameFile } from "./blame.ts";
import { deleteBranch } from "./branches.ts";
import { CHANGED_MEANWHILE, commitAll, commitFiles, commitWithOptions, undoLastCommit } from "./commit.ts";
import { branchCommitPush, commitChanges, commitForPullRequest, filesOfChanges } from "./commitActions.ts";
import {
  abortMerge,
  continueMerge,
  getConflictVersions,
  listConflictedFiles,
  resolveConflictWithSide,
} from "./conflicts.ts";
import { getBranchDiff, getFileDiff, readHeadVersion } from "./diff.ts";
import { appendToGitignore, createGitignore, hasGitignore, hasNoisyPaths } from "./gitignore.ts";
import { getFileHistory, getLog } from "./log.ts";
import { runGit } from "./run.ts";
import {
  applyPatch,
  cleanUntracked,
  discardAll,
  discardFileChanges,
  stageFile,
  unstageFile,
} from "./staging.ts";
import { dropStash, listStashes, parseStashes, popStash, stashPush } from "./stashes.ts";
import { getGitStatus } from "./status.ts";
import { createTag, deleteTag, listTags } from "./tags.ts";
import { IN_CONFLICT } from "./waiting.ts";

/**
 * Awaited at the top level, so that the folder exists before any test body runs.
 */
const workspace = await openTestWorkspace();

/**
 * Other fields of an answer, such as its output, don't matter to this matcher, and it works inside
 * `toEqual`.
 */
const ok = expect.objectContaining({ ok: true });
/**
 * The status has two columns, the index first and the working tree second, and a space follows
 * before the path. So " M a.txt" is a change that isn't staged, and "M  a.txt" is the same change
 * once it is staged.
 */
const changesOf = async (root: string) =>
  (await getGitStatus(root)).changes.map(({ status, path }) => `${status} ${path}`);

describe("staging", () => {
  // Both functions have to pass the same test; the function's name gives each run a repository of
  // its own.
  it.each([cleanUntracked, discardAll])("deletes new files beside the opened folder too", async (clean) => {
    const root = createRepository(workspace, clean.name, { "app/a.txt": "1\n", ".gitignore": "*.log\n" });
    // Two of the new files lie outside `app`, the folder that is passed on. `kept.log` matches the
    // ignore rule and must survive.
    writeFiles(root, { "new.txt": "1\n", "lib/new.txt": "1\n", "app/new.txt": "1\n", "kept.log": "1\n" });
    expect(await clean(path.join(root, "app"))).toEqual(ok);
    // `lib` is gone as a whole because it held nothing but a new file, while `app` stays for its
    // committed `a.txt`.
    expect(readdirSync(root).sort()).toEqual([".git", ".gitignore", "app", "kept.log"]);
  });

  it("acts on exactly the file that the status names", async () => {
    // Each name can be misread on its way to git or back: quotes and `é` are escaped in git's
    // usual output, the arrow looks like a rename, `[id].ts` is also a pattern that matches
    // `i.ts`, and a leading colon starts a special path.
    const names = ['it\'s a "file".txt', "a -> b", "[id].ts", "i.ts", "é.md", ":colon"];
    const root = createRepository(
      workspace,
      "staging",
      Object.fromEntries(names.map((name) => [name, "1\n"])),
    );
    writeFiles(root, Object.fromEntries(names.map((name) => [name, "2\n"])));
    // `i.ts` is left out of the loop on purpose: it is the one that suffers if `[id].ts` is taken
    // for a pattern.
    for (const { path: name } of (await getGitStatus(root)).changes.filter(
      ({ path: name }) => name !== "i.ts",
    )) {
      // Read anew in each round, since every round discards one more file. Staging and unstaging
      // must cancel each other out exactly.
      const before = await changesOf(root);
      expect(await getFileDiff(name, root)).toContain("+2");
      expect(await stageFile(name, root)).toEqual(ok);
      expect(await unstageFile(name, root)).toEqual(ok);
      expect(await changesOf(root)).toEqual(before);
      expect(await discardFileChanges(name, root)).toEqual(ok);
    }
    // All the others have been discarded, and the change in `i.ts` was touched by none of the
    // calls.
    expect(await changesOf(root)).toEqual([" M i.ts"]);
  });

  it("waits while somebody else's git holds the index, and tells of a lock that stays", async () => {
    const root = createRepository(workspace, "locked", { "a.txt": "1\n" });
    writeFiles(root, { "a.txt": "2\n" });
    // Git creates this file while it writes the index, and refuses to write when it is there
    // already.
    const lock = path.join(root, ".git/index.lock");
    writeFileSync(lock, "");
    // The lock goes away half a second into the next call, which succeeds only if it keeps trying
    // for that long.
    setTimeout(() => rmSync(lock), 500);
    expect(await stageFile("a.txt", root)).toEqual(ok);
    expect(await changesOf(root)).toEqual(["M  a.txt"]);
    // Nobody removes this second lock, so the call has to give up in the end and name the lock
    // file in its output.
    writeFileSync(lock, "");
    expect(await unstageFile("a.txt", root)).toMatchObject({
      ok: false,
      output: expect.stringContaining("index.lock"),
    });
  });

  it("reaches a file whose name isn't UTF-8", async () => {
    const root = createRepository(workspace, "latin", { "a.txt": "1\n" });
    // The path is built from bytes because a string would be written as UTF-8. The single byte E4
    // is "ä" in Latin-1 but isn't valid UTF-8 before an "r". The quote, space and percent sign
    // check the escaping at the same time.
    writeFileSync(Buffer.concat([Buffer.from(`${root}/it's `), Buffer.from("b\xe4r%.txt", "latin1")]), "2\n");
    const [change] = (await getGitStatus(root)).changes;
    // Whatever text the status makes of the name must lead back to the same file, for staging and
    // for unstaging.
    expect(await stageFile(change?.path ?? "", root)).toMatchObject({ ok: true });
    expect((await getGitStatus(root)).changes).toMatchObject([{ status: "A " }]);
    expect(await unstageFile(change?.path ?? "", root)).toMatchObject({ ok: true });
    expect((await getGitStatus(root)).changes).toMatchObject([{ status: "??" }]);
  });

  it("takes both names of a rename back", async () => {
    const root = createRepository(workspace, "rename", { "old name.txt": "1\n2\n3\n" });
    renameSync(path.join(root, "old name.txt"), path.join(root, "new name.txt"));
    git(root, "add", "-A");
    // A staged rename is one entry whose path holds both names.
    expect(await changesOf(root)).toEqual(["R  old name.txt -> new name.txt"]);
    // The joined text goes in just as the status gave it. Resetting only one of the names would
    // leave half of the rename staged. A file that is really called `a -> b` has to work too, as
    // the staging test above checks.
    await unstageFile("old name.txt -> new name.txt", root);
    expect(await changesOf(root)).toEqual([" D old name.txt", "?? new name.txt"]);
  });

  it("discards a submodule's new commit and changes, and tells of what only that knows", async () => {
    const library = createRepository(workspace, "library", { "lib.txt": "1\n" });
    const root = createRepository(workspace, "with-library", { "a.txt": "1\n" });
    git(root, "submodule", "--quiet", "add", library, "lib");
    git(root, "commit", "-qm", "Add the library");
    // An empty commit is enough to move the submodule away from the commit that the outer
    // repository has recorded.
    git(path.join(root, "lib"), "commit", "-q", "--allow-empty", "-m", "New");
    writeFiles(root, { "lib/lib.txt": "2\n" });
    // The new commit and the changed file show as one entry, so discarding it has to undo both.
    expect(await changesOf(root)).toEqual([" M lib"]);
    expect(await discardFileChanges("lib", root)).toEqual(ok);
    expect(await changesOf(root)).toEqual([]);
    // This file is in no commit of either repository, so nothing could bring it back. The call
    // must report that it isn't done.
    writeFiles(root, { "lib/own.txt": "1\n" });
    expect(await discardFileChanges("lib", root)).toMatchObject({ ok: false });
  });

  it("brings no file back over new ones that have taken its place", async () => {
    const root = createRepository(workspace, "replaced", { config: "1\n", "docs/a.md": "1\n" });
    // A file and a folder are removed, and then each is replaced by the other kind: `config`
    // becomes a folder and `docs` a file.
    for (const name of ["config", "docs"]) rmSync(path.join(root, name), { recursive: true });
    const fresh = { "config/new.json": "new\n", docs: "new\n" };
    writeFiles(root, fresh);
    // Restoring either path would first have to remove what stands there now, so both calls must
    // fail.
    for (const name of ["config", "docs/a.md"])
      expect(await discardFileChanges(name, root)).toMatchObject({ ok: false });
    // A refusal alone isn't enough: the new contents must still be there as well.
    for (const name of Object.keys(fresh)) expect(readFileSync(path.join(root, name), "utf8")).toBe("new\n");
  });

  it("discards only what isn't staged", async () => {
    const root = createRepository(workspace, "discard", { "a.txt": "1\n", "old name.txt": "1\n2\n3\n" });
    renameSync(path.join(root, "old name.txt"), path.join(root, "new name.txt"));
    writeFiles(root, { "a.txt": "2\n", "fresh.txt": "staged\n" });
    git(root, "add", "-A");
    // At this point the index holds an edit, a rename and a new file, and the working tree agrees
    // with it. This is the state to come back to.
    const staged = await changesOf(root);
    // Each of the three staged files now gets a second change on top that isn't staged.
    writeFiles(root, { "a.txt": "3\n", "fresh.txt": "more\n", "new name.txt": "more\n" });
    // The rename comes in here with its joined path, so discarding has to find the new name in it.
    for (const { path: name } of (await getGitStatus(root)).changes)
      expect(await discardFileChanges(name, root)).toEqual(ok);
    expect(await changesOf(root)).toEqual(staged);
    // The last commit doesn't know `fresh.txt`. It has to return to its staged text, neither
    // deleted nor left with the later one.
    expect(readFileSync(path.join(root, "fresh.txt"), "utf8")).toBe("staged\n");
  });

  it("applies a patch as it is, also in a sub-folder and without a last newline", async () => {
    const root = createRepository(workspace, "patch", { "pkg/a.txt": "1\n" });
    const pkg = path.join(root, "pkg");
    // The text holds a command and quotes that a shell would act on, so the patch has to reach git
    // untouched.
    writeFiles(root, { "pkg/a.txt": "$(touch hacked)\n'TWPATCH'\n" });
    // Git rejects a patch whose last line has no newline, and `trimEnd` takes that newline away,
    // so `applyPatch` has to make up for it.
    const patch = (await getFileDiff("a.txt", pkg)).trimEnd();
    // With `cached` only the index changes. The working tree has the new text already, so the
    // change moves from the second column to the first.
    expect(await applyPatch("a.txt", patch, { cached: true }, pkg)).toEqual(ok);
    expect(await changesOf(pkg)).toEqual(["M  a.txt"]);
    // The same patch in reverse takes the change out of the index again and leaves the file as it
    // is.
    expect(await applyPatch("a.txt", patch, { cached: true, reverse: true }, pkg)).toEqual(ok);
    expect(await changesOf(pkg)).toEqual([" M a.txt"]);
  });
});

it("commits, amends and undoes, with any message", async () => {
  const root = createRepository(workspace, "commits", { "a b.txt": "1\n" });
  writeFiles(root, { "a b.txt": "1\n2\n", "new.txt": "1\n" });
  // Backticks, a pipe and `$(here)` would be acted on by a shell. Git itself cuts the tab at the
  // end of the subject, hence the `trimEnd` below.
  const message = "It's `done` | $(here)\t\n\nBody";
  expect(await commitAll(message, root)).toEqual(ok);
  // The log starts with the newest commit, whose only parent must be the first one.
  const [newest, first] = await getLog({}, root);
  expect(newest).toMatchObject({
    subject: "It's `done` | $(here)\t".trimEnd(),
    author: "Ada",
    parents: [first?.sha],
  });
  expect(first).toMatchObject({ parents: [], email: "ada@example.org" });
  expect(newest?.refs).toContain("main");
  expect(await blameFile("a b.txt", root)).toEqual([
    { sha: first?.sha, author: "Ada", date: expect.stringMatching(/^\d{4}-.*Z$/), line: 1, content: "1" },
    { sha: newest?.sha, author: "Ada", date: expect.any(String), line: 2, content: "2" },
  ]);
  expect(await getFileHistory("a b.txt", root)).toHaveLength(2);
  // Nothing is staged here, but a new message alone is reason enough to amend.
  expect(await commitWithOptions("better", { amend: true, signoff: true }, root)).toEqual(ok);
  expect(git(root, "log", "-1", "--format=%B")).toContain("better\n\nSigned-off-by: Ada");
  writeFiles(root, { "a b.txt": "1\n2\n3\n" });
  // An empty message means that the old one stays. Without staged changes nothing would be left to
  // amend, and the edit of the line before isn't staged yet.
  expect(await commitWithOptions("", { amend: true }, root)).toMatchObject({
    output: expect.stringMatching(/^Nothing is staged/),
  });
  git(root, "add", ".");
  expect(await commitWithOptions("", { amend: true }, root)).toEqual(ok);
  // The staged change went in and the subject is still the one from the amend before.
  expect(git(root, "log", "-1", "--format=%s")).toBe("better\n");
  // The commit that the user means to undo, as it stood when they asked.
  const asked = git(root, "rev-parse", "HEAD").trim();
  git(root, "commit", "-q", "--allow-empty", "-m", "an agent's");
  // The newest commit is now another one. The second argument lets the call notice this and
  // refuse, instead of undoing work that wasn't meant.
  expect(await undoLastCommit(root, asked)).toMatchObject({ output: expect.stringMatching(/^Somebody has/) });
  git(root, "reset", "-q", "--soft", asked);
  expect(await undoLastCommit(root, asked)).toEqual(ok);
  // The first commit is the newest again: it has the one-line text and no `new.txt`, for which the
  // answer is null rather than an empty text.
  expect(await readHeadVersion("a b.txt", root)).toBe("1\n");
  expect(await readHeadVersion("new.txt", root)).toBeNull();
  // The only commit left has no parent to go back to.
  expect(await undoLastCommit(root)).toMatchObject({ output: expect.stringMatching(/^There is no commit/) });
});

it("undoes a merge so that the next commit is one again", async () => {
  const root = createRepository(workspace, "undone merge", { "a.txt": "1\n" });
  git(root, "checkout", "-qb", "other");
  writeFiles(root, { "theirs.txt": "1\n" });
  expect(await commitAll("Theirs", root)).toEqual(ok);
  git(root, "checkout", "-q", "main");
  // One that git could also have done without a commit.
  git(root, "merge", "-q", "--no-ff", "other", "-m", "Merge it\n\n# not a comment");
  // Parents, tree and message together tell whether the later commit is the same merge, and not an
  // ordinary commit with the same files.
  const merge = git(root, "log", "-1", "--format=%P %T %B");
  expect(await undoLastCommit(root)).toEqual(ok);
  // Undoing has to bring back the state of a merge under way. Without it the next commit would
  // have one parent and lose the link to `other`.
  expect(await getGitStatus(root)).toMatchObject({ operation: "merge", changes: [{ path: "theirs.txt" }] });
  expect((await continueMerge(root)).ok).toBe(true);
  // The line that starts with # must survive too, although git drops such lines from a message
  // that is edited by hand.
  expect(git(root, "log", "-1", "--format=%P %T %B")).toBe(merge);
  // Undone a second time, the merge must also be one that can be given up, which leaves no changes
  // behind.
  expect(await undoLastCommit(root)).toEqual(ok);
  expect((await abortMerge(root)).ok).toBe(true);
  expect(git(root, "status", "--short")).toBe("");
});

it("commits exactly the named files, and removes no other", async () => {
  const root = createRepository(workspace, "my folder", {
    "kept.txt": "1\n",
    "gone.txt": "1\n",
    "old.txt": "moved\n",
  });
  // A file beside the repository is called `my`. A path to `my folder` that is split at its space
  // would hit it.
  const neighbour = path.join(path.dirname(root), "my");
  writeFileSync(neighbour, "somebody's\n");
  writeFiles(root, { "new/file.txt": "1\n", "kept.txt": "2\n" });
  git(root, "rm", "-q", "gone.txt");
  git(root, "mv", "old.txt", "moved.txt");
  // The mix covers a new folder, a staged removal, a staged rename and a name that isn't UTF-8.
  writeFileSync(Buffer.concat([Buffer.from(`${root}/b`), Buffer.from("\xe4r.txt", "latin1")]), "1\n");
  const { changes } = await getGitStatus(root);
  // `kept.txt` is changed but not named, so it must stay out of the commit.
  const files = await filesOfChanges(
    changes.filter(({ path }) => path !== "kept.txt"),
    root,
  );
  const before = await changesOf(root);
  const hook = path.join(root, ".git/hooks/pre-commit");
  mkdirSync(path.dirname(hook), { recursive: true });
  // The first try is stopped by this hook, whose words have to come back unaltered as the output.
  writeFileSync(hook, "#!/bin/sh\necho not now; exit 1\n", { mode: 0o755 });
  expect(await commitFiles("some", files, root)).toMatchObject({ ok: false, output: "not now\n" });
  // After the refusal the index must be as before, including the removal and the rename that were
  // staged by hand.
  expect(await changesOf(root)).toEqual(before);
  rmSync(hook);
  expect(await commitFiles("some", files, root)).toEqual(ok);
  expect(await changesOf(root)).toEqual([" M kept.txt"]);
  expect(readFileSync(neighbour, "utf8")).toBe("somebody's\n");
  // Neither the failed nor the successful try may leave helper files in the `.git` folder.
  expect(readdirSync(path.join(root, ".git")).filter((name) => name.startsWith("tarnwick"))).toEqual([]);
});

it("runs each hook from its own folder, the last one when nothing is left to be done", async () => {
  // `words` is read in by the hooks below and keeps their first argument in `said`.
  const root = createRepository(workspace, "hooks", { "a.txt": "1\n", ".husky/words": "said=$1\n" });
  git(root, "config", "core.hooksPath", ".husky");
  // Consent has to be there before the commit, since the hooks are programs that the repository
  // brings along.
  trustRoot(root);
  for (const name of ["commit-msg", "post-commit"]) {
    // The hook finds `words` beside itself through `$0`, so it works only when it is started from
    // its real folder. It then notes its argument, the configured hooks folder and the status it
    // sees.
    const text = `. "$(dirname "$0")/words"; { echo "${name} $said"; git config core.hooksPath; git status --short; } >>.git/seen`;
    writeFileSync(path.join(root, ".husky", name), `#!/bin/sh\n${text}\n`, { mode: 0o755 });
  }
  git(root, "add", ".husky");
  git(root, "commit", "-qnm", "Hooks");
  // `-n` skips `commit-msg` but not `post-commit`, so the set-up commit has already written a
  // record that doesn't belong to the test.
  rmSync(path.join(root, ".git/seen"));
  writeFiles(root, { "a.txt": "2\n", "src/b.txt": "new\n" });
  expect(await commitFiles("both", ["../a.txt", "b.txt"], path.join(root, "src"))).toEqual(ok);
  // The path of the message file depends on the machine and on how git was started, so a fixed
  // word takes its place.
  const seen = readFileSync(path.join(root, ".git/seen"), "utf8").replace(
    / \/.*COMMIT_EDITMSG| [.]git.*MSG/,
    " text",
  );
  // `commit-msg` sees both files staged. `post-commit` has no argument and sees no changes any
  // more, so the index must be up to date by the time it runs. Both read the configured folder as
  // `.husky`.
  expect(seen).toBe("commit-msg text\n.husky\nM  a.txt\nA  src/b.txt\npost-commit \n.husky\n");
});

it("asks once before anything changes, and changes nothing without a yes", async () => {
  const root = createRepository(workspace, "strange", { "a.txt": "1\n" });
  git(root, "branch", "other");
  git(root, "remote", "add", "origin", root);
  // Whichever of these programs runs leaves a file called `started`, which is what the test looks
  // for.
  for (const name of ["pre-commit", "post-checkout", "post-index-change", "reference-transaction"])
    writeFiles(root, { [`.git/hooks/${name}`]: "#!/bin/sh\ntouch started\n" });
  chmodSync(path.join(root, ".git/hooks"), 0o755);
  for (const name of readdirSync(path.join(root, ".git/hooks")))
    chmodSync(path.join(root, ".git/hooks", name), 0o755);
  // The filter would run when git reads a file to add it, and the monitor when git looks for
  // changes, so more than the hooks is covered.
  git(root, "config", "filter.x.clean", "touch started; cat");
  git(root, "config", "core.fsmonitor", "touch started; false");
  writeFiles(root, { ".git/info/attributes": "* filter=x\n", "a.txt": "2\n" });
  const asked = refuseTrust();
  const actions = ["add -A", "commit -am x", "checkout other", "stash", "merge other", "fetch", "push"];
  actions.push("rebase other", "tag x", "reset --hard", "pull");
  // The monitor is switched off for the test's own look at the branches and tags, or this command
  // could create the file itself.
  const before = git(root, "-c", "core.fsmonitor=false", "for-each-ref");
  for (const action of actions)
    expect(await runGit(action, root)).toMatchObject({ ok: false, output: expect.stringContaining("trust") });
  // One question for each action: a no isn't remembered as an answer for the next one.
  expect(asked).toEqual(actions.map(() => "strange"));
  expect(await changesOf(root)).toEqual([" M a.txt"]);
  // Checked after the status was read, so this shows that reading it starts none of the programs
  // either.
  expect([
    existsSync(path.join(root, "started")),
    git(root, "-c", "core.fsmonitor=false", "for-each-ref"),
  ]).toEqual([false, before]);

  let times = 0;
  // From here on the answer is yes, and the folder is remembered.
  askForTrustBy(async (folder) => {
    times++;
    trustRoot(folder);
    return true;
  });
  for (const action of actions.slice(0, 4)) await runGit(action, root);
  // Four actions ask once between them, and now the repository's own programs do run.
  expect([times, existsSync(path.join(root, "started"))]).toEqual([1, true]);
});

it("commits no line that somebody writes while the files are read", async () => {
  const names = ["a.txt", "b \\ 'c'\n.txt"];
  const root = createRepository(workspace, "writing", Object.fromEntries(names.map((name) => [name, "1\n"])));
  writeFiles(root, Object.fromEntries(names.map((name) => [name, "2\n"])));
  // `mkdir` succeeds only once, so just the first file that git reads sets off the extra line in
  // `a.txt`. `cat` passes the contents on unchanged each time.
  const once = "if mkdir .git/once 2>/dev/null; then echo half >>a.txt; fi; cat";
  writeFiles(root, { ".git/info/attributes": "*.txt filter=meanwhile\n" });
  git(root, "config", "filter.meanwhile.clean", once);
  trustRoot(root);
  // The hash of the text that the user has seen. It lets the commit notice that a file holds
  // something else by now.
  const hash = createHash("sha256").update("2\n").digest("hex");
  const files = names.map((path) => ({ path, hash }));
  // One file that has changed stops the whole commit, not just its own part.
  expect(await commitFiles("ours", files, root)).toEqual({ ok: false, output: `${CHANGED_MEANWHILE}\n` });
  // With the seen text back in place and `.git/once` used up, the same call goes through.
  writeFiles(root, { "a.txt": "2\n" });
  expect(await commitFiles("ours", files, root)).toEqual(ok);
  expect(await changesOf(root)).toEqual([]);
});

it("keeps what others commit while the files are read", async () => {
  const root = createRepository(workspace, "at once", { "a.txt": "1\n", "b.txt": "1\n" });
  writeFiles(root, { "a.txt": "2\n", "b.txt": "2\n", ".git/info/attributes": "a.txt filter=meanwhile\n" });
  // Runs when git reads the file.
  const commit = "env -u GIT_INDEX_FILE git commit -qm theirs -- b.txt";
  // The inner commit must use the repository's own index and not one handed down in the
  // environment. Its output goes to the error stream because git takes a filter's standard output
  // for the contents of the file.
  const once = `if mkdir .git/once 2>/dev/null; then ${commit}; fi >&2; cat`;
  git(root, "config", "filter.meanwhile.clean", once);
  trustRoot(root);
  expect(await commitFiles("ours", ["a.txt"], root)).toEqual(ok);
  // Both commits must be there, in whichever order they came.
  expect(git(root, "log", "--format=%s", "--name-only", "-2").split(/\n+/)).toEqual(
    expect.arrayContaining(["ours", "a.txt", "theirs", "b.txt"]),
  );
  // A commit built on the state from before the other one would have put `b.txt` back to "1".
  expect(git(root, "show", "HEAD:b.txt")).toBe("2\n");
});

/** Refuses a file that holds the word. */
const refuse = (root: string, word: string) => {
  // `!` turns the result of `grep` round: the hook fails when the word is found and passes when it
  // isn't. It searches the files on disk, not the index.
  writeFiles(root, { ".git/hooks/pre-commit": `#!/bin/sh\n! grep -rq ${word} --include=*.txt .\n` });
  chmodSync(path.join(root, ".git/hooks/pre-commit"), 0o755);
};

it("commits what was repaired after a hook had refused it", async () => {
  const root = createTrustedRepository(workspace, "repaired", { "a.txt": "1\n" });
  refuse(root, "fault");
  writeFiles(root, { "a.txt": "fault\n", "new.txt": "2\n" });
  expect(await commitChanges("First try", await getGitStatus(root), root)).toMatchObject({ ok: false });
  // The new file is untracked again, so the refused try has left nothing staged.
  expect(await changesOf(root)).toEqual([" M a.txt", "?? new.txt"]);
  writeFiles(root, { "a.txt": "right\n" });
  expect(await commitChanges("Second try", await getGitStatus(root), root)).toEqual(ok);
  // Had the first try left its version in the index, "fault" could have been committed here.
  expect(git(root, "show", "HEAD:a.txt")).toBe("right\n");
  expect(await changesOf(root)).toEqual([]);
});

it("takes nothing back that the user has committed in a terminal while a slow hook ran", async () => {
  const root = createTrustedRepository(workspace, "impatient", { "a.txt": "1\n" });
  // The hook stands for the user: it commits what is staged under its own message. `-n` keeps that
  // commit from starting the same hook again.
  const hook = "#!/bin/sh\necho 3 >late.txt\ngit commit -qnm Mine\n";
  writeFiles(root, { ".git/hooks/pre-commit": hook, "a.txt": "2\n", "new.txt": "2\n" });
  chmodSync(path.join(root, ".git/hooks/pre-commit"), 0o755);
  expect(await commitAll("Both", root)).toMatchObject({ ok: false });
  expect(git(root, "log", "-1", "--format=%s")).toBe("Mine\n");
  // Both files are in the user's commit. Putting things back after the failure must not undo it,
  // so just the file that the hook wrote is left over.
  expect(await changesOf(root)).toEqual(["?? late.txt"]);
});

it("goes back to where it was when the commit on a new branch is refused", async () => {
  const root = createTrustedRepository(workspace, "refused", { "a.txt": "1\n" });
  refuse(root, "fault");
  writeFiles(root, { "a.txt": "fault\n" });
  // Once from a branch and once from a detached commit, where there is no branch name to return
  // to.
  for (const place of [["main"], ["--detach"]]) {
    git(root, "checkout", "-q", ...place);
    // The decorated log would show a leftover `try` branch, and the status tells which branch is
    // checked out and what is staged.
    const before = [git(root, "log", "--decorate"), git(root, "status")];
    expect(await branchCommitPush("try", "Try", await getGitStatus(root), root)).toMatchObject({ ok: false });
    expect([git(root, "log", "--decorate"), git(root, "status")]).toEqual(before);
  }
});

it("pushes a new branch under its own name, whatever the user's branches follow", async () => {
  const root = createRepository(workspace, "followers", { "a.txt": "1\n" });
  const server = path.join(workspace.folder, "followed.git");
  git(workspace.folder, "clone", "-q", "--bare", root, server);
  git(root, "remote", "add", "origin", server);
  // Only after a fetch is there an `origin/main` that the next line can follow.
  git(root, "fetch", "-q");
  git(root, "branch", "-q", "--set-upstream-to=origin/main");
  // With these two settings a new branch takes over what `main` follows and a plain push goes
  // there, so `topic` would land on the server's `main`.
  git(root, "config", "--global", "branch.autoSetupMerge", "inherit");
  git(root, "config", "--global", "push.default", "upstream");
  writeFiles(root, { "a.txt": "2\n" });
  expect(await branchCommitPush("topic", "Two", await getGitStatus(root), root)).toMatchObject({ ok: true });
  // These settings hold for other repositories too, so the tests that follow must not find them.
  git(root, "config", "--global", "--unset", "branch.autoSetupMerge");
  git(root, "config", "--global", "--unset", "push.default");
  // The server has to know `topic`, one commit ahead of its `main`.
  expect(git(server, "log", "--format=%s", "main..topic")).toBe("Two\n");
});

it.each(["post-commit", "pre-push"])(
  "pushes a task's branch alone, though the user switches to another at %s",
  async (when) => {
    const root = createTrustedRepository(workspace, `switching ${when}`, { "a.txt": "1\n" });
    const server = path.join(workspace.folder, `switching ${when}.git`);
    git(workspace.folder, "clone", "-q", "--bare", root, server);
    git(root, "remote", "add", "origin", server);
    git(root, "push", "-qu", "origin", "main");
    // This commit on `main` isn't on the server, so `main` and `origin/main` differ when the
    // switch happens.
    git(root, "commit", "-q", "--allow-empty", "-m", "kept here");
    const hook = path.join(root, ".git/hooks", when);
    // The switch comes after the commit but before the push, or in the middle of the push.
    // Whatever relies on the current branch from then on would act on `main`.
    writeFileSync(hook, "#!/bin/sh\ngit switch -q main\n", { mode: 0o755 });
    writeFiles(root, { "a.txt": "2\n" });
    expect(await branchCommitPush("topic", "Two", await getGitStatus(root), root)).toMatchObject({
      ok: true,
    });
    // The user's switch is respected: nothing goes back to `topic`.
    expect(git(root, "branch", "--show-current")).toBe("main\n");
    expect(git(server, "log", "-1", "--format=%s", "topic")).toBe("Two\n");
    const followed = git(root, "for-each-ref", "--format=%(refname:short) %(upstream:short)", "refs/heads");
    // `topic` has to be set to follow its own copy by name. Doing that for the current branch
    // would have changed `main`.
    expect(followed).toBe("main origin/main\ntopic origin/topic\n");
  },
);

it("gives a pull request's commit a branch of its own, where it would go into itself", async () => {
  const root = createRepository(workspace, "own branch", { "a.txt": "1\n" });
  const commit = async (text: string) => {
    writeFiles(root, { "a.txt": text });
    return commitForPullRequest("idea", text, await getGitStatus(root), root);
  };
  // The first commit starts on `main`, so a branch is made for it and a pull request can be
  // opened.
  expect(await commit("one")).toMatchObject({ ok: true, openPr: true, note: "Committed on idea." });
  // By now `idea` is checked out, so the second commit simply joins it and the note names no
  // branch.
  expect(await commit("two")).toMatchObject({ ok: true, note: "Committed." });
  expect(git(root, "log", "--format=%s", "main..idea")).toBe("two\none\n");
});

it("commits no file in conflict", async () => {
  const root = createRepository(workspace, "conflict", { "a.txt": "1\n" });
  writeFiles(root, { "a.txt": "stashed\n" });
  expect(await stashPush("", false, root)).toEqual(ok);
  writeFiles(root, { "a.txt": "committed\n" });
  expect(await commitFiles("other", ["a.txt"], root)).toEqual(ok);
  // The stash and the commit change the same line, so the pop ends in a conflict.
  await popStash(undefined, root);
  expect(await changesOf(root)).toEqual(["UU a.txt"]);
  expect(await commitFiles("both", ["a.txt"], root)).toMatchObject({ ok: false });
  // `commitChanges` sees the conflict in the status it is given and answers with the fixed note.
  expect(await commitChanges("both", await getGitStatus(root), root)).toEqual({
    ok: false,
    note: IN_CONFLICT,
  });
  // `git add` marks the conflict as settled, whatever the file holds, and the same call is
  // accepted from then on.
  git(root, "add", "a.txt");
  expect(await commitFiles("both", ["a.txt"], root)).toEqual(ok);
});

it("gives each task a branch of its own, with the next free name where that is taken", async () => {
  const root = createRepository(workspace, "names", { "a.txt": "a\n" });
  // `thread` tells which task is committing; without it the commit is the user's own.
  const commit = async (text: string, thread?: string, wanted = "varo/form") => {
    writeFiles(root, { "a.txt": text });
    const { ok, note } = await branchCommitPush(
      wanted,
      text,
      await getGitStatus(root),
      root,
      undefined,
      thread,
    );
    // The branch is read from the note: " on varo/form. " gives "varo/form". A failure returns the
    // whole note, so that the reason shows in the test's report.
    return ok ? / on (.+?)\. /.exec(note)?.[1] : note;
  };
  expect(await commit("one", "a")).toBe("varo/form");
  git(root, "checkout", "-q", "main");
  git(root, "merge", "-q", "varo/form");
  // The task starts from `main` again, and its old branch still exists, so the name is counted up.
  expect(await commit("two", "a")).toBe("varo/form-2");
  // The task is still on its own branch, so it stays there although another name is wanted.
  expect(await commit("its next commit", "a", "varo/renamed")).toBe("varo/form-2");
  // Words without Latin letters, say, give all tasks one name.
  expect(await commit("another task", "b")).toBe("varo/form-3");
  git(root, "branch", "-m", "login");
  // The tie between task and branch has to survive a rename by the user.
  expect(await commit("its next commit under another name", "b")).toBe("login");
  // This commit belongs to no task, so it doesn't join the branch `login` but gets a new one.
  expect(await commit("the user's", undefined, "login")).toBe("login-2");
  // `login` and `login-2` count as taken whatever their case, since some file systems can't keep
  // two such names apart.
  expect(await commit("in another case", undefined, "Login")).toBe("Login-3");
  // Git can't have `login/form` beside a branch `login`, because one name can't be both a file and
  // a folder. The slash becomes a dash.
  expect(await commit("in a folder that can't be", undefined, "login/form")).toBe("login-form");
  // The same from the other side: `varo` is already the folder of other branches.
  expect(await commit("a folder of others", undefined, "varo")).toBe("varo-2");
});

it("pushes a task's branch under the next free name where others have pushed one that isn't known here", async () => {
  const root = createRepository(workspace, "ours", { "a.txt": "a\n" });
  const [server, other] = ["server.git", "theirs"].map((name) => path.join(workspace.folder, name));
  git(workspace.folder, "clone", "-q", "--bare", root, server ?? "");
  git(root, "remote", "add", "origin", server ?? "");
  git(workspace.folder, "clone", "-q", server ?? "", other ?? "");
  git(other ?? "", "checkout", "-qb", "varo/form");
  git(other ?? "", "commit", "-q", "--allow-empty", "-m", "theirs");
  // Pushed after the server was cloned from here and never fetched, so the taken name comes to
  // light only when pushing.
  git(other ?? "", "push", "-q", "origin", "varo/form");
  const commit = async (text: string) => {
    writeFiles(root, { "a.txt": text });
    return branchCommitPush("varo/form", text, await getGitStatus(root), root, undefined, "thread");
  };
  // The first round has to move on to the next name, and the second has to stay with it.
  for (const text of ["ours", "ours, later"]) {
    expect(await commit(text)).toEqual({ ok: true, note: "On varo/form-2 · pushed." });
    expect(git(server ?? "", "log", "-1", "--format=%s", "varo/form-2")).toBe(`${text}\n`);
  }
  // The branch of the others must not be overwritten.
  expect(git(server ?? "", "log", "-1", "--format=%s", "varo/form")).toBe("theirs\n");
  // The first choice of name must not stay behind here as a second branch.
  expect(git(root, "branch", "--list", "varo/*").trim()).toBe("* varo/form-2");
});

it("says in English why a branch isn't deleted", async () => {
  const root = createRepository(workspace, "languages", { "a.txt": "1\n" });
  git(root, "checkout", "-qb", "work");
  git(root, "commit", "-q", "--allow-empty", "-m", "more");
  git(root, "checkout", "-q", "main");
  // Asks for German messages, which git would follow where it has them.
  vi.stubEnv("LANGUAGE", "de").stubEnv("LC_ALL", "C.UTF-8");
  const { ok, output } = await deleteBranch("work", false, root);
  // Put back before the check, so that a failure there doesn't carry the language into other
  // tests.
  vi.unstubAllEnvs();
  expect([ok, output]).toEqual([false, expect.stringContaining("not fully merged")]);
});

it("refuses to commit the whole home folder", async () => {
  const home = path.join(workspace.folder, "home");
  git(home, "init", "-q");
  // `refused` sets this apart from a commit that git itself turned down, and the output names the
  // folder so that the user can see why.
  expect(await commitAll("everything", home)).toEqual({
    ok: false,
    refused: true,
    output: expect.stringContaining(`this repo's root is ${home}`),
  });
});

it("shows a conflict's three versions and takes one side", async () => {
  const root = createRepository(workspace, "conflict", { "pkg/der text.txt": "base\n" });
  git(root, "checkout", "-qb", "other");
  writeFiles(root, { "pkg/der text.txt": "theirs\n" });
  git(root, "commit", "-qam", "theirs");
  // Compared with `main` while `other` is checked out. The `s` flag lets the pattern reach across
  // the lines of the diff.
  expect(await getBranchDiff(root)).toMatchObject({
    branch: "other",
    base: "main",
    stat: expect.stringContaining("1 file changed"),
    diff: expect.stringMatching(/^diff --git.*\+theirs/s),
  });
  git(root, "checkout", "-q", "main");
  writeFiles(root, { "pkg/der text.txt": "ours\n" });
  git(root, "commit", "-qam", "ours");
  // A merge that stops in a conflict counts as a failure, so the helper throws, and the conflict
  // stays for the steps below.
  expect(() => git(root, "merge", "other")).toThrow();
  const pkg = path.join(root, "pkg");
  // Paths are relative to the folder that is passed in, so `pkg/` is missing from the name.
  const [file = ""] = await listConflictedFiles(pkg);
  expect(file).toBe("der text.txt");
  // "Ours" is `main`, where the merge was started, and "theirs" is the branch that comes in. Git's
  // markers are seven characters long unless told otherwise.
  expect(await getConflictVersions(file, pkg)).toEqual({
    base: "base\n",
    ours: "ours\n",
    theirs: "theirs\n",
    markSize: 7,
  });
  expect(await resolveConflictWithSide(file, "theirs", pkg)).toEqual(ok);
  // Taking a side has to settle the conflict in the index as well as write the file.
  expect(await listConflictedFiles(pkg)).toEqual([]);
  expect(readFileSync(path.join(pkg, file), "utf8")).toBe("theirs\n");
});

it("keeps ignore rules whole", async () => {
  const root = createRepository(workspace, "ignore", {});
  expect(await hasGitignore(root)).toBe(false);
  expect(await createGitignore(root)).toEqual(ok);
  // An existing file is left alone, since its rules would be lost otherwise.
  expect(await createGitignore(root)).toEqual({ ok: false, output: ".gitignore already exists." });
  // There is no newline at the end, so a rule that is simply added would give ".envdist" and break
  // both.
  writeFiles(root, { ".gitignore": ".env" });
  for (const rule of ["dist", "it's *"]) expect(await appendToGitignore(rule, root)).toEqual(ok);
  expect(readFileSync(path.join(root, ".gitignore"), "utf8")).toBe(".env\ndist\nit's *\n");
  writeFiles(root, { "packages/app/a.txt": "1\n", "packages/new.txt": "1\n" });
  // A rule can't point upwards with `..`, so it goes into the `.gitignore` of the folder that it
  // leads to, without the `../`.
  expect(await appendToGitignore("../new.txt", path.join(root, "packages/app"))).toEqual(ok);
  expect(readFileSync(path.join(root, "packages/.gitignore"), "utf8")).toBe("new.txt\n");
  // Whole parts of a path are compared: `dist` counts as a folder of its own, but not as the start
  // of `distance`.
  expect(hasNoisyPaths(["src/a.ts", "web/dist/"])).toBe(true);
  expect(hasNoisyPaths(["src/a.ts", "distance"])).toBe(false);
});

it("drops the stash that was meant, wherever it stands by now", async () => {
  const root = createRepository(workspace, "moved-stash", { "a.txt": "1\n" });
  const stash = async (name: string) => {
    writeFiles(root, { "a.txt": `${name}\n` });
    await stashPush(name, false, root);
  };
  await stash("meant");
  // It is `stash@{0}` now and becomes `stash@{1}` with the next stash. Only the id keeps meaning
  // the same one.
  const [meant] = await listStashes(root);
  await stash("newer");
  expect(await dropStash(meant?.id, root)).toEqual(ok);
  expect((await listStashes(root)).map(({ message }) => message)).toEqual(["newer"]);
  // The id is gone, so the call must fail instead of dropping whatever has moved into its place.
  expect(await dropStash(meant?.id, root)).toMatchObject({ ok: false });
  expect(await listStashes(root)).toHaveLength(1);
});

it("stashes and tags", async () => {
  const root = createRepository(workspace, "stashes", { "a.txt": "1\n" });
  writeFiles(root, { "a.txt": "2\n", "new.txt": "1\n" });
  // The pipe and the colon also separate parts of the lines that stashes are read from, so the
  // message must not be cut at them.
  expect(await stashPush("fix a|b: c", true, root)).toEqual(ok);
  expect(await listStashes(root)).toEqual([
    { index: 0, ref: "stash@{0}", branch: "main", message: "fix a|b: c", id: expect.any(String) },
  ]);
  // A stash is made of commits as well, and these must not turn up in the log.
  expect(await getLog({}, root)).toHaveLength(1);
  expect(await popStash(undefined, root)).toEqual(ok);
  expect(await changesOf(root)).toEqual([" M a.txt", "?? new.txt"]);
  // With a branch of the same name, git shortens the tag to `tags/v1`; the list must still say
  // `v1`.
  git(root, "branch", "v1");
  expect(await createTag("v1", "One | two", "HEAD", root)).toEqual(ok);
  expect(await listTags(root)).toEqual([{ name: "v1", subject: "One | two" }]);
  expect(await deleteTag("v1", root)).toEqual(ok);
});

// Three forms of a stash's text: with a message, without one, where git puts in the commit's short
// hash and subject, and one made by hand that names no branch. Only the first pipe separates, so
// "fix a|b" stays whole.
it.each([
  [
    "1a2b stash@{2}|On main: fix a|b",
    { index: 2, ref: "stash@{2}", branch: "main", message: "fix a|b", id: "1a2b" },
  ],
  [
    "1a2b stash@{0}|WIP on main: 1a2b first",
    { index: 0, ref: "stash@{0}", branch: "main", message: "1a2b first", id: "1a2b" },
  ],
  ["1a2b stash@{0}|by hand", { index: 0, ref: "stash@{0}", branch: "", message: "by hand", id: "1a2b" }],
])("reads the stash %s", (line, entry) => {
  expect(parseStashes(line)).toEqual([entry]);
});
