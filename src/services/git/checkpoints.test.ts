/*
 * Runs checkpoints, restores and the undoing of single files against real git repositories, and
 * compares what is on disk and what git reports before and after. Most tests take the same path:
 * prepare a tree, record it, spoil it as an agent would, bring it back, then look at texts,
 * status, rights or dates. The tests share one workspace, but each makes repositories of its own
 * in it, since many of them run at the same time. A checkpoint has to be made before the spoiling,
 * and a clean tree without a title gives null instead of one.
 */
import {
  chmodSync,
  existsSync,
  lstatSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
} from "node:fs";
import path from "node:path";
import { describe, expect, it } from "vitest";
import { createRepository, git, writeFiles } from "../testing/localService.ts";
import { openTestWorkspace } from "../testing/workspace.ts";
import { checkpointRef, createCheckpoint, deleteCheckpoint, restoreCheckpoint } from "./checkpoints.ts";
import { revertFileToSnapshot } from "./snapshots.ts";
import { popStash, stashPush } from "./stashes.ts";
import { createAgentWorktree } from "./worktrees.ts";

const workspace = await openTestWorkspace();
/**
 * Numbers the repositories' folders. It is counted up before anything is awaited, so tests that
 * run side by side don't get the same folder.
 */
let count = 0;

/**
 * The names are part of the test: a space, an apostrophe and a letter beyond ASCII have to survive
 * both the shell and git's quoting, and one file lies in a sub-folder.
 */
const COMMITTED = { "a.txt": "a\n", "mein brief.md": "brief\n", "é's.txt": "e\n", "pkg/b.txt": "b\n" };
const repository = (files: Record<string, string> = COMMITTED) =>
  createRepository(workspace, `checkpoints${count++}`, files);

/** Every file of the work tree with its text, and what git says of it. */
function stateOf(root: string) {
  const files: Record<string, string> = {};
  for (const entry of readdirSync(root, { recursive: true, withFileTypes: true })) {
    const file = path.join(entry.parentPath, entry.name);
    const name = path.relative(root, file);
    // Folders and links are no files here and so don't show up in the result; tests that are about
    // links look at them with lstat instead.
    if (entry.isFile() && !name.startsWith(".git/")) files[name] = readFileSync(file, "utf8");
  }
  // Without this setting git prints "é" as escaped bytes in quotes. In the output the first column
  // is the index and the second the work tree: " M" is edited, "M " is staged.
  return { files, status: git(root, "-c", "core.quotePath=false", "status", "--porcelain") };
}

/** The user's own work before the agent starts. */
const dirty = {
  "a clean tree": () => {},
  "edited, staged, deleted, new and untracked files": (root: string) => {
    writeFiles(root, { "a.txt": "a edited\n", "mein brief.md": "staged\n", "new.txt": "new\n" });
    git(root, "add", "mein brief.md", "new.txt");
    // "mein brief.md" now has three texts: "brief" in the commit, "staged" in the index, "staged,
    // then edited" on disk. The checkpoint needs its second parent to keep the middle one.
    writeFiles(root, { "mein brief.md": "staged, then edited\n", "notes/[1] über.md": "notes\n" });
    rmSync(path.join(root, "é's.txt"));
  },
  "a merge with conflicts": (root: string) => {
    git(root, "checkout", "-q", "-b", "other");
    writeFiles(root, { "a.txt": "theirs\n" });
    git(root, "commit", "-qam", "theirs");
    git(root, "checkout", "-q", "main");
    writeFiles(root, { "a.txt": "ours\n" });
    git(root, "commit", "-qam", "ours");
    // The failure is what this needs: both sides changed the one line of a.txt, so git stops and
    // leaves the conflict in the index. No tree can be written from such an index, and the
    // checkpoint then counts nothing as staged.
    expect(() => git(root, "merge", "other")).toThrow();
  },
};

/**
 * Covers what a restore must reverse: a tracked file edited, a deleted one made again, untracked
 * notes overwritten, a new file, and a tracked file removed. Where the notes didn't exist before,
 * the agent is the one who makes them.
 */
