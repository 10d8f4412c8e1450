/*
 * Checks what the app tells about a repository's state, from git's real output down to single
 * lines of it. The larger group builds repositories in one shared workspace, each under its own
 * name, changes them and compares the status, the counts per file and the split into staged and
 * unstaged. The tables at the end give header lines and status codes straight to the parser, with
 * no repository at all. Several expected values depend on the order of edits and "git add", since
 * what comes after the add shows up as unstaged.
 */
import { existsSync, mkdirSync, renameSync, rmSync, symlinkSync } from "node:fs";
import path from "node:path";
import { describe, expect, it } from "vitest";
import { createRepository, git, writeFiles } from "../testing/localService.ts";
import { openTestWorkspace } from "../testing/workspace.ts";
import { trustRoot } from "../workspace/folderTrust.ts";
import { getGitStatus, getNumstat, getPartCounts } from "./status.ts";
import { parseStatus, parseStatusCode } from "./statusParser.ts";

const workspace = await openTestWorkspace();

const counted = (additions: number, deletions = 0) => ({ additions, deletions });

describe("getGitStatus", () => {
  it("shows changes without the programs that a repository names, until the user trusts it", async () => {
    const root = createRepository(workspace, "strange", { "a.txt": "1\n" });
    // Git starts this program when it looks for changes. It leaves a file as a trace, then fails,
    // so that git has to compare the files itself.
    git(root, "config", "core.fsmonitor", "touch started; false");
    writeFiles(root, { "a.txt": "2\n" });
    expect((await getGitStatus(root)).changes).toHaveLength(1);
    expect(existsSync(path.join(root, "started"))).toBe(false);
    trustRoot(root);
    await getGitStatus(root);
    expect(existsSync(path.join(root, "started"))).toBe(true);
  });

  it("names and counts every kind of change, whatever the files are called", async () => {
    const root = createRepository(workspace, "names", {
      "mein brief.md": "1\n2\n",
      "src/a/x.ts": "1\n2\n3\n4\n5\n",
      "a -> b": "1\n",
      "gone.txt": "1\n",
    });
    mkdirSync(path.join(root, "src/b"));
    renameSync(path.join(root, "src/a/x.ts"), path.join(root, "src/b/é x.ts"));
    // Only the rename is staged here. The deletion and the edits below come later, so gone.txt is
    // " D", and the renamed file is "RM": renamed in the index, changed in the work tree.
    git(root, "add", "-A");
    rmSync(path.join(root, "gone.txt"));
    writeFiles(root, {
      "mein brief.md": "1\n2\n3\n",
      "a -> b": "1\n2\n",
      "src/b/é x.ts": "1\n2\n3\n4\n5\n6\n",
      "it's new.txt": "1\n2\nno newline",
      'say "hi"\\n.txt': "1\n",
      "über.txt": "1\n",
      "umlaut.txt": "ü\n",
      "empty.txt": "",
      "binary.bin": new Uint8Array([0, 1, 2, 10]),
      "large.txt": "line\n".repeat(60_000),
      "folder/inner.txt": "1\n",
    });
    symlinkSync("nowhere", path.join(root, "broken link"));
    // This setting hides untracked files from a plain "git status". They are expected all the
    // same, so the look must not depend on it.
    git(root, "config", "status.showUntrackedFiles", "no");

    const status = await getGitStatus(root);
    const byPath = Object.fromEntries(status.changes.map(({ path: name, ...change }) => [name, change]));
    // A tracked name that itself holds " -> " stands in quotes, which keeps it apart from a
    // rename. A last line without a newline counts, so "it's new.txt" has 3. The binary file and
    // the one of 300,000 bytes count 0, and an untracked folder is one entry without counts.
    expect(byPath).toEqual({
      '"a -> b"': { status: " M", ...counted(1) },
      "gone.txt": { status: " D", ...counted(0, 1) },
      "mein brief.md": { status: " M", ...counted(1) },
      "src/a/x.ts -> src/b/é x.ts": { status: "RM", ...counted(1) },
      "it's new.txt": { status: "??", ...counted(3) },
      'say "hi"\\n.txt': { status: "??", ...counted(1) },
      "über.txt": { status: "??", ...counted(1) },
      "umlaut.txt": { status: "??", ...counted(0) },
      "empty.txt": { status: "??", ...counted(0) },
      "binary.bin": { status: "??", ...counted(0) },
      "large.txt": { status: "??", ...counted(0) },
      "broken link": { status: "??", ...counted(0) },
      "folder/": { status: "??" },
    });
    // The three edited files add 1 each and the new ones 3, 1 and 1, which makes 8. The one
    // deletion is the line of gone.txt.
    expect(status).toMatchObject({
      branch: "main",
      isRepo: true,
      additions: 8,
      deletions: 1,
      operation: null,
    });
  });

  it("names files from an opened sub-folder", async () => {
    const root = createRepository(workspace, "mono", { "packages/app/a.ts": "1\n", "packages/b.ts": "1\n" });
    writeFiles(root, { "packages/app/a.ts": "1\n2\n", "packages/b.ts": "", "packages/app/new.ts": "1\n" });
    // Changes outside the opened folder are listed too, with paths that lead up from it.
    const status = await getGitStatus(path.join(root, "packages/app"));
    expect(status.changes).toEqual([
      { status: " M", path: "a.ts", ...counted(1) },
      { status: " M", path: "../b.ts", ...counted(0, 1) },
      { status: "??", path: "new.ts", ...counted(1) },
    ]);
    // The new file is missing here: these counts cover tracked files only.
    expect(await getNumstat(path.join(root, "packages/app"))).toEqual({
      "a.ts": counted(1),
      "../b.ts": counted(0, 1),
    });
  });

  it("tells what is staged of a file and what isn't", async () => {
    const root = createRepository(workspace, "parts", { "pkg/a b.txt": "1\n2\n3\n", "old.txt": "4\n5\n" });
    writeFiles(root, { "pkg/a b.txt": "one\ntwo\n3\n" });
    git(root, "mv", "old.txt", "pkg/new.txt");
    git(root, "add", "-A");
    // The index already holds "one", "two", "3", so only the added "4" is unstaged, while the
    // staged part is 2 lines for 2. The moved file was staged unchanged, hence 0, and gains its
    // line only now.
    writeFiles(root, { "pkg/a b.txt": "one\ntwo\n3\n4\n", "pkg/new.txt": "4\n5\n6\n" });
    // A rename is asked for by both names, but its counts are found under the new one.
    expect(await getPartCounts(["a b.txt", "../old.txt -> new.txt"], path.join(root, "pkg"))).toEqual({
      staged: { "a b.txt": counted(2, 2), "new.txt": counted(0) },
      unstaged: { "a b.txt": counted(1), "new.txt": counted(1) },
    });
  });

  it("counts every one of many changed files", async () => {
    const names = Array.from({ length: 130 }, (_, n) => `pkg/f${n}.txt`);
    const root = createRepository(
      workspace,
      "changed",
      Object.fromEntries(names.map((name) => [name, "1\n"])),
    );
    // The empty file is there to make the sub-folder exist. It adds no line, so the sum stays 130,
    // though all the changed files lie outside the opened folder.
    writeFiles(root, { ...Object.fromEntries(names.map((name) => [name, "1\n2\n"])), "pkg/sub/a.txt": "" });
    expect(await getGitStatus(path.join(root, "pkg/sub"))).toMatchObject({ additions: 130, deletions: 0 });
  });

  it("counts the first 300 untracked files", async () => {
    const root = createRepository(workspace, "many", {});
    // Numbers from 1000 to 1300 have the same width, so the order by name is the order by number,
    // and f1300.txt comes last.
    writeFiles(root, Object.fromEntries(Array.from({ length: 301 }, (_, n) => [`f${1000 + n}.txt`, "1\n"])));
    const { changes, additions } = await getGitStatus(root);
    // All 301 files are listed, but the last one lies beyond the limit and carries no counts, so
    // the sum is 300.
    expect({ files: changes.length, additions, last: changes.at(-1) }).toEqual({
      files: 301,
      additions: 300,
      last: { status: "??", path: "f1300.txt" },
    });
  });

  it("knows the upstream, and the operation that a conflict left behind", async () => {
    const origin = createRepository(workspace, "origin", { "a.txt": "1\n" });
    const root = path.join(workspace.folder, "clone");
    git(workspace.folder, "clone", "-q", origin, root);
    writeFiles(origin, { "a.txt": "theirs\n" });
    git(origin, "commit", "-qam", "theirs");
    writeFiles(root, { "a.txt": "ours\n" });
    git(root, "commit", "-qam", "ours");
    // Ahead and behind are told from the clone's own record of the remote branch. Without a fetch
    // it wouldn't know of the other commit, and behind would be 0.
    git(root, "fetch", "-q");
    expect(await getGitStatus(root)).toMatchObject({
      branch: "main",
      upstream: "origin/main",
      ahead: 1,
      behind: 1,
    });
    // Both sides changed the same line, so each of these commands stops in a conflict. The abort
    // brings back the clean branch that the next one starts from.
    for (const [operation, start, stop] of [
      ["merge", "merge origin/main", "merge --abort"],
      ["rebase", "rebase origin/main", "rebase --abort"],
      ["cherry-pick", "cherry-pick origin/main", "cherry-pick --abort"],
    ] as const) {
      expect(() => git(root, ...start.split(" "))).toThrow();
      expect(await getGitStatus(root)).toMatchObject({ operation, hasConflicts: true });
      git(root, ...stop.split(" "));
    }
  });

  it("tells submodules and worktrees from plain folders", async () => {
    const library = createRepository(workspace, "library", { "lib.txt": "1\n" });
    const root = createRepository(workspace, "superproject", {});
    // What isn't committed in a submodule can only be told with that one's own settings.
    trustRoot(root);
    git(root, "submodule", "--quiet", "add", library, "lib");
    git(root, "commit", "-qm", "library");
    writeFiles(root, { "lib/lib.txt": "2\n" });
    // For the outer repository the submodule is a single entry, with no lines to count. Opened by
    // itself, it tells of its changed file.
    expect((await getGitStatus(root)).changes).toEqual([{ status: " M", path: "lib", ...counted(0) }]);
    expect((await getGitStatus(path.join(root, "lib"))).changes).toEqual([
      { status: " M", path: "lib.txt", ...counted(1, 1) },
    ]);
  });

  it("takes a stray, empty repository in the home folder for none", async () => {
    const home = path.join(workspace.folder, "home");
    expect(await getGitStatus(home)).toMatchObject({ isRepo: false, changes: [] });
    // A repository without any commit or file is still reported as none. The first commit turns it
    // into one, even though that commit is empty.
    git(home, "init", "-q");
    expect(await getGitStatus(home)).toMatchObject({ isRepo: false, changes: [] });
    git(home, "commit", "-q", "--allow-empty", "-m", "mine");
    expect(await getGitStatus(home)).toMatchObject({ isRepo: true, branch: "main" });
  });
});

