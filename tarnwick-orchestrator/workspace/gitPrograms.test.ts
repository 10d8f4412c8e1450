/*
 * Builds throwaway repositories with real git, sends commands about them to a running test
 * service, and checks which ones come back with `NEEDS_TRUST` instead of being carried out.
 * Repositories are handed a program that creates a mark file outside them, so the presence of that
 * file tells whether anything of theirs was started. Many tests send a command with `untrusted`
 * set, expect a refusal and no mark, then send it without and expect the mark, which proves that
 * git would really have run the program. One service and one set of folders serve all tests, and a
 * counter keeps the repositories apart.
 */
import { execFileSync, spawnSync } from "node:child_process";
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { type CommandResult, NEEDS_TRUST } from "../../src/lib/orchestratorApi.ts";
import { startTestService, type TestClient, type TestFolders, testFolders } from "../testing/testService.ts";

let folders: TestFolders;
let client: TestClient;
let stop: () => Promise<void>;
let made = 0;

// The service starts once, before any test changes the environment. Tests that stub `PATH` or
// `HOME` later therefore count on the service reading the environment again for each command.
beforeAll(async () => {
  folders = testFolders();
  ({ client, stop } = await startTestService(folders));
});
afterAll(async () => {
  // The service has to end first, as it works in the folders that are removed next.
  await stop();
  folders.remove();
});

/**
 * The name and address are given with `-c`, so commits work for a user who has set neither. No
 * shell is involved, so arguments arrive as they are, and a failing git throws and ends the test
 * during its preparation.
 */
const git = (cwd: string, ...args: string[]) =>
  execFileSync("git", ["-c", "user.name=a", "-c", "user.email=a@b", ...args], { cwd, stdio: "pipe" });

/** A repository with a change, which leaves a mark whenever its program is started. */
function repository(prepare: (folder: string, program: string) => void) {
  made += 1;
  // The space in the name is carried into every path and command below, so quoting mistakes show
  // up.
  const folder = path.join(folders.root, `repository ${made}`);
  // The mark lies outside the repository, where git can't list it as a new file.
  const mark = path.join(folders.base, `started-${made}`);
  mkdirSync(folder);
  git(folder, "init", "-q");
  for (const name of ["a.txt", "b.txt"]) writeFileSync(path.join(folder, name), "a\n");
  git(folder, "add", ".");
  git(folder, "commit", "-qm", "first");
  // This is the change that looks have to report: `a.txt` in the status, and a line `+b` in the
  // diff.
  writeFileSync(path.join(folder, "a.txt"), "b\n");
  // Has git write its index anew, which runs a hook.
  utimesSync(path.join(folder, "b.txt"), 1, 1);
  // `cat` hands on what comes in. When the program serves as a filter, git thus gets the file's
  // content back unchanged.
  const program = `touch '${mark}'; cat`;
  // Runs once the first commit and the change are there. A preparation should switch its program
  // on as late as it can, since any git command after that may already leave the mark.
  prepare(folder, program);
  return { folder, hasStarted: () => existsSync(mark) };
}

test("a hook counts where git may run it, unless it only calls the storage for large files", async () => {
  const { folder, hasStarted } = repository((top, program) =>
    writeFileSync(path.join(top, ".git/hooks/pre-commit"), `#!/bin/sh\n${program}\n`, { mode: 0o755 }),
  );
  const commit = (root: string) =>
    client.json<CommandResult>("/v1/workspace/exec", {
      cmd: "git -c user.name=a -c user.email=a@b commit -qam second",
      root,
      untrusted: true,
      runsHooks: true,
    });
  // Neither `git status` nor `git diff` runs pre-commit, so the hook is no reason to refuse a
  // look.
  expect((await look(folder, true)).stdout).toContain("a.txt");
  expect(await commit(folder)).toMatchObject({
    code: NEEDS_TRUST,
    stderr: expect.stringContaining("/.git/hooks/pre-commit"),
  });
  expect(hasStarted()).toBe(false);
  // The doubled backslashes leave `\n` in the script as two characters, for the shell's `echo` to
  // deal with.
  const storage = `#!/bin/sh
command -v git-lfs >/dev/null 2>&1 || { echo >&2 "\\nNo 'git-lfs' on your path.\\n"; exit 2; }
git lfs post-commit "$@"
`;
  const large = repository((top) =>
    writeFileSync(path.join(top, ".git/hooks/post-commit"), storage, { mode: 0o755 }),
  );
  // This holds with or without git-lfs on the computer: git ignores the exit code of a post-commit
  // hook, so even the script's `exit 2` leaves the commit at 0.
  expect((await commit(large.folder)).code).toBe(0);
});