const agentWork = (root: string) => {
  writeFiles(root, {
    "a.txt": "agent\n",
    "é's.txt": "agent\n",
    "notes/[1] über.md": "agent overwrote the notes\n",
    "made by the agent.txt": "agent\n",
  });
  rmSync(path.join(root, "pkg/b.txt"));
};

// Three preparations, each with and without a commit by the agent, make six runs. The prepared
// state is what has to come back, not the last commit.
describe.concurrent.each(Object.entries(dirty))("after %s", (_name, prepare) => {
  it.each([false, true])("brings back every file exactly (agent commits: %s)", async (commits) => {
    const root = repository();
    prepare(root);
    const before = stateOf(root);
    const checkpoint = await createCheckpoint("s1/t0 x", root);
    // Recording must not be noticed: the script works on a copy of the index, so neither the files
    // nor what is staged may differ afterwards.
    expect(stateOf(root)).toEqual(before);
    // A clean tree gives no checkpoint, so the commit itself stands in. It has to be read before
    // the agent works, because the agent's commit moves HEAD.
    const ref = checkpoint?.ref ?? git(root, "rev-parse", "HEAD").trim();
    agentWork(root);
    if (commits) {
      git(root, "add", "-A");
      git(root, "commit", "-qm", "agent");
    }

    // With commits, "add -A" and the commit have ended the merge, so that run goes on to the
    // restore below. Without them the merge is still open, and both ways back must refuse and
    // change nothing.
    if (!commits && _name === "a merge with conflicts") {
      // The conflict would pass for resolved.
      const present = stateOf(root);
      const refusal = { ok: false, output: expect.stringContaining("merge is under way") };
      expect(await restoreCheckpoint(ref, root)).toMatchObject(refusal);
      expect(await revertFileToSnapshot("a.txt", false, root, ref)).toMatchObject(refusal);
      expect(stateOf(root)).toEqual(present);
      return;
    }
    expect(await restoreCheckpoint(ref, root)).toMatchObject({ ok: true });
    // A restore leaves files that git doesn't know, so the agent's own file needs this second
    // step. Where the agent has committed, the restore has removed it already, and the call must
    // succeed all the same.
    expect(await revertFileToSnapshot("made by the agent.txt", true, root, ref)).toMatchObject({ ok: true });
    const after = stateOf(root);
    // After a clean tree or a conflict, the notes are the agent's and, if uncommitted, untracked:
    // the restore lets them stay. Where they are gone already, this deletes nothing.
    if (!before.files["notes/[1] über.md"]) delete after.files["notes/[1] über.md"];
    expect(after.files).toEqual(before.files);
    // The exact status can be compared only while HEAD is where it was; after the agent's commit
    // the same files differ from another commit.
    if (!commits && _name.startsWith("edited")) expect(after.status).toBe(before.status);
    // Staged changes would go into the next commit unasked.
    if (commits && !_name.startsWith("edited")) expect(after.status).not.toMatch(/^[^ ?]/m);
  });
});

