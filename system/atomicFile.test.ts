import { execFileSync, spawn } from "node:child_process";
import { pbkdf2 } from "node:crypto";
import { once } from "node:events";
import {
  existsSync,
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

function makeFolder(around = tmpdir()): string {
  const folder = mkdtempSync(path.join(around, "atomic-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}
const git = (folder: string, ...args: string[]) =>
  execFileSync("git", ["-C", folder, "-c", "user.name=Ada", "-c", "user.email=ada@example.org", ...args], {
    encoding: "utf8",
  });

test("nobody can write between the last look at a file and its replacement", async () => {
  const folder = makeFolder();
  const file = path.join(folder, "a.txt");
  writeFileSync(file, "old");
  const next = Promise.withResolvers<string>();
  const beforeReplacing = () => {
    // As when many files are saved at once, all threads for files are at work.
    for (let thread = 0; thread < 8; thread++) pbkdf2("", "", 100_000, 32, "sha256", () => {});
    setImmediate(() => next.resolve(readFileSync(file, "utf8")));
  };
  await writeFileAtomic(file, "new", { beforeReplacing });
  expect(await next.promise).toBe("new");
});

const OTHER_DISK = "/dev/shm";
const hasOtherDisk = existsSync(OTHER_DISK) && statSync(OTHER_DISK).dev !== statSync(tmpdir()).dev;

test.for([
  { tree: "a repository", isSeen: false },
  { tree: "a further work tree", isSeen: false },
  ...(hasOtherDisk ? [{ tree: "a further work tree on another disk", isSeen: true }] : []),
])("a commit takes along nothing unfinished from $tree", async ({ tree, isSeen }) => {
  const repository = makeFolder();
  git(repository, "init", "-q");
  git(repository, "commit", "-q", "--allow-empty", "-m", "First");
  const folder = tree === "a repository" ? repository : makeFolder(isSeen ? OTHER_DISK : undefined);
  if (folder !== repository) git(repository, "worktree", "add", "-q", "--detach", folder);
  const listAll = () => [folder, path.join(repository, ".git/objects")].map((place) => readdirSync(place));
  const file = path.join(folder, "a.txt");
  writeFileSync(file, "old");
  const before = listAll();
  const beforeReplacing = () => {
    expect(git(folder, "add", "--all", "--dry-run")).toBe("add 'a.txt'\n");
    expect(readdirSync(folder).length - (before[0]?.length ?? 0)).toBe(isSeen ? 1 : 0);
  };
  await writeFileAtomic(file, "new", { beforeReplacing });
  expect([readFileSync(file, "utf8"), listAll()]).toEqual(["new", before]);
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
  do {
    writer.kill("SIGCONT");
    await pause(5);
    writer.kill("SIGSTOP");
    await pause(5);
  } while (names().length === 0);
  const left = names();
  await clearUnfinishedWrites(notes);
  expect(names(), "a process at work keeps its file").toEqual(left);
  writer.kill("SIGKILL");
  await once(writer, "exit");
  writeFileSync(path.join(project, place, "the user's.tmp"), "");
  await clearUnfinishedWrites(notes);
  expect(names()).toEqual(["the user's.tmp"]);
  expect(readdirSync(notes)).toEqual([]);
});