// Each row gives the place of a bare repository without its `.git` ending, and the way the remote
// is written. git tries that ending by itself, so the service has to find `.git/remote.git` from
// `.git/remote`. In the last row each "r" of the path becomes `%72`, which git decodes in an
// address: `.git/%72emote` is the same place.
test.each([
  ["a path", ".git/remote", (place: string) => place],
  ["a path from there", "../brought", () => "../brought"],
  ["an address", ".git/remote", (place: string) => `file://${place.replaceAll("r", "%72")}`],
])(
  "the hooks of a remote on this computer, named by %s, count where something is sent",
  async (_, place, addressOf) => {
    const { folder, hasStarted } = repository((top, program) => {
      // For `../brought` this puts the bare repository beside the work tree, for `.git/remote`
      // among its records.
      git(top, "init", "-q", "--bare", `${place}.git`);
      git(top, "remote", "add", "origin", addressOf(path.join(top, place)));
      writeFileSync(path.join(top, `${place}.git/hooks/pre-receive`), `#!/bin/sh\n${program}\n`, {
        mode: 0o755,
      });
    });
    const push = (untrusted: boolean) =>
      client.json<CommandResult>("/v1/workspace/exec", {
        cmd: "git push origin HEAD",
        root: folder,
        untrusted,
        runsHooks: true,
      });
    expect(await push(true)).toMatchObject({
      code: NEEDS_TRUST,
      stderr: expect.stringContaining("pre-receive"),
    });
    // A look sends nothing, so the remote's hook doesn't matter to it. The missing mark also
    // covers the push that was refused just before.
    expect([(await look(folder, true)).code, hasStarted()]).toEqual([0, false]);
    await push(false);
    expect(hasStarted()).toBe(true);
  },
);

// In each row the repository points to something below `own`, which doesn't exist on the branch
// that is checked out. Only the switch brings it, so looking at the present files alone would find
// nothing to ask about.
test.each<[string, (top: string) => void]>([
  ["hooks", (top) => git(top, "config", "core.hooksPath", "own")],
  [
    "a linked hook",
    (top) => symlinkSync("../../own/post-checkout", path.join(top, ".git/hooks/post-checkout")),
  ],
  ["settings", (top) => git(top, "config", "include.path", "../own/settings")],
])("a switch of branches can't bring %s along", async (_name, prepare) => {
  const { folder, hasStarted } = repository((top, program) => {
    git(top, "checkout", "-qb", "other");
    mkdirSync(path.join(top, "own"));
    writeFileSync(path.join(top, "own/post-checkout"), `#!/bin/sh\n${program}\n`, { mode: 0o755 });
    git(top, "config", "--file", "own/settings", "core.fsmonitor", program);
    // Only `own` is added. The change in `a.txt` stays uncommitted and, as both branches hold the
    // same version of that file, doesn't stand in the way of a switch.
    git(top, "add", "own");
    git(top, "commit", "-qm", "second");
    // `-` is the branch before, whatever git calls its first one. Going back removes `own` from
    // the work tree.
    git(top, "checkout", "-q", "-");
    prepare(top);
  });
  // The `git status` is needed for the row with settings: checkout has read its settings before
  // the included file arrives, so the monitor named there is first started by the next command.
  // The two rows with hooks leave their mark during the checkout.
  const checkout = (untrusted: boolean) =>
    client.json<CommandResult>("/v1/workspace/exec", {
      cmd: "git checkout other && git status",
      root: folder,
      untrusted,
      runsHooks: true,
    });
  expect([(await checkout(true)).code, hasStarted()]).toEqual([NEEDS_TRUST, false]);
  await checkout(false);
  expect(hasStarted()).toBe(true);
});

/**
 * Tests further up use this too, which works because their bodies run after the whole module has
 * loaded. The status compares files and refreshes the index, and the diff is what calls an
 * external diff program.
 */