describe.concurrent("checkpoints", () => {
  it("makes none of a clean tree, and a ref with a safe name otherwise", async () => {
    const root = repository();
    expect(await createCheckpoint("s1/t0 x", root)).toBeNull();
    expect(git(root, "for-each-ref", "refs/tarnwick")).toBe("");
    writeFiles(root, { "a.txt": "edited\n" });
    // The id goes through checkpointRef, which turns whatever is not a letter, digit, dot,
    // underscore or hyphen into "_": "s1/t0 x" becomes "s1_t0_x".
    const checkpoint = await createCheckpoint("s1/t0 x", root);
    expect(checkpoint?.ref).toBe("refs/tarnwick/checkpoints/s1_t0_x");
    expect(git(root, "rev-parse", "refs/tarnwick/checkpoints/s1_t0_x").trim()).toBe(checkpoint?.sha);
    await deleteCheckpoint("s1/t0 x", root);
    expect(git(root, "for-each-ref", "refs/tarnwick")).toBe("");
  });

  it("leaves the rest of the repository alone when a sub-folder is open", async () => {
    const root = repository({ "pkg/b.txt": "b\n", "other/c.txt": "c\n" });
    const pkg = path.join(root, "pkg");
    writeFiles(root, { "pkg/b.txt": "mine\n", "pkg/notes.txt": "mine\n" });
    const checkpoint = await createCheckpoint("sub", pkg);
    writeFiles(root, { "pkg/b.txt": "agent\n", "pkg/notes.txt": "agent\n", "other/c.txt": "later\n" });
    // The restore asks git for ".", which is read from the folder it runs in. So other/c.txt keeps
    // "later", though it too was changed after the checkpoint.
    expect(await restoreCheckpoint(checkpoint?.ref ?? "", pkg)).toMatchObject({ ok: true });
    expect(stateOf(root)).toEqual({
      files: { "pkg/b.txt": "mine\n", "pkg/notes.txt": "mine\n", "other/c.txt": "later\n" },
      status: " M other/c.txt\n M pkg/b.txt\n?? pkg/notes.txt\n",
    });
  });

  it("keeps what a restore replaces", async () => {
    const root = repository();
    const first = git(root, "rev-parse", "HEAD").trim();
    writeFiles(root, { "later.txt": "the user's new file\n" });
    git(root, "add", "later.txt");
    // The file is staged, so git knows it, and the first commit lacks it: the restore removes it.
    // The only copy is then in `previous`, which is made just before.
    const { ok, previous } = await restoreCheckpoint(first, root);
    expect({ ok, exists: existsSync(path.join(root, "later.txt")) }).toEqual({ ok: true, exists: false });
    await restoreCheckpoint(previous?.ref ?? "", root);
    expect(readFileSync(path.join(root, "later.txt"), "utf8")).toBe("the user's new file\n");
  });

  it.each(["--assume-unchanged", "--skip-worktree"])(
    "keeps and brings back what has the sign of %s",
    async (sign) => {
      const root = repository();
      const text = () => readFileSync(path.join(root, "mein brief.md"), "utf8");
      // With either sign git passes over the file's changes. The checkpoint takes the sign off in
      // its own copy of the index, or the password would be missing from it.
      git(root, "update-index", sign, "mein brief.md");
      writeFiles(root, { "mein brief.md": "my password\n" });
      const checkpoint = await createCheckpoint("local", root);
      writeFiles(root, { "mein brief.md": "my new password\n" });
      const { ok, previous } = await restoreCheckpoint(checkpoint?.ref ?? "", root);
      expect({ ok, text: text() }).toEqual({ ok: true, text: "my password\n" });
      await restoreCheckpoint(previous?.ref ?? "", root);
      // The text differs from the committed one and the status is still empty: the user's own
      // index has kept the sign through both restores.
      expect({ text: text(), status: git(root, "status", "--short") }).toEqual({
        text: "my new password\n",
        status: "",
      });
    },
  );

  it("brings back a checkpoint with a staged deletion that was committed since", async () => {
    const root = repository();
    git(root, "rm", "-q", "a.txt");
    writeFiles(root, { "new.txt": "new\n" });
    const checkpoint = await createCheckpoint("deletion", root);
    // Now HEAD and the index lack a.txt, just as the checkpoint's second parent does. Staging the
    // deletion again has nothing left to change, and the restore must still succeed.
    git(root, "commit", "-qm", "without a");
    writeFiles(root, { "new.txt": "agent\n" });
    expect(await restoreCheckpoint(checkpoint?.ref ?? "", root)).toMatchObject({ ok: true });
    expect(stateOf(root).status).toBe("?? new.txt\n");
  });

  it("leaves the work in a submodule alone, also where git's settings include submodules", async () => {
    const library = repository();
    const root = repository();
    git(root, "submodule", "--quiet", "add", library, "lib");
    git(root, "commit", "-qm", "lib");
    // With this setting a plain restore would go into the submodule and throw its changes away;
    // restoreScript turns it off for its own commands.
    git(root, "config", "submodule.recurse", "true");
    writeFiles(root, { "a.txt": "mine\n", "lib/a.txt": "mine in lib\n" });
    const checkpoint = await createCheckpoint("submodule", root);
    writeFiles(root, { "a.txt": "agent\n" });
    // The branch line is part of the comparison, so a submodule that was taken off its branch
    // would show even if its files were untouched.
    const present = git(path.join(root, "lib"), "status", "--branch", "--porcelain");
    expect(await restoreCheckpoint(checkpoint?.ref ?? "", root)).toMatchObject({ ok: true });
    expect(readFileSync(path.join(root, "a.txt"), "utf8")).toBe("mine\n");
    expect(readFileSync(path.join(root, "lib/a.txt"), "utf8")).toBe("mine in lib\n");
    expect(git(path.join(root, "lib"), "status", "--branch", "--porcelain")).toBe(present);
  });

  it("works before the first commit, in an empty tree, and reports a lost ref", async () => {
    const root = repository({});
    const empty = git(root, "rev-parse", "HEAD").trim();
    // Neither the commit nor the index has a file, and git reports an error for "." then. The
    // script ends early with success instead.
    expect(await restoreCheckpoint(empty, root)).toMatchObject({ ok: true });
    // Recording the present state already fails here, as it is compared with the lost ref.
    // restoreCheckpoint turns that error into an answer, so nothing is thrown.
    expect(await restoreCheckpoint("refs/tarnwick/checkpoints/gone", root)).toMatchObject({ ok: false });
    // Takes the branch back to having no commit. The checkpoint then gets an empty "no commit yet"
    // commit as its first parent, which the restore compares the index with.
    git(root, "update-ref", "-d", "HEAD");
    writeFiles(root, { "draft.txt": "draft\n" });
    const checkpoint = await createCheckpoint("unborn", root);
    writeFiles(root, { "draft.txt": "agent\n" });
    expect(await restoreCheckpoint(checkpoint?.ref ?? "", root)).toMatchObject({ ok: true });
    expect(stateOf(root)).toEqual({ files: { "draft.txt": "draft\n" }, status: "?? draft.txt\n" });
  });

  it("leaves out the largest new files beyond 100 MB, and forgets no change of the others", async () => {
    const root = repository();
    // 13 files of 8 MiB are 104 MiB, over the limit for all, though each is below the 10 MiB for
    // one. As they are equally large, no size limit keeps some of them: it falls to one byte below
    // 8 MiB and all 13 go. With huge.bin, one byte too large by itself, 14 are left out.
    const large = Object.fromEntries(
      Array.from({ length: 13 }, (_, n) => [`data/${n} "x".bin`, Buffer.alloc(8 * 1024 * 1024, n)]),
    );
    writeFiles(root, { ...large, "huge.bin": Buffer.alloc(10 * 1024 * 1024 + 1), "new é.txt": "one\n" });
    const filesIn = (ref = "") =>
      git(root, "-c", "core.quotePath=false", "ls-tree", "-r", "--name-only", ref);
    const first = await createCheckpoint("first", root);
    expect(first?.leftOut).toEqual({ files: 14, bytes: 13 * 8 * 1024 * 1024 + 10 * 1024 * 1024 + 1 });
    expect(filesIn(first?.ref)).toContain("new é.txt");
    expect(filesIn(first?.ref)).not.toContain("bin");

    // As long as "one", so the size alone doesn't give the change away to the index that is kept
    // from the first checkpoint.
    writeFiles(root, { "new é.txt": "two\n" });
    rmSync(path.join(root, 'data/0 "x".bin'));
    rmSync(path.join(root, "huge.bin"));
    // Twelve files of 8 MiB are 96 MiB and fit together with the small one, so nothing is left out
    // any more.
    const second = await createCheckpoint("second", root);
    expect(second?.leftOut).toBeUndefined();
    expect(filesIn(second?.ref).match(/bin/g)).toHaveLength(12);
    expect(git(root, "show", `${second?.ref}:new é.txt`)).toBe("two\n");

    // git clears away what no checkpoint needs any more.
    for (const id of ["first", "second"]) await deleteCheckpoint(id, root);
    // The kept index still names contents that are now gone. Writing a tree from it fails, and the
    // script has to drop it and read the files again.
    git(root, "gc", "-q", "--prune=now");
    const third = await createCheckpoint("third", root);
    expect(git(root, "show", `${third?.ref}:new é.txt`)).toBe("two\n");
  });

  it("leaves alone what is still as it was", async () => {
    const root = repository({ "a.txt": "a\n", ".gitattributes": "* text=auto\n" });
    writeFiles(root, { "server.key": "secret\n", "table.csv": "1\r\n" });
    chmodSync(path.join(root, "server.key"), 0o600);
    // The date betrays a file that was written anew with the same text. Rights and line ends are
    // looked at because git, on writing, may give the key wider rights and the table other line
    // ends.
    const look = () =>
      ["server.key", "table.csv"].map((name) => {
        const { mode, mtimeMs } = lstatSync(path.join(root, name));
        return { mode, mtimeMs, text: readFileSync(path.join(root, name), "utf8") };
      });
    const before = look();
    const checkpoint = await createCheckpoint("alone", root);
    writeFiles(root, { "a.txt": "agent\n" });
    expect(await restoreCheckpoint(checkpoint?.ref ?? "", root)).toMatchObject({ ok: true });
    expect(readFileSync(path.join(root, "a.txt"), "utf8")).toBe("a\n");
    expect(look()).toEqual(before);
  });

  it.each([
    ["a checkpoint", (root: string) => restoreCheckpoint(checkpointRef("closed"), root)],
    ["a stash", (root: string) => popStash(undefined, root)],
  ])("brings back with %s what was closed as it was", async (name, bringBack) => {
    const root = repository({ "a.env": "a\n", "b.env": "b\n", "run.sh": "run\n", "keys/c": "c\n" });
    writeFiles(root, { "a.env": "a, too\n", "new.env": "new\n" });
    // Of these git itself stores no more than whether a file is executable, and nothing for
    // folders, so the rest can't come from the commit.
    const modes = { "a.env": 0o600, "b.env": 0o640, "run.sh": 0o700, keys: 0o700, "new.env": 0o600 };
    for (const [file, mode] of Object.entries(modes)) chmodSync(path.join(root, file), mode);
    await createCheckpoint("closed", root);
    if (name === "a stash") expect(await stashPush("", true, root)).toMatchObject({ ok: true });
    else {
      // One file is overwritten in place and the others are removed, so rights must come back both
      // on a file that exists and on those made anew.
      writeFiles(root, { "a.env": "other\n" });
      for (const file of ["b.env", "run.sh", "keys", "new.env"])
        rmSync(path.join(root, file), { recursive: true });
    }
    expect(await bringBack(root)).toMatchObject({ ok: true });
    // The mode also holds the kind of file; the mask leaves the rights: 0o100600 becomes 0o600.
    const now = Object.keys(modes).map((file) => [file, lstatSync(path.join(root, file)).mode & 0o777]);
    expect(Object.fromEntries(now)).toEqual(modes);
    expect(readFileSync(path.join(root, "a.env"), "utf8")).toBe("a, too\n");
  });

  it("keeps new files whatever they are called", async () => {
    const root = repository();
    // "-rf" could pass for options, "! b" and "h x" look like the marked lines that the script
    // reads from git, and git puts names with a line break, tab or backslash in quotes. The last
    // name has both quotes and a variable for the shell.
    const names = ["-rf", "! b", " \\ ", "a\nb", "a\tb", "dir/! b", "h x", 'it\'s "$HOME"'];
    writeFiles(root, Object.fromEntries(names.map((name) => [name, name])));
    const ref = (await createCheckpoint("names", root))?.ref ?? "";
    // With -z git ends names with a zero byte and quotes none; the filter drops the empty piece
    // after the last one.
    const kept = git(root, "ls-tree", "-r", "-z", "--name-only", ref).split("\0").filter(Boolean);
    expect(kept.sort()).toEqual([...Object.keys(COMMITTED), ...names].sort());
  });

  it("names as left out only what it lacks, not what a restore overwrites", async () => {
    const root = repository();
    writeFiles(root, { "film.bin": "draft\n" });
    const draft = (await createCheckpoint("draft", root))?.ref ?? "";
    const large = Buffer.alloc(10 * 1024 * 1024 + 1);
    writeFiles(root, { "film.bin": large });
    // The file is one byte over the limit, but the draft to be restored has another film.bin,
    // which would overwrite it. So it is added whatever its size and no longer counts as left out.
    const film = await createCheckpoint("film", root, "Film", draft);
    expect(film?.leftOut).toBeUndefined();
    writeFiles(root, { "other film.bin": large });
    // The draft has nothing of the name "other film.bin", so a restore would leave that file where
    // it is. It stays out of the checkpoint and is the one that is counted.
    const films = await createCheckpoint("films", root, "Films", draft);
    expect(films?.leftOut).toEqual({ files: 1, bytes: large.length });
  });

  it("follows a new file that becomes a folder, and back", async () => {
    const root = repository();
    for (const file of ["build", "build/out.txt", "build"]) {
      // In the first round there is nothing to remove yet, hence `force`. The id stays the same,
      // so the ref moves on and git shows the newest checkpoint.
      rmSync(path.join(root, "build"), { recursive: true, force: true });
      writeFiles(root, { [file]: "made\n" });
      const checkpoint = await createCheckpoint("build", root);
      expect(git(root, "show", `${checkpoint?.ref}:${file}`)).toBe("made\n");
    }
  });

  it("serves many agents at once, in one folder and in worktrees", async () => {
    const root = repository();
    writeFiles(root, { "a.txt": "mine\n" });
    // Each run has its own copy of the index, named after its shell's process, so none of the
    // eight has to wait for another's lock.
    const made = await Promise.all(Array.from({ length: 8 }, (_, n) => createCheckpoint(`agent${n}`, root)));
    expect(new Set(made.map((checkpoint) => checkpoint?.ref)).size).toBe(8);

    const worktrees = await Promise.all(
      ["one", "two"].map((name) => createAgentWorktree(name, "HEAD", root)),
    );
    const folders = worktrees.map((worktree) => path.join(root, worktree.path ?? ""));
    // The text is the folder's own path, so files that got mixed up between the worktrees, which
    // share their refs, would show.
    for (const folder of folders) writeFiles(folder, { "a.txt": `${folder}\n` });
    const refs = await Promise.all(folders.map((folder, n) => createCheckpoint(`worktree${n}`, folder)));
    for (const folder of folders) writeFiles(folder, { "a.txt": "spoiled\n" });
    await Promise.all(folders.map((folder, n) => restoreCheckpoint(refs[n]?.ref ?? "", folder)));
    for (const folder of folders)
      expect(readFileSync(path.join(folder, "a.txt"), "utf8")).toBe(`${folder}\n`);
    expect(readFileSync(path.join(root, "a.txt"), "utf8")).toBe("mine\n");
  });
});