// An upstream that is gone is reported as an empty name, and a leading "remotes/" is dropped. A
// detached HEAD has "HEAD" for its branch.
it.each([
  [
    "main...origin/main [ahead 2, behind 1]",
    { branch: "main", upstream: "origin/main", ahead: 2, behind: 1 },
  ],
  ["No commits yet on dev", { branch: "dev", upstream: "", ahead: 0, behind: 0, isUnborn: true }],
  ["No commits yet on dev...origin/dev [gone]", { branch: "dev", upstream: "", isUnborn: true }],
  ["HEAD (no branch)", { branch: "HEAD", upstream: "" }],
  ["main...remotes/origin/main [ahead 1]", { branch: "main", upstream: "origin/main", ahead: 1 }],
  ["work...origin/work [gone]", { branch: "work", upstream: "", isGone: true }],
])("reads the branch header %s", (header, expected) => {
  // The warning that follows the header must not be taken for a changed file.
  expect(parseStatus(`## ${header}\nwarning: could not open directory 'x/'`, {}, null)).toMatchObject({
    ...expected,
    changes: [],
  });
});

// AA and DD are conflicts without a U in them, so a search for that letter alone would miss them.
it.each(["UU", "AA", "DD", "AU", "UD"])("takes %s for a conflict", (code) => {
  expect(parseStatus(`${code} a.txt`, {}, null).hasConflicts).toBe(true);
});

// The first character stands for the index, the second for the work tree, so AM is both staged and
// unstaged. "??" is the exception: nothing of it is staged.
it.each([
  ["??", { untracked: true, staged: false, unstaged: true }],
  ["M ", { untracked: false, staged: true, unstaged: false }],
  ["AM", { untracked: false, staged: true, unstaged: true }],
])("reads the status code %s", (code, flags) => {
  expect(parseStatusCode(code)).toEqual(flags);
});