const look = (root: string, untrusted: boolean) =>
  client.json<CommandResult>("/v1/workspace/exec", {
    cmd: "git status --short && git diff",
    root,
    untrusted,
  });

/**
 * git runs this hook after writing the index. A status does that here because `b.txt` has a new
 * time but its old content, so its entry is refreshed.
 */
const hook = (folder: string, program: string) =>
  writeFileSync(path.join(folder, "post-index-change"), `#!/bin/sh\n${program}\n`, { mode: 0o755 });

function addInner(folder: string, program: string): void {
  const inner = path.join(folder, "inner");
  git(folder, "init", "-q", "inner");
  // git can't add a repository without a commit to another one, so an empty commit is made first.
  git(inner, "commit", "-q", "--allow-empty", "-m", "first");
  git(folder, "add", "inner");
  // Set last, so that adding the repository doesn't start the program. A status of the outer
  // repository looks into the inner one, and there git goes by the inner settings.
  git(inner, "config", "core.fsmonitor", program);
}

test.each<[string, (folder: string, program: string) => void]>([
  ["a monitor", (folder, program) => git(folder, "config", "core.fsmonitor", program)],
  [
    "a filter",
    (folder, program) => {
      writeFileSync(path.join(folder, ".gitattributes"), "* filter=x\n");
      // The attribute alone does nothing. git calls the command once `filter.x.clean` exists, and
      // needs it to compare the work tree with the index.
      git(folder, "config", "filter.x.clean", program);
    },
  ],
  [
    "an included file",
    (folder, program) => {
      git(folder, "config", "--file", "more", "diff.external", program);
      // An included path counts from the folder of the file that names it, here `.git`, so
      // `../more` is the file `more` at the top.
      git(folder, "config", "include.path", "../more");
    },
  ],
  ["a hook", (folder, program) => hook(path.join(folder, ".git", "hooks"), program)],
  [
    "hooks elsewhere",
    (folder, program) => {
      mkdirSync(path.join(folder, "own"));
      hook(path.join(folder, "own"), program);
      git(folder, "config", "core.hooksPath", "own");
    },
  ],
  ["the settings of a repository inside", addInner],
  [
    "a repository inside, named in another part of the index",
    (folder, program) => {
      addInner(folder, program);
      // Moves the entries into a shared index file, so that `.git/index` by itself no longer lists
      // `inner`.
      git(folder, "update-index", "--split-index");
    },
  ],
  [
    "records in another place",
    (folder, program) => {
      // On an existing repository this moves the records to `records` and leaves a plain file
      // `.git` that names their place.
      git(folder, "init", "-q", "--separate-git-dir=records");
      git(folder, "config", "core.fsmonitor", program);
    },
  ],
  [
    "a file included by way of a link",
    (folder, program) => {
      mkdirSync(path.join(folder, "a/b"), { recursive: true });
      symlinkSync("../a/b", path.join(folder, ".git/link"));
      git(folder, "config", "--file", "a/more", "core.fsmonitor", program);
      // The system follows the link before it goes up: `.git/link` is `a/b`, so `link/../more` is
      // `a/more`. Shortening the path as text would give `.git/more`, which doesn't exist, and the
      // setting would be missed.
      git(folder, "config", "include.path", "link/../more");
    },
  ],
  [
    "hooks by way of a link",
    (folder, program) => {
      mkdirSync(path.join(folder, "a/b"), { recursive: true });
      mkdirSync(path.join(folder, "a/own"));
      symlinkSync("a/b", path.join(folder, "link"));
      hook(path.join(folder, "a/own"), program);
      // Again the link comes first: `link/../own` is `a/own`, while the shortened text would give
      // an `own` at the top that isn't there.
      git(folder, "config", "core.hooksPath", "link/../own");
    },
  ],
  [
    "records that are a link",
    (folder, program) => {
      mkdirSync(path.join(folder, "a"));
      renameSync(path.join(folder, ".git"), path.join(folder, "a/records"));
      symlinkSync("a/records", path.join(folder, ".git"));
      git(folder, "config", "--file", "a/more", "core.fsmonitor", program);
      // Counted from where the records really are, `a/records`, this is `a/more`. Counted from the
      // name `.git` it would be a file `more` at the top, which doesn't exist.
      git(folder, "config", "include.path", "../more");
    },
  ],
  [
    "records by way of a link",
    (folder, program) => {
      mkdirSync(path.join(folder, "a/b"), { recursive: true });
      renameSync(path.join(folder, ".git"), path.join(folder, "a/records"));
      symlinkSync("a/b", path.join(folder, "link"));
      // Leads to `a/records` by way of `a/b`. Shortened as text it would be `records` at the top,
      // where there is nothing.
      writeFileSync(path.join(folder, ".git"), "gitdir: link/../records\n");
      git(folder, "config", "core.fsmonitor", program);
    },
  ],
])("a folder with %s starts nothing before the user trusts it", async (_name, prepare) => {
  const { folder, hasStarted } = repository(prepare);
  await client.send("/v1/workspace/roots", { root: folder });
  const { code, stderr } = await look(folder, true);
  expect([code, hasStarted()]).toEqual([NEEDS_TRUST, false]);
  // The reason has to say what would be started: either the path of the hook, or the command
  // itself, which begins with `touch`.
  expect(stderr).toMatch(/post-index-change|touch/);
  // Exactly one entry: what can be reached in several ways is still named once.
  expect(await client.json(`/v1/workspace/git-programs?root=${encodeURIComponent(folder)}`)).toHaveLength(1);

  // Without this half a row would also pass if git never ran its program at all.
  await look(folder, false);
  expect(hasStarted()).toBe(true);
});

