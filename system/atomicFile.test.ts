import { spawn } from "node:child_process";
import { pbkdf2 } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { clearUnfinishedWrites, writeFileAtomic } from "./atomicFile.ts";

test("nobody can write between the last look at a file and its replacement", async () => {
  const folder = mkdtempSync(path.join(tmpdir(), "atomic-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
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

/** Writes large files until it is killed. */
const WRITER = `
  const { clearUnfinishedWrites, writeFileAtomic } = await import(process.argv[1]);
  await clearUnfinishedWrites(process.argv[2]);
  console.log("begun");
  for (;;) await writeFileAtomic(process.argv[3], Buffer.alloc(30_000_000));`;

test("what a killed process was writing beside a user's file is removed at the next start", async () => {
  const folder = mkdtempSync(path.join(tmpdir(), "atomic-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const [notes, project] = [path.join(folder, "notes"), path.join(folder, "project")];
  const module = path.join(import.meta.dirname, "atomicFile.ts");
  const names = () => {
    try {
      return readdirSync(project).filter((name) => name.endsWith(".tmp"));
    } catch {
      return [];
    }
  };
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
  writeFileSync(path.join(project, "the user's.tmp"), "");
  await clearUnfinishedWrites(notes);
  expect(names()).toEqual(["the user's.tmp"]);
  expect(readdirSync(notes)).toEqual([]);
});
