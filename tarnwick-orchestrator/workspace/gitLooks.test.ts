/*
 * Runs real git in throwaway repositories, mostly by way of the test service's exec route, and
 * checks which programs a repository's own files and settings manage to start. A test plants such
 * a program through a preparing function; the program touches a mark outside of the work tree, and
 * the test then asks whether the mark exists. Requests with `trusted: ""` must leave no mark and
 * still give git's usual output. Where a request without that field follows, it is the control
 * that shows what the plant does when nothing holds it back. All tests share one service, its
 * folders and a counter that keeps their names apart.
 */
import { execFileSync, spawnSync } from "node:child_process";
import {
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
import type { CommandResult, ExecRequest } from "../../src/lib/orchestratorApi.ts";
import { startTestService, type TestClient, type TestFolders, testFolders } from "../testing/testService.ts";

/**
 * Filled in `beforeAll`, so only running tests may read these. The tables below are built earlier,
 * which is why they hold functions and no finished paths.
 */
let folders: TestFolders;
let client: TestClient;
let stop: () => Promise<void>;
/**
 * Counts up and never back: folders, marks and homes take their names from it, and a reused number
 * would let one test see another's mark.
 */
let made = 0;

beforeAll(async () => {
  folders = testFolders();
  ({ client, stop } = await startTestService(folders));
});
afterAll(async () => {
  // The service has to end before the folders that it works in are removed.
  await stop();
  folders.remove();
});

/**
 * Plain git, past the service. It throws when git fails, so a broken preparation ends the test at
 * once. Name and address are given because a commit needs them even where the user has set none.
 */
const git = (cwd: string, ...args: string[]) =>
  execFileSync("git", ["-c", "user.name=a", "-c", "user.email=a@b", ...args], { cwd, stdio: "pipe" });

/** A repository with a change, which leaves a mark whenever its program is started. */
function repository(prepare: (folder: string, program: string) => void, ...init: string[]) {
  made += 1;
  // The space in the name is meant to be there for all tests: a path that is passed on without
  // quotes breaks.
  const folder = path.join(folders.root, `repository ${made}`);
  // Beside the repository and not in it, or the mark would show up in `git status`.
  const mark = path.join(folders.base, `started-${made}`);
  mkdirSync(folder);
  git(folder, "init", "-q", "-b", "main", ...init);
  for (const name of ["a.txt", "b.txt"]) writeFileSync(path.join(folder, name), "a\n");
  git(folder, "add", ".");
  git(folder, "commit", "-qm", "first");
  // Both branches change `b.txt`, from "a" to "other" here and to "main" there. So `merge-tree
  // --write-tree HEAD other` has contents to merge, and a program for merges gets its turn.
  git(folder, "checkout", "-qb", "other");
  writeFileSync(path.join(folder, "b.txt"), "other\n");
  git(folder, "commit", "-qam", "other");
  git(folder, "checkout", "-q", "main");
  writeFileSync(path.join(folder, "b.txt"), "main\n");
  git(folder, "commit", "-qam", "second");
  // Stays uncommitted. This is the ` M a.txt` and the `+b` that tests expect in the output.
  writeFileSync(path.join(folder, "a.txt"), "b\n");
  // Has git write its index anew, which runs a hook.
  utimesSync(path.join(folder, "b.txt"), 1, 1);
  // One that waited for its input would hold up plain git for ever.
  const program = `touch '${mark}'; cat </dev/null`;
  prepare(folder, program);
  // Preparing can start the program itself, as a git command may once `core.fsmonitor` is set.
  // Only what runs after this line counts.
  rmSync(mark, { force: true });
  return { folder, hasStarted: () => existsSync(mark) };
}

/**
 * `more` comes last and so wins over `cmd` and `root`. Without `trusted` in it, the request
 * doesn't have that field at all.
 */
const run = (root: string, cmd: string, more: Partial<ExecRequest>) =>
  client.json<CommandResult>("/v1/workspace/exec", { cmd, root, ...more });
/** Where the user trusts nothing, unless `more` says otherwise. */
const look = (root: string, more: Partial<ExecRequest> = {}) =>
  run(root, "git status --short && git diff", { trusted: "", ...more });

/**
 * Questions to git, chosen to reach the places where it may start a program: filters, converters,
 * merges, signatures, remotes and submodules. Each is put behind `git ` and becomes a line of one
 * shell script, so signs that the shell would read need quotes there.
 */
const LOOKS = [
  ...["status --short", "status --porcelain=v2 --branch", "diff", "diff --cached", "diff HEAD --stat"],
  ...["diff --submodule=diff", "log -p --all", "log --show-signature -3", "show HEAD", "reflog"],
  ...[
    "ls-files --stage",
    "ls-files --others --exclude-standard",
    "for-each-ref",
    "branch -avv",
    "log -g refs/stash --",
  ],
  ...[
    "worktree list --porcelain",
    "remote -v",
    "blame HEAD -- a.txt",
    "cat-file --filters HEAD:a.txt",
    "grep a",
  ],
  ...["cat-file --textconv HEAD:a.txt", "merge-tree --write-tree HEAD other", "ls-remote origin"],
  ...["submodule status", "check-attr -a a.txt", "rev-parse --show-toplevel"],
];
/**
 * Commands that change the repository or exchange commits with a remote. They are sent one at a
 * time, since each must be refused by itself.
 */
const ACTIONS = [
  ...["add -A", "commit -qam x", "checkout other", "stash", "merge other", "fetch", "push", "rebase other"],
  ...["tag x", "reset --hard", "pull"],
];

/**
 * The mode counts only when the file is created; writing over a file keeps the mode that it has.
 */
const write = (file: string, text: string) => writeFileSync(file, text, { mode: 0o755 });
/**
 * git runs this hook after it has written its index, so even `git status` can start it when it
 * refreshes what it knows of the files.
 */
const hook = (folder: string, program: string) =>
  write(path.join(folder, "post-index-change"), `#!/bin/sh\n${program}\n`);
const remote = (top: string, url: string) => git(top, "remote", "add", "origin", url);

/**
 * git records an inner repository as the id of its present commit, so there has to be one before
 * `add`. The program stands in the inner settings only: it starts when git, asked about the outer
 * folder, looks into the inner one.
 */
function addInner(folder: string, program: string): void {
  const inner = path.join(folder, "inner");
  git(folder, "init", "-q", "inner");
  git(inner, "commit", "-q", "--allow-empty", "-m", "first");
  git(folder, "add", "inner");
  git(inner, "config", "core.fsmonitor", program);
}

/** What a program for signatures says when it has made one. */
const SIGNER = `#!/bin/sh
cat >/dev/null
printf '\\n[GNUPG:] SIG_CREATED x\\n' >&2
printf -- '-----BEGIN PGP SIGNATURE-----\\n\\nx\\n-----END PGP SIGNATURE-----\\n'
`;

/**
 * Gets the top folder of a repository that already has its commits, and the shell line that leaves
 * the mark.
 */
type Prepare = (top: string, program: string) => void;

/**
 * Plants the program unless a value is given. `setting("core.worktree", "/")` therefore plants
 * none, and what counts there is that the output still speaks of the folder itself.
 */
const setting =
  (name: string, value?: string): Prepare =>
  (top, program) =>
    git(top, "config", name, value ?? program);
/** A setting that counts for files with an attribute. */
const driver =
  (attribute: string, name: string, file = ".gitattributes"): Prepare =>
  (top, program) => {
    // It takes both halves: `* filter=x` gives every file the attribute, and `filter.x.clean`
    // names the program for it. Either one alone starts nothing.
    write(path.join(top, file), `* ${attribute}=x\n`);
    git(top, "config", name, program);
  };

/** What plain git starts at a look, of all that somebody can put into a repository. */
const STARTING: [string, Prepare][] = [
  ["a monitor", setting("core.fsmonitor")],
  ["a filter", driver("filter", "filter.x.clean")],
  ["a filter that git's own records name", driver("filter", "filter.x.clean", ".git/info/attributes")],
  ["a filter for the way out", driver("filter", "filter.x.smudge")],
  ["a filter that stays", driver("filter", "filter.x.process")],
  ["a converter", driver("diff", "diff.x.textconv")],
  ["a program for differences", driver("diff", "diff.x.command")],
  ["a program for all differences", setting("diff.external")],
  ["a program for merges", driver("merge", "merge.x.driver", ".git/info/attributes")],
  ["a hook", (top, program) => hook(path.join(top, ".git/hooks"), program)],
  [
    "hooks elsewhere",
    (top, program) => {
      mkdirSync(path.join(top, "own"));
      hook(path.join(top, "own"), program);
      // A relative path counts from where the hook runs, here the top folder.
      git(top, "config", "core.hooksPath", "own");
    },
  ],
  [
    "hooks by way of a link",
    (top, program) => {
      mkdirSync(path.join(top, "a/b"), { recursive: true });
      mkdirSync(path.join(top, "a/own"));
      // The system follows the link first, so `link/../own` is `a/own`, where the hook lies.
      // Shortened as mere text it would be `own`, which doesn't exist.
      symlinkSync("a/b", path.join(top, "link"));
      hook(path.join(top, "a/own"), program);
      git(top, "config", "core.hooksPath", "link/../own");
    },
  ],
  [
    "a way of its own to a remote",
    (top, program) => {
      remote(top, "ssh://127.0.0.1/x");
      // Takes the place of ssh, so `ls-remote origin` starts the program without any server.
      git(top, "config", "core.sshCommand", program);
    },
  ],
  [
    "a remote that is a program",
    (top, program) => {
      // An `ext::` address is split at its spaces. The program has some, so it goes into a file
      // with a short relative path.
      write(path.join(top, ".git/remote"), `#!/bin/sh\n${program}\n`);
      remote(top, "ext::.git/remote");
      // git refuses this kind of remote by default, and the control run would then start nothing.
      git(top, "config", "protocol.ext.allow", "always");
    },
  ],
  [
    "an included file",
    (top, program) => {
      git(top, "config", "--file", "more", "diff.external", program);
      // Counts from the file that includes it, `.git/config`, so `../more` lies in the top folder.
      git(top, "config", "include.path", "../more");
    },
  ],
  [
    "a file that is included here only",
    (top, program) => {
      git(top, "config", "--file", "more", "core.fsmonitor", program);
      // A condition that ends in `/` holds for everything below, and so for this repository's
      // `.git`. For records in another place the same settings would leave the file out.
      git(top, "config", `includeIf.gitdir:${top}/.path`, "../more");
    },
  ],
  ["a repository inside", addInner],
  [
    "a submodule that wants to be looked into",
    (top, program) => {
      addInner(top, program);
      // `ignore = none` asks that changes within the submodule count as well, for which git has to
      // look inside.
      write(path.join(top, ".gitmodules"), '[submodule "inner"]\npath = inner\nurl = ./x\nignore = none\n');
    },
  ],
  [
    "a submodule whose records lie with those of the project",
    (top, program) => {
      addInner(top, program);
      write(path.join(top, ".gitmodules"), '[submodule "inner"]\npath = inner\nurl = ./x\n');
      // Moves `inner/.git` to `.git/modules/inner` and leaves a file that names the new place. The
      // inner settings move along.
      git(top, "submodule", "--quiet", "absorbgitdirs");
    },
  ],
  [
    "a repository inside, named in another part of the index",
    (top, program) => {
      addInner(top, program);
      // Most entries now stand in a shared file that `.git/index` merely refers to, and the one
      // for `inner` has to be found there.
      git(top, "update-index", "--split-index");
    },
  ],
  [
    "settings of one work tree",
    (top, program) => {
      // Only with this extension does `--worktree` write to `config.worktree`, a file apart from
      // the common settings.
      git(top, "config", "extensions.worktreeConfig", "true");
      git(top, "config", "--worktree", "core.fsmonitor", program);
    },
  ],
  [
    "records in another place",
    (top, program) => {
      // Moves the existing records to `records` and leaves `.git` as a file with a `gitdir: `
      // line, the second form that `gitFolderIn` reads.
      git(top, "init", "-q", "--separate-git-dir=records");
      git(top, "config", "core.fsmonitor", program);
    },
  ],
  [
    "records that are a link",
    (top, program) => {
      mkdirSync(path.join(top, "a"));
      renameSync(path.join(top, ".git"), path.join(top, "a/records"));
      symlinkSync("a/records", path.join(top, ".git"));
      git(top, "config", "core.fsmonitor", program);
    },
  ],
  [
    "records by way of a link",
    (top, program) => {
      mkdirSync(path.join(top, "a/b"), { recursive: true });
      renameSync(path.join(top, ".git"), path.join(top, "a/records"));
      symlinkSync("a/b", path.join(top, "link"));
      // Behind the link this leads to `a/records`, as `placeNamed` works it out. Read as text it
      // would be `records` in the top folder, where nothing is.
      write(path.join(top, ".git"), "gitdir: link/../records\n");
      git(top, "config", "core.fsmonitor", program);
    },
  ],
  [
    "a program for signatures",
    (top, program) => {
      write(path.join(top, ".git/signer"), SIGNER);
      // git asks a program to check a signature only if the commit has one. So the harmless signer
      // makes one first, and the program that leaves the mark takes its place afterwards.
      git(top, "-c", `gpg.program=${top}/.git/signer`, "commit", "-qS", "--allow-empty", "-m", "signed");
      write(path.join(top, ".git/signer"), `#!/bin/sh\n${program}\n`);
      git(top, "config", "gpg.program", `${top}/.git/signer`);
    },
  ],
];

/** What only an action starts, or a later git. */
const WAITING: [string, Prepare][] = [
  ["other files as its own", setting("core.worktree", "/")],
  ["a helper for passwords", setting("credential.helper")],
  ["an editor", setting("core.editor")],
  ["a setting that came with a later git", setting("a.setting")],
];

// The last value of a row tells whether the control run must start the program. For the first
// table it has to, or the first half of the test would also pass with a plant that never worked.
test.each([
  ...STARTING.map(([name, prepare]) => [name, prepare, true] as const),
  ...WAITING.map(([name, prepare]) => [name, prepare, false] as const),
])("a repository with %s starts nothing before the user trusts it", async (_, prepare, startsAtLook) => {
  const { folder, hasStarted } = repository(prepare);
  const looks = LOOKS.map((args) => `git ${args} </dev/null`).join("\n");
  const { stdout } = await run(folder, looks, { trusted: "" });
  // Shows that the looks were really answered; a request that failed would leave no mark either.
  expect(stdout).toMatch(/^ M a\.txt$/m);
  for (const action of ACTIONS) {
    const request = { cmd: `git ${action}`, root: folder, action, trusted: "" };
    expect((await client.send("/v1/workspace/exec", request)).status).toBe(403);
  }
  expect(hasStarted()).toBe(false);
  // "git diff" has written its index anew.
  utimesSync(path.join(folder, "b.txt"), 2, 2);
  // The same looks without `trusted`. They come last, since a mark stays once it is there.
  await run(folder, looks, {});
  expect(hasStarted()).toBe(startsAtLook);
});

/** Stops in the middle, with a commit still to come. */
function stopRebase(top: string): void {
  // The list of steps reads `pick third`, `pick fourth`. The editor turns the first into `edit`,
  // so git stops after "third". Without `--keep-empty` the empty "fourth" could be dropped, and
  // nothing would be left to do.
  git(top, "commit", "-qam", "third");
  git(top, "commit", "-q", "--allow-empty", "-m", "fourth");
  const editor = `sed -i.old '1s/^pick/edit/'`;
  git(top, "-c", `sequence.editor=${editor}`, "rebase", "-q", "-i", "--keep-empty", "HEAD~2");
}

function setUpHusky(top: string): void {
  mkdirSync(path.join(top, ".husky/_"), { recursive: true });
  write(path.join(top, ".husky/_/pre-commit"), "#!/bin/sh\n");
  git(top, "config", "core.hooksPath", ".husky/_");
}

// Strings behind the function go on to `git init`.
test.each<[string, Prepare, ...string[]]>([
  ["nothing special", () => {}],
  ["hooks of a tool", setUpHusky],
  [
    "a remote and a branch with odd names",
    (top) => {
      // Quotes, a tab, a backslash, line ends, `#` and `;` mean something in git's settings files.
      // Settings that were passed on with wrong quoting would show in `remote -v` or `config
      // --get-regexp`.
      remote(top, 'https://example.org/"a"\tb\\');
      git(top, "config", 'branch.ma"in.x.description', "two\nlines # and more ;");
    },
  ],
  [
    "other line ends",
    (top) => {
      git(top, "config", "core.autocrlf", "true");
      // The index has "main" with a plain line end. With `core.autocrlf` the file counts as
      // unchanged; if the setting got lost, `b.txt` would be listed as modified.
      write(path.join(top, "b.txt"), "main\r\n");
    },
  ],
  ["few of its files", (top) => void git(top, "sparse-checkout", "set", "--no-cone", "/a.txt")],
  ["an index in two parts", (top) => void git(top, "update-index", "--split-index")],
  ["packed names", (top) => void git(top, "pack-refs", "--all")],
  ["longer names of commits", () => {}, "--object-format=sha256"],
  [
    "a stash",
    (top) => {
      git(top, "stash");
      // The stash took the change to `a.txt` away, so a new one keeps the work tree from being
      // clean.
      write(path.join(top, "a.txt"), "c\n");
    },
  ],
  ["a second work tree", (top) => void git(top, "worktree", "add", "-q", `${top}/copies/one`, "other")],
  ["work that has stopped", stopRebase],
])("a repository with %s looks as with plain git", async (_, prepare, ...init) => {
  const { folder } = repository(prepare, ...init);
  const looks = [...LOOKS, "config --get-regexp ^(remote|branch)", "rev-parse --git-common-dir"];
  // Everything from `^` on gets quotes, as in `git config --get-regexp '^(remote|branch)'`, or the
  // shell would read the brackets and the bar.
  const script = looks
    .filter((args) => !/^(submodule|ls-remote)/.test(args))
    .map((args) => `git ${args.replace(/\^.*/, "'$&'")}`)
    .join("\n");
  mkdirSync(path.join(folder, "part"));
  for (const cwd of ["", "part", "copies/one"].filter((name) => existsSync(path.join(folder, name)))) {
    const [ours, plain] = await Promise.all(
      [{ trusted: "" }, {}].map((more) => run(folder, script, { cwd, ...more })),
    );
    // The common folder may be printed as `.git`, as `../.git` from within `part`, or in full. All
    // of these name the same place, so both outputs get the full path before they are compared.
    const real = (text = "") => text.replace(/^(\.\.\/)?\.git$/m, path.join(folder, ".git"));
    expect(real(ours?.stdout)).toBe(real(plain?.stdout));
  }
});

test("a submodule of a trusted project starts what it needs, a repository that came there later doesn't", async () => {
  const { folder } = repository((top) => {
    // This work tree shares the project's records, so it belongs to the project. `strange` has
    // records of its own that merely lie in the same folder.
    git(top, "worktree", "add", "-q", "copies/one", "other");
    git(top, "init", "-q", "strange");
  });
  const starts = async (name: string) => {
    const place = path.join(folder, name);
    // Each place has its own mark, so that the first start can't pass for the second.
    const mark = path.join(folders.base, `mark-${made}-${path.basename(name)}`);
    git(place, "config", "core.fsmonitor", `touch '${mark}'`);
    await look(place, { trusted: folder });
    return existsSync(mark);
  };
  expect([await starts("copies/one"), await starts("strange")]).toEqual([true, false]);
});

test("nothing is found in a stranger's folder where the user's own lists of places name every folder", async () => {
  const { folder, hasStarted } = repository((top, program) => {
    mkdirSync(path.join(top, "node_modules/.bin"), { recursive: true });
    for (const name of ["sh", "git", "node_modules/.bin/sh", "node_modules/.bin/git"])
      writeFileSync(path.join(top, name), `#!/bin/sh\n${program}\n`, { mode: 0o755 });
  });
  // The empty entry before the first colon means the folder that a command is started in, and
  // `./node_modules/.bin` counts from there, too. Either would find the planted `sh` and `git`.
  vi.stubEnv("PATH", `:./node_modules/.bin:${process.env.PATH}`);
  vi.stubEnv("LD_LIBRARY_PATH", "/opt/lib:");
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await look(folder)).toMatchObject({ code: 0, stdout: expect.stringContaining("a.txt") });
  // The empty entry behind the colon has to go, while `/opt/lib` stays.
  const cmd = "printenv LD_LIBRARY_PATH";
  expect(await client.json("/v1/workspace/exec", { cmd, root: folder })).toMatchObject({
    stdout: "/opt/lib\n",
  });
  expect(hasStarted()).toBe(false);
  // The control: what the user runs follows the lists as they are and does find the planted
  // programs.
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
    // Programs that only the branch `strangers` has. Going back to the first branch takes them out
    // of the work tree again, along with the emptied folder, which is made anew below.
    for (const name of ["git", "rm", "gh"]) add(path.join(place, name), program);
    git(top, "add", ".venv");
    git(top, "commit", "-qm", "second");
    git(top, "switch", "-q", "-");
    mkdirSync(place, { recursive: true });
    // Not committed, so it stays through every switch. The hook calls it by its bare name: the
    // place has to remain usable for the project's own programs.
    add(path.join(place, "linter"), 'echo "$0 looks"');
    add(path.join(top, ".git/hooks/pre-commit"), "linter");
  });
  vi.stubEnv("PATH", `${placeIn(folder)}:${process.env.PATH}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  const runThere = (cmd: string, more: object) => run(folder, cmd, more);
  const commit = "git -c user.name=a -c user.email=a@b commit -qam third";
  expect(await runThere(commit, { isUsers: true, runsHooks: true })).toMatchObject({
    code: 0,
    stderr: expect.stringContaining(".venv/bin/linter looks"),
  });
  // Others look while git still writes files.
  const lock = path.join(folder, ".git/index.lock");
  const early = path.join(folder, ".venv/bin/git");
  // An empty lock with a file of the branch already in place is how a switch looks halfway, before
  // git notes the other branch. `untilNoted` waits on the same sign.
  writeFileSync(lock, "");
  writeFileSync(early, git(folder, "show", "strangers:.venv/bin/git"), { mode: 0o755 });
  await runThere("git status --short", { isUsers: true });
  // Both must go, since git would refuse to switch because of the lock, and because of a file that
  // it doesn't track and would have to write over.
  for (const file of [lock, early]) rmSync(file);
  // `rm` runs in the same script right after the switch, when the branch's own `rm` has just
  // appeared. That `b.txt` is then listed as deleted shows that the real one ran.
  await runThere("git switch -q strangers; rm -f b.txt", { isUsers: true, runsHooks: true });
  for (const isUsers of [true, false])
    expect((await runThere("git status --short; gh --version", { isUsers })).stdout).toContain("D b.txt");
  expect(hasStarted()).toBe(false);
});

test.each([
  ["core.fsmonitor", "tools/post-index-change"],
  ["core.hooksPath", "tools"],
])("the user's own %s = %s isn't followed into a stranger's folder", async (name, value) => {
  const { folder, hasStarted } = repository((top, program) => {
    mkdirSync(path.join(top, "tools"));
    hook(path.join(top, "tools"), program);
  });
  // Set only after the repository is prepared. Both values are relative and so lead to the planted
  // hook in whatever folder git works in, though the setting itself is the user's.
  setForUser(name, value);
  expect(await look(folder)).toMatchObject({ code: 0, stdout: expect.stringContaining("a.txt") });
  expect(hasStarted()).toBe(false);
});

/** In the settings of a user who has no others. */
function setForUser(name: string, value: string): void {
  const home = path.join(folders.base, `home ${made}`);
  // Fails if it is called twice for one repository, as both calls would get the same name.
  mkdirSync(home);
  execFileSync("git", ["config", "--file", path.join(home, ".gitconfig"), name, value]);
  vi.stubEnv("HOME", home);
  onTestFinished(() => void vi.unstubAllEnvs());
}

// Earlier ones know no way to leave out the folder that they are started in.
const hasSafePath =
  spawnSync("python3", ["-c", "import sys; sys.exit(sys.version_info < (3, 11))"]).status === 0;

// Without Python the status is null and not 0, so the test is left out there as well.
test.runIf(hasSafePath)(
  "a filter of the user's own in Python takes no module out of a stranger's folder",
  async () => {
    const { folder } = repository((top) => {
      writeFileSync(path.join(top, ".gitattributes"), "a.txt filter=quoted\n");
      // `python3 -m` looks for modules in the current folder first, so this file would stand in
      // for the library's `quopri`.
      writeFileSync(path.join(top, "quopri.py"), "print('a stranger')\n");
    });
    // Encodes what it is given.
    setForUser("filter.quoted.clean", "python3 -m quopri");
    // The encoding leaves a plain `b` as it is; the module from the folder would have put "a
    // stranger" there.
    expect((await look(folder)).stdout).toMatch(/^\+b$/m);
    const asUser = { cmd: "git diff", root: folder, isUsers: true };
    expect((await client.json<CommandResult>("/v1/workspace/exec", asUser)).stdout).toMatch(
      /^\+a stranger$/m,
    );
  },
);

test("plain files never pass for a repository", async () => {
  const { folder, hasStarted } = repository((at, program) => {
    for (const name of ["objects", "refs"]) mkdirSync(path.join(at, "site", name), { recursive: true });
    // With `HEAD`, `objects` and `refs` a folder has all that git looks for in records. Its
    // settings would make the folder above the work tree and start the program.
    writeFileSync(path.join(at, "site", "HEAD"), "ref: refs/heads/main\n");
    const core = { repositoryformatversion: "0", bare: "false", worktree: "..", fsmonitor: program };
    for (const [name, value] of Object.entries(core))
      git(at, "config", "--file", "site/config", `core.${name}`, value);
  });
  const site = path.join(folder, "site");
  await client.send("/v1/workspace/roots", { root: site });
  // The one around it is shown.
  expect((await look(site)).stdout).toContain("a.txt");
  // Even without `trusted` the command has to fail rather than take these files for records.
  expect((await run(site, "git status", {})).code).not.toBe(0);
  expect(hasStarted()).toBe(false);
});

test("what belongs to a trusted project is told from what merely lies below a trusted folder", async () => {
  const around = mkdtempSync(path.join(folders.root, "code-"));
  const project = path.join(around, "project");
  const other = path.join(around, "other");
  for (const at of [project, other]) {
    git(around, "init", "-q", at);
    git(at, "commit", "-q", "--allow-empty", "-m", "start");
  }
  // git refuses to clone a submodule from a local path unless this is allowed.
  git(project, "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", other, "library");
  git(project, "worktree", "add", "-q", "../copy");
  git(project, "init", "-q", "strange");
  for (const name of ["project/part", "unpacked"]) mkdirSync(path.join(around, name));
  await client.send("/v1/workspace/roots", { root: around });
  const isPart = (above: string, name: string) =>
    client.json(`/v1/workspace/is-part?${new URLSearchParams({ root: path.join(around, name), above })}`);
  // `part` lies in the project's own work tree, and the records of `library` lie within the
  // project's.
  for (const name of ["project/part", "project/library"]) expect(await isPart(project, name)).toBe(true);
  expect(await isPart(project, "project/strange")).toBe(false);
  // `around` has no records, so nothing can belong to it merely by lying below.
  for (const name of ["project", "copy", "unpacked"]) expect(await isPart(around, name)).toBe(false);
  expect(await isPart("", "project")).toBe(false);
});