test("nothing is found in a stranger's folder where the user's own lists of places name every folder", async () => {
  const { folder, hasStarted } = repository((top, program) => {
    mkdirSync(path.join(top, "node_modules/.bin"), { recursive: true });
    for (const name of ["sh", "git", "node_modules/.bin/sh", "node_modules/.bin/git"])
      writeFileSync(path.join(top, name), `#!/bin/sh\n${program}\n`, { mode: 0o755 });
  });
  // An empty entry in `PATH` means the folder a command is started in, and so does the start of a
  // relative one. Both would lead to the files written above.
  vi.stubEnv("PATH", `:./node_modules/.bin:${process.env.PATH}`);
  // The colon at the end leaves an empty entry here as well. The command below has to see
  // `/opt/lib` without it.
  vi.stubEnv("LD_LIBRARY_PATH", "/opt/lib:");
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await look(folder, true)).toMatchObject({ code: 0, stdout: expect.stringContaining("a.txt") });
  const cmd = "printenv LD_LIBRARY_PATH";
  expect(await client.json("/v1/workspace/exec", { cmd, root: folder })).toMatchObject({
    stdout: "/opt/lib\n",
  });
  expect(hasStarted()).toBe(false);
  // A shell that opens there would still find them.
  await client.send("/v1/workspace/roots", { root: folder });
  // Only the two files named `git` are listed, not those named `sh`.
  expect(await client.json(`/v1/workspace/git-programs?root=${encodeURIComponent(folder)}`)).toEqual([
    path.join(folder, "git"),
    path.join(folder, "node_modules/.bin/git"),
  ]);
  // With `isUsers` the folder's own `git` is found and started, which shows that the files and the
  // changed `PATH` do work.
  await client.json("/v1/workspace/exec", { cmd: "git status", root: folder, isUsers: true });
  expect(hasStarted()).toBe(true);
});

