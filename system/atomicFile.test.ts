/*
 * Tries `writeFileAtomic` and `clearUnfinishedWrites` on real files, with real git repositories,
 * other users, mounts and processes killed in the middle of a write. Where a test needs another
 * user, a mount or a kill, a child process gets a small script as text and imports the module by
 * the path in its arguments. The tests then look at content, rights and leftovers in the folders.
 * Those that change owners or mount run only as root on Linux.
 */
import { execFileSync, spawn } from "node:child_process";
import { pbkdf2 } from "node:crypto";
import { once } from "node:events";
import {
  chmodSync,
  chownSync,
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { clearUnfinishedWrites, writeFileAtomic } from "./atomicFile.ts";

/**
 * Call it inside a running test only, since `onTestFinished` ties the removal to that test.
 * `around` decides on which disk the folder lies.
 */
function makeFolder(around = tmpdir()): string {
  const folder = mkdtempSync(path.join(around, "atomic-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}
/**
 * The name and address are given with each call, so commits work on a machine where git has no
 * identity set.
 */
const git = (folder: string, ...args: string[]) =>
  execFileSync("git", ["-C", folder, "-c", "user.name=Ada", "-c", "user.email=ada@example.org", ...args], {
    encoding: "utf8",
  });

test("nobody can write between the last look at a file and its replacement", async () => {
  const folder = makeFolder();
  const file = path.join(folder, "a.txt");
  writeFileSync(file, "old");
  const next = Promise.withResolvers<string>();
  // Runs after the new content is prepared and just before it takes the file's place. The eight
  // jobs fill Node's thread pool, so a replacement by an asynchronous file call would have to
  // queue behind them.
  const beforeReplacing = () => {
    // As when many files are saved at once, all threads for files are at work.
    for (let thread = 0; thread < 8; thread++) pbkdf2("", "", 100_000, 32, "sha256", () => {});
    // Comes as soon as the running code and its promises give way to the event loop. It reads
    // "new" only if the replacement happened without such a pause; otherwise "old" would still be
    // there.
    setImmediate(() => next.resolve(readFileSync(file, "utf8")));
  };
  await writeFileAtomic(file, "new", { beforeReplacing });
  expect(await next.promise).toBe("new");
});

const OTHER_DISK = "/dev/shm";
/**
 * Different device numbers mean different file systems, between which a file can't be renamed.
 */
const hasOtherDisk = existsSync(OTHER_DISK) && statSync(OTHER_DISK).dev !== statSync(tmpdir()).dev;

// `isSeen` tells whether the unfinished file lies in the work tree itself, as it does when the
// repository is on another disk.
test.for([
  { tree: "a repository", isSeen: false },
  { tree: "a further work tree", isSeen: false },
  ...(hasOtherDisk ? [{ tree: "a further work tree on another disk", isSeen: true }] : []),
])("a commit takes along nothing unfinished from $tree", async ({ tree, isSeen }) => {
  const repository = makeFolder();
  git(repository, "init", "-q");
  git(repository, "commit", "-q", "--allow-empty", "-m", "First");
  // `undefined` falls back to the default, the system's folder for temporary files.
  const folder = tree === "a repository" ? repository : makeFolder(isSeen ? OTHER_DISK : undefined);
  if (folder !== repository) git(repository, "worktree", "add", "-q", "--detach", folder);
  const listAll = () => [folder, path.join(repository, ".git/objects")].map((place) => readdirSync(place));
  const file = path.join(folder, "a.txt");
  writeFileSync(file, "old");
  const before = listAll();
  const beforeReplacing = () => {
    // The dry run names what a commit of everything would take. Only the file itself may appear,
    // even where the unfinished one lies beside it.
    expect(git(folder, "add", "--all", "--dry-run")).toBe("add 'a.txt'\n");
    expect(readdirSync(folder).length - (before[0]?.length ?? 0)).toBe(isSeen ? 1 : 0);
  };
  await writeFileAtomic(file, "new", { beforeReplacing });
  expect([readFileSync(file, "utf8"), listAll()]).toEqual(["new", before]);
});

const isRoot = process.platform === "linux" && process.getuid?.() === 0;
/**
 * Bare numbers are enough for `chown` and for starting a process; no such accounts have to exist.
 */
const [ADA, BOB, TEAM] = [54_001, 54_002, 54_100];
/**
 * Twenty saves in a row, so that a change of owner, rights or links by an earlier one would also
 * affect the later ones. The last leaves "saved 19".
 */
const SAVER = `
  const { writeFileAtomic } = await import(process.argv[1]);
  for (let save = 0; save < 20; save++) await writeFileAtomic(process.argv[2], "saved " + save);`;

test.runIf(isRoot).each([
  { what: "another user's", by: 0, mode: 0o600 },
  { what: "another user's in a repository", by: 0, mode: 0o640, isRepository: true },
  { what: "a colleague's", by: BOB, mode: 0o664 },
  { what: "a colleague's in a repository", by: BOB, mode: 0o664, isRepository: true },
  { what: "one's own in a folder that is closed", by: ADA, mode: 0o600, isClosed: true },
  { what: "one with two names", by: ADA, mode: 0o755, hasLink: true },
  { what: "one that is mounted by itself", by: 0, mode: 0o644, isMounted: true },
])("saving leaves $what file whose and how it was", async ({ by, mode, ...is }) => {
  const folder = makeFolder();
  const file = path.join(folder, "config.php");
  if (is.isRepository) git(folder, "init", "-q");
  // If a file is written in place, the rest of a longer old text must be cut off.
  writeFileSync(file, "old, and longer than the new one");
  chownSync(file, ADA, TEAM);
  chmodSync(file, mode);
  if (is.hasLink) linkSync(file, `${file}.link`);
  chownSync(folder, is.isClosed ? 0 : ADA, TEAM);
  // Closed means owned by root with 0o755: Ada may write her file but can't create or rename
  // anything beside it. Otherwise the group may write, and the set-group-ID bit hands the folder's
  // group to new files.
  chmodSync(folder, is.isClosed ? 0o755 : 0o2775);
  // `nlink` shows whether the second name still belongs to the same file, and `beside` whether
  // anything was left in the folder.
  const look = () => {
    const { uid, gid, mode: rights, nlink } = statSync(file);
    return { uid, gid, rights, nlink, beside: readdirSync(folder) };
  };
  const before = look();
  const save = [process.execPath, "--input-type=module", "-e", SAVER];
  const given = [path.join(import.meta.dirname, "atomicFile.ts"), file];
  // `sh -c` takes the file as `$0` and the command as `$@`. The file is mounted onto itself, which
  // keeps it from being replaced by a rename. `unshare -m` confines the mount to this process, so
  // nothing has to be unmounted.
  const mount = ["unshare", "-m", "sh", "-c", 'mount --bind "$0" "$0" && exec "$@"', file];
  const [program = "", ...args] = [...(is.isMounted ? mount : []), ...save, ...given];
  const env = { ...process.env, NODE_DISABLE_COMPILE_CACHE: "1" };
  // `by && TEAM` gives root group 0 and the others the team's group.
  execFileSync(program, args, { uid: by, gid: by && TEAM, cwd: "/", env });
  expect([readFileSync(file, "utf8"), look()]).toEqual(["saved 19", before]);
});

/** Writes large files until it is killed. */
const WRITER = `
  const { clearUnfinishedWrites, writeFileAtomic } = await import(process.argv[1]);
  await clearUnfinishedWrites(process.argv[2]);
  console.log("begun");
  for (;;) await writeFileAtomic(process.argv[3], Buffer.alloc(30_000_000));`;

test.each([".", ".git/objects"])("what a killed process left in %s goes at the next start", async (place) => {
  const folder = makeFolder();
  const [notes, project] = [path.join(folder, "notes"), path.join(folder, "project")];
  mkdirSync(path.join(project, place), { recursive: true });
  const module = path.join(import.meta.dirname, "atomicFile.ts");
  const names = () => readdirSync(path.join(project, place)).filter((name) => name.endsWith(".tmp"));
  const writer = spawn(
    process.execPath,
    ["--input-type=module", "-e", WRITER, module, notes, path.join(project, "name.txt")],
    { stdio: ["ignore", "pipe", "inherit"] },
  );
  onTestFinished(() => void writer.kill("SIGKILL"));
  await once(writer.stdout, "data");
  // Lets the writer run for some milliseconds, then freezes it and looks, until it is caught with
  // an unfinished file. Frozen, it can't finish that file during the checks below.
  do {
    writer.kill("SIGCONT");
    await pause(5);
    writer.kill("SIGSTOP");
    await pause(5);
  } while (names().length === 0);
  const left = names();
  // The writer is stopped but still alive, so its file is not a leftover yet.
  await clearUnfinishedWrites(notes);
  expect(names(), "a process at work keeps its file").toEqual(left);
  writer.kill("SIGKILL");
  await once(writer, "exit");
  // The ending alone must not condemn a file: this one was written by nobody's unfinished save.
  writeFileSync(path.join(project, place, "the user's.tmp"), "");
  await clearUnfinishedWrites(notes);
  expect(names()).toEqual(["the user's.tmp"]);
  expect(readdirSync(notes)).toEqual([]);
});

test("a file that was being written in place when the process was killed has its old content again", async () => {
  const folder = makeFolder();
  const [notes, file] = [path.join(folder, "notes"), path.join(folder, "name.txt")];
  writeFileSync(file, "old");
  // With a second name the file has to be written in place, as a rename would part the two names.
  linkSync(file, `${file}.link`);
  const module = path.join(import.meta.dirname, "atomicFile.ts");
  const args = ["--input-type=module", "-e", WRITER, module, notes, file];
  const writer = spawn(process.execPath, args, { stdio: ["ignore", "pipe", "inherit"] });
  onTestFinished(() => void writer.kill("SIGKILL"));
  await once(writer.stdout, "data");
  // "old" has 3 bytes and the new content 30,000,000, so a size between them means that the write
  // was caught midway.
  const isHalfDone = () => statSync(file).size > 3 && statSync(file).size < 30_000_000;
  while (!isHalfDone()) {
    writer.kill("SIGCONT");
    await pause(1);
    writer.kill("SIGSTOP");
    await pause(5);
  }
  writer.kill("SIGKILL");
  await once(writer, "exit");
  await clearUnfinishedWrites(notes);
  // Read through the other name, which shows that the old content returned to the shared file and
  // not to a new one under the first name.
  expect([readFileSync(`${file}.link`, "utf8"), readdirSync(notes)]).toEqual(["old", []]);
});

/** Prints what becomes of a file that has no room for its next content. */
const FULL = `
  const [module, folder] = process.argv.slice(1);
  const { writeFileAtomic } = await import(module);
  const { linkSync, readFileSync, writeFileSync } = await import("node:fs");
  for (const name of ["one", "two"]) {
    const file = folder + "/" + name;
    writeFileSync(file, "old");
    if (name === "two") linkSync(file, file + ".link");
    const error = await writeFileAtomic(file, Buffer.alloc(2_000_000)).catch((error) => error);
    console.log(error.code, readFileSync(file, "utf8"));
  }`;

test.runIf(isRoot)("a full disk leaves a file as it was", () => {
  // A disk of 1 MiB can't hold the 2,000,000 bytes. "one" has a single name and "two" a second
  // link, so both ways of saving run out of room.
  const mount = 'mount -t tmpfs -o size=1m none "$0" && exec "$@"';
  const module = path.join(import.meta.dirname, "atomicFile.ts");
  const folder = makeFolder();
  const save = [process.execPath, "--input-type=module", "-e", FULL, module, folder];
  const output = execFileSync("unshare", ["-m", "sh", "-c", mount, folder, ...save], { encoding: "utf8" });
  expect(output).toBe("ENOSPC old\nENOSPC old\n");
});