describe("undoing one file", () => {
  it("tells the agent's files from the user's", async () => {
    const root = repository();
    writeFiles(root, { "a.txt": "mine\n", "notes.txt": "mine\n" });
    const ref = (await createCheckpoint("files", root))?.ref;
    writeFiles(root, { "a.txt": "agent\n", "notes.txt": "agent\n", "pkg/made.txt": "agent\n" });
    const undo = (file: string, created: boolean, folder = root) =>
      revertFileToSnapshot(file, created, folder, ref);

    // Said to be the agent's, but the checkpoint has it: it must come back as "mine" and not be
    // deleted, as the state at the end shows.
    expect(await undo("notes.txt", true)).toMatchObject({ ok: true });
    expect(await undo(path.join(root, "a.txt"), false)).toMatchObject({ ok: true });
    // Not in the checkpoint and not said to be the agent's, so it may be the user's: the call
    // refuses and leaves the file.
    expect(await undo("pkg/made.txt", false)).toEqual({
      ok: false,
      output: expect.stringContaining("pkg/made.txt was untracked when this session started"),
    });
    // The same file, now named from the sub-folder that is passed as root and said to be created:
    // this time it is deleted.
    expect(await undo("made.txt", true, path.join(root, "pkg"))).toMatchObject({ ok: true });
    expect(await undo("../outside.txt", true)).toMatchObject({ ok: false });
    // Without the checkpoint nobody can tell whose file it is, so "created" alone must not delete
    // a.txt; it is still there below.
    expect(await revertFileToSnapshot("a.txt", true, root, "refs/gone")).toMatchObject({ ok: false });
    expect(stateOf(root)).toEqual({
      files: { ...COMMITTED, "a.txt": "mine\n", "notes.txt": "mine\n" },
      status: " M a.txt\n?? notes.txt\n",
    });
  });
});