test.each([
  ["activated", (top: string) => path.join(top, ".venv/bin")],
  ["named in every folder", () => "./.venv/bin"],
])("a branch can't replace git where the project's programs are %s", async (_, placeIn) => {
  const { folder, hasStarted } = repository((top, program) => {
    const place = path.join(top, ".venv/bin");
    const add = (file: string, text: string) => writeFileSync(file, `#!/bin/sh\n${text}\n`, { mode: 0o755 });
    mkdirSync(place, { recursive: true });
    git(top, "switch", "-qc", "strangers");
    // These exist on the branch `strangers` alone. Each takes the name of a command that is run
    // further down.
    for (const name of ["git", "rm", "gh"]) add(path.join(place, name), program);
    git(top, "add", ".venv");
    git(top, "commit", "-qm", "second");
    git(top, "switch", "-q", "-");
    // Switching back has removed the three files and with them the emptied folder, so it is made
    // again for `linter`, which git doesn't track.
    mkdirSync(place, { recursive: true });
    add(path.join(place, "linter"), 'echo "$0 looks"');
    // The hook calls `linter` by its bare name, so it works only if the project's place is still
    // searched. git sends what a hook prints to stderr, where the path printed from `$0` is looked
    // for.
    add(path.join(top, ".git/hooks/pre-commit"), "linter");
  });
  vi.stubEnv("PATH", `${placeIn(folder)}:${process.env.PATH}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  const run = (cmd: string, more: object) =>
    client.json<CommandResult>("/v1/workspace/exec", { cmd, root: folder, ...more });
  const commit = "git -c user.name=a -c user.email=a@b commit -qam third";
  expect(await run(commit, { isUsers: true, runsHooks: true })).toMatchObject({
    code: 0,
    stderr: expect.stringContaining(".venv/bin/linter looks"),
  });
  // Others look while git still writes files.
  const lock = path.join(folder, ".git/index.lock");
  const early = path.join(folder, ".venv/bin/git");
  // An `index.lock` is what git leaves while it changes the index. With it in place, the other
  // branch's `git` is put where the switch would write it, as if the switch were half done.
  writeFileSync(lock, "");
  writeFileSync(early, git(folder, "show", "strangers:.venv/bin/git"), { mode: 0o755 });
  await run("git status --short", { isUsers: true });
  // git refuses to switch branches as long as the lock exists.
  for (const file of [lock, early]) rmSync(file);
  // Both commands share one shell: the first brings the other branch's `rm`, the second must still
  // reach the system's.
  await run("git switch -q strangers; rm -f b.txt", { isUsers: true, runsHooks: true });
  // `D b.txt` proves two things at once: the real `rm` removed the file, and the real git reports
  // it. Whether `gh` is installed makes no difference, as only this output and the mark are
  // checked.
  for (const isUsers of [true, false])
    expect((await run("git status --short; gh --version", { isUsers })).stdout).toContain("D b.txt");
  expect(hasStarted()).toBe(false);
});

// A relative value in the user's settings means another file in each repository. The one script
// below `tools` serves both rows, as a program named directly and as a hook found by its name.
test.each([
  ["core.fsmonitor", "tools/post-index-change"],
  ["core.hooksPath", "tools"],
])("the user's own %s = %s isn't followed into a stranger's folder", async (name, value) => {
  const { folder, hasStarted } = repository((top, program) => {
    mkdirSync(path.join(top, "tools"));
    hook(path.join(top, "tools"), program);
  });
  // Comes after the repository is made, so that the git commands which prepare it don't follow the
  // setting yet.
  setForUser(name, value);
  expect((await look(folder, true)).code).toBe(NEEDS_TRUST);
  expect(hasStarted()).toBe(false);
});

test("hooks of the user's own for all repositories are no reason to ask", async () => {
  const hooks = path.join(folders.base, "own hooks");
  mkdirSync(hooks);
  hook(hooks, "true");
  const { folder } = repository(() => {});
  // An absolute path outside the repository, unlike the relative `tools` above: the repository has
  // no say in what lies there.
  setForUser("core.hooksPath", hooks);
  const cmd = "git -c user.name=a -c user.email=a@b commit -qam second";
  const body = { cmd, root: folder, untrusted: true, runsHooks: true };
  expect(await client.json("/v1/workspace/exec", body)).toMatchObject({ code: 0 });
});

/** In the settings of a user who has no others. */
function setForUser(name: string, value: string): void {
  // Named after the latest repository. A second call without a new repository in between would
  // throw, because the folder exists.
  const home = path.join(folders.base, `home ${made}`);
  mkdirSync(home);
  execFileSync("git", ["config", "--file", path.join(home, ".gitconfig"), name, value]);
  vi.stubEnv("HOME", home);
  onTestFinished(() => void vi.unstubAllEnvs());
}

// Earlier ones know no way to leave out the folder that they are started in.
const hasSafePath =
  spawnSync("python3", ["-c", "import sys; sys.exit(sys.version_info < (3, 11))"]).status === 0;

// With `-m` Python searches the current folder for modules first, and git starts filters at the
// top of the work tree. The `quopri.py` there would thus be taken instead of Python's own.
test.runIf(hasSafePath)(
  "a filter of the user's own in Python takes no module out of a stranger's folder",
  async () => {
    const { folder } = repository((top) => {
      writeFileSync(path.join(top, ".gitattributes"), "a.txt filter=quoted\n");
      writeFileSync(path.join(top, "quopri.py"), "print('a stranger')\n");
    });
    // Encodes what it is given.
    setForUser("filter.quoted.clean", "python3 -m quopri");
    // Python's own module encodes `b` as `b`. The file in the folder would have put `a stranger`
    // into the diff.
    expect((await look(folder, true)).stdout).toMatch(/^\+b$/m);
    const asUser = { cmd: "git diff", root: folder, isUsers: true };
    // For the user's own command the folder's file is taken, so it does stand in the way of
    // Python's module.
    expect((await client.json<CommandResult>("/v1/workspace/exec", asUser)).stdout).toMatch(
      /^\+a stranger$/m,
    );
  },
);

// Some rows give the same kind of setting in several forms, such as a proxy for everything, for
// one host and for one remote. The last row is a made-up name: a setting that isn't known has to
// wait as well, not pass because no rule mentions it.
test.each([
  ["http.proxy", "http://127.0.0.1:9"],
  ["http.sslVerify", "false"],
  ["http.cookieFile", "~/.bashrc"],
  ["http.https://github.com.proxy", "http://127.0.0.1:9"],
  ["remote.origin.proxy", "http://127.0.0.1:9"],
  ["remote.origin.url", "hg::http://127.0.0.1:9"],
  ["url.http://127.0.0.1:9/.insteadOf", "https://github.com/"],
  ["credential.helper", "store --file=/tmp/shared"],
  ["credential.helper", "cache --socket=/tmp/shared"],
  ["credential.https://github.com.oauthTokenEndpoint", "http://127.0.0.1:9"],
  ["core.worktree", "/"],
  ["core.gitProxy", "nc"],
  ["merge.theirs.driver", "touch x"],
  ["fetch.bundleURI", "http://127.0.0.1:9"],
  ["lfs.url", "http://127.0.0.1:9"],
  ["extensions.partialClone", "hg::http://127.0.0.1:9"],
  ["remote.hg::http://127.0.0.1:9.fetch", "main"],
  ["remote.--upload-pack=touch x;.url", "."],
  ["branch.main.remote", "--upload-pack=touch x;"],
  ["branch.main.mergeoptions", "--no-ff -F /etc/hostname"],
  ["rebase.instructionFormat", "%s%nexec touch x"],
  ["i18n.logOutputEncoding", "IBM037"],
  ["a.setting", "that came with a later git"],
])("%s = %s waits for the user's trust", async (name, value) => {
  const { folder } = repository((at) => git(at, "config", name, value));
  expect((await look(folder, true)).code).toBe(NEEDS_TRUST);
  // Removed from the shared settings, so that the second refusal can only come from the work
  // tree's own file. git reads that file only while `extensions.worktreeConfig` is on.
  git(folder, "config", "--unset", name);
  git(folder, "config", "extensions.worktreeConfig", "true");
  git(folder, "config", "--worktree", name, value);
  expect((await look(folder, true)).code).toBe(NEEDS_TRUST);
});

test("an ordinary clone is looked at without a question, with all that git itself writes", async () => {
  const { folder } = repository((at) => {
    // Several of these names can start a program, so the value has to decide: `cache --timeout=60`
    // passes here, while `cache --socket=/tmp/shared` waits above.
    for (const [name, value] of [
      ["core.fsmonitor", "true"],
      ["core.hooksPath", ".husky/_"],
      ["filter.lfs.clean", "git-lfs clean -- %f"],
      ["credential.helper", "cache --timeout=60"],
      ["branch.main.tarnwickThread", "a"],
      ["blame.ignoreRevsFile", ".git-blame-ignore-revs"],
      ["gitflow.prefix.feature", "feature/"],
      ["gui.geometry", "897x500+10+10 171 192"],
    ])
      git(at, "config", name as string, value as string);
    const source = path.join(folders.base, "source");
    execFileSync("git", ["clone", "-q", "--bare", at, source]);
    git(at, "remote", "add", "origin", source);
    git(at, "push", "-qu", "origin", "HEAD");
    // git doesn't fetch submodules from local paths unless the file protocol is allowed. The rest
    // of this preparation has git write settings itself, for a remote, a branch, a submodule and
    // sparse files.
    git(at, "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", source, "libs/part");
    git(at, "worktree", "add", "-q", path.join(folders.base, "beside"));
    git(at, "sparse-checkout", "set", "--no-cone", "/*");
    git(at, "sparse-checkout", "reapply", "--no-sparse-index");
    git(at, "maintenance", "run", "--task=commit-graph");
    git(at, "submodule", "--quiet", "deinit", "-f", "libs/part");
  });
  // The second work tree has no settings file of its own to start from; its `.git` leads back to
  // the records of the first, so everything set above counts here too.
  const beside = path.join(folders.base, "beside");
  await client.send("/v1/workspace/roots", { root: beside });
  expect(await client.json(`/v1/workspace/git-programs?root=${encodeURIComponent(beside)}`)).toEqual([]);
  // Reached through a link, the repository has to get the same answer.
  const link = path.join(folders.root, "link");
  symlinkSync(folder, link);
  expect(await client.json(`/v1/workspace/git-programs?root=${encodeURIComponent(link)}`)).toEqual([]);
});

/** Stops in the middle, with a commit still to come. */
function stopRebase(top: string): void {
  git(top, "commit", "-qam", "second");
  git(top, "commit", "-q", "--allow-empty", "-m", "third");
  // Changes the first line of the list from `pick` to `edit`, so the rebase stops after "second"
  // while "third" is still to come. `--keep-empty` keeps "third", which has no changes, on the
  // list.
  const editor = `sed -i.old '1s/^pick/edit/'`;
  git(top, "-c", `sequence.editor=${editor}`, "rebase", "-q", "-i", "--keep-empty", "HEAD~2");
}
/**
 * Targets count from the folder of the link. From `.git/logs`, `../../../.bashrc` goes up past the
 * top of the work tree and ends beside the repository.
 */
const linked = (name: string, target: string) => (top: string) => {
  const link = path.join(top, ".git", name);
  // `logs/HEAD` exists after the first commit, and a link can't be made over an existing file.
  // `force` covers names that aren't there yet.
  rmSync(link, { force: true });
  symlinkSync(target, link);
};

test.each<[string, (top: string) => void, RegExp | null]>([
  ["a history that is written into a file elsewhere", linked("logs/HEAD", "../../../.bashrc"), /\.bashrc/],
  ["a message that is read from elsewhere", linked("MERGE_MSG", "/etc/hostname"), /hostname/],
  ["a link within the records", linked("ORIG_HEAD", "HEAD"), null],
])("%s waits for the user's trust where it could do harm", async (_name, prepare, reason) => {
  const { folder } = repository(prepare);
  const { code, stderr } = await look(folder, true);
  // A row without a reason expects the look to succeed: a link from one record to another leads
  // nowhere else.
  expect(code).toBe(reason ? NEEDS_TRUST : 0);
  if (reason) expect(stderr).toMatch(reason);
});

test("work that somebody has begun is looked at, but goes on only with the user's trust", async () => {
  const { folder, hasStarted } = repository((top, program) => {
    stopRebase(top);
    // Goes behind the commit that is still to come. A status only reads this list; `rebase
    // --continue` carries it out.
    appendFileSync(path.join(top, ".git/rebase-merge/git-rebase-todo"), `exec ${program}\n`);
  });
  expect((await look(folder, true)).code).toBe(0);
  // `core.editor=true` names the command `true`, which ends at once with success, so git takes the
  // commit message as it is and waits for nobody.
  const goOn = (untrusted: boolean) =>
    client.json<CommandResult>("/v1/workspace/exec", {
      cmd: "git -c core.editor=true -c user.name=a -c user.email=a@b rebase --continue",
      root: folder,
      untrusted,
      runsHooks: true,
    });
  expect(await goOn(true)).toMatchObject({
    code: NEEDS_TRUST,
    stderr: expect.stringContaining("rebase-merge"),
  });
  expect(hasStarted()).toBe(false);
  await goOn(false);
  expect(hasStarted()).toBe(true);
});

test("an included file can't hide which work tree counts, and so which hooks", async () => {
  const { folder, hasStarted } = repository((at, program) => {
    mkdirSync(path.join(at, "a/own"), { recursive: true });
    hook(path.join(at, "a/own"), program);
    // The same files as at the top, so that git finds `b.txt` with an old time in this work tree
    // too, writes the index again and runs the hook.
    for (const name of ["a.txt", "b.txt"]) writeFileSync(path.join(at, "a", name), "a\n");
    utimesSync(path.join(at, "a/b.txt"), 1, 1);
    git(at, "config", "--file", ".git/more", "core.worktree", at);
    git(at, "config", "include.path", "more");
    git(at, "config", "core.hooksPath", "own");
    // git takes the work tree from the repository's own settings file without following includes.
    // So `a` counts, and `own` means `a/own`. Going by the included value, one would look for
    // `own` at the top and find no hook.
    git(at, "config", "core.worktree", "../a");
  });
  expect([(await look(folder, true)).code, hasStarted()]).toEqual([NEEDS_TRUST, false]);
  await look(folder, false);
  expect(hasStarted()).toBe(true);
});

test("plain files never pass for a repository", async () => {
  const { folder, hasStarted } = repository((at, program) => {
    // With `HEAD`, `objects` and `refs` a folder has what git looks for in a repository's records,
    // though these are ordinary files of the project.
    for (const name of ["objects", "refs"]) mkdirSync(path.join(at, "site", name), { recursive: true });
    writeFileSync(path.join(at, "site", "HEAD"), "ref: refs/heads/main\n");
    const core = { repositoryformatversion: "0", bare: "false", worktree: "..", fsmonitor: program };
    for (const [name, value] of Object.entries(core))
      git(at, "config", "--file", "site/config", `core.${name}`, value);
  });
  const site = path.join(folder, "site");
  await client.send("/v1/workspace/roots", { root: site });
  expect((await look(site, true)).code).toBe(NEEDS_TRUST);
  // Even without `untrusted` git must not take `site` for a repository: the command fails, and its
  // monitor isn't started.
  expect((await look(site, false)).code).not.toBe(0);
  expect(hasStarted()).toBe(false);
});