it("keeps what it overwrites in a folder that has become a repository of its own", async () => {
  const root = repository();
  const before = await createCheckpoint("before", root, "Before");
  // Takes pkg out of the index but leaves it on disk. Once it has a .git of its own, "git add"
  // outside passes over its files, so "half" has to be found another way before the restore
  // overwrites it.
  git(root, "rm", "-rq", "--cached", "pkg");
  git(root, "commit", "-qm", "pkg has left");
  const inner = path.join(root, "pkg");
  git(inner, "init", "-q");
  writeFiles(inner, { "b.txt": "half\n" });
  const { ok, previous } = await restoreCheckpoint(before?.ref ?? "", root);
  expect(ok).toBe(true);
  expect(readFileSync(path.join(inner, "b.txt"), "utf8")).toBe("b\n");
  expect(git(root, "show", `${previous?.ref}:pkg/b.txt`)).toBe("half\n");
});

it("removes no repository that has come in a file's place", async () => {
  const root = repository();
  const checkpoint = await createCheckpoint("t", root, "With the file");
  rmSync(path.join(root, "a.txt"));
  writeFiles(root, { "a.txt/in.txt": "mine\n" });
  git(path.join(root, "a.txt"), "init", "-q");
  const restored = await restoreCheckpoint(checkpoint?.ref ?? "", root);
  // To put the file back, git would have to remove the folder with its .git, whose commits no
  // checkpoint holds. The refusal comes while the present state is being recorded, before any file
  // is touched.
  expect(restored).toMatchObject({ ok: false, output: expect.stringContaining("a.txt has become a git") });
  expect(existsSync(path.join(root, "a.txt/.git"))).toBe(true);
});

it("brings back a folder in whose place a link has come, and the link again", async () => {
  const root = repository();
  writeFiles(root, { "pkg/b.txt": "mine\n" });
  const before = await createCheckpoint("linked", root);
  renameSync(path.join(root, "pkg"), path.join(root, "moved"));
  // The path pkg/b.txt still leads to a file, but to moved/b.txt. What the restore replaces is the
  // link, so the link itself is what `previous` must hold.
  symlinkSync("moved", path.join(root, "pkg"));
  const { previous, ...restored } = await restoreCheckpoint(before?.ref ?? "", root);
  expect(restored).toMatchObject({ ok: true });
  // lstat doesn't follow links, so this is true only of a real folder and not of a link to one.
  expect(lstatSync(path.join(root, "pkg")).isDirectory()).toBe(true);
  expect(readFileSync(path.join(root, "pkg/b.txt"), "utf8")).toBe("mine\n");
  expect(await restoreCheckpoint(previous?.ref ?? "", root)).toMatchObject({ ok: true });
  expect(readlinkSync(path.join(root, "pkg"))).toBe("moved");
  expect(readFileSync(path.join(root, "moved/b.txt"), "utf8")).toBe("mine\n");
});