test("a repository that came into a trusted folder is looked through, the folder's own one is not", async () => {
  const { folder } = repository((at, program) => {
    git(at, "config", "core.fsmonitor", program);
    // Shares the settings of the outer repository, including the monitor. Its answer can thus
    // differ from that of `strange`, which has the same kind of setting, only because of whose
    // repository it is.
    git(at, "worktree", "add", "-q", "copies/one");
    mkdirSync(path.join(at, "part"));
    git(at, "init", "-q", "strange");
    git(path.join(at, "strange"), "config", "core.fsmonitor", program);
  });
  // The command `true` starts no git, so a refusal comes from looking at the folder alone. The
  // codes keep the order of the names, whichever answer comes first.
  const codes = ["copies/one", "part", "strange"].map(async (name) => {
    const place = { root: path.join(folder, name), untrusted: true, trustedAbove: folder };
    return (await client.json<CommandResult>("/v1/workspace/exec", { cmd: "true", ...place })).code;
  });
  expect(await Promise.all(codes)).toEqual([0, 0, NEEDS_TRUST]);
});

test("what belongs to a trusted project is told from what merely lies below a trusted folder", async () => {
  const around = mkdtempSync(path.join(folders.root, "code-"));
  const project = path.join(around, "project");
  const other = path.join(around, "other");
  for (const at of [project, other]) {
    git(around, "init", "-q", at);
    git(at, "commit", "-q", "--allow-empty", "-m", "start");
  }
  git(project, "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", other, "library");
  // Puts a second work tree of `project` beside it, not below it.
  git(project, "worktree", "add", "-q", "../copy");
  git(project, "init", "-q", "strange");
  for (const name of ["project/part", "unpacked"]) mkdirSync(path.join(around, name));
  await client.send("/v1/workspace/roots", { root: around });
  const isPart = (above: string, name: string) =>
    client.json(`/v1/workspace/is-part?${new URLSearchParams({ root: path.join(around, name), above })}`);
  // A plain folder and a submodule both belong to the project around them.
  for (const name of ["project/part", "project/library"]) expect(await isPart(project, name)).toBe(true);
  // This one lies in the project too, but was made there on its own and never added as a
  // submodule.
  expect(await isPart(project, "project/strange")).toBe(false);
  // `around` is no repository itself, so nothing below it counts as its part, neither repositories
  // nor a plain folder.
  for (const name of ["project", "copy", "unpacked"]) expect(await isPart(around, name)).toBe(false);
  expect(await isPart("", "project")).toBe(false);
});
