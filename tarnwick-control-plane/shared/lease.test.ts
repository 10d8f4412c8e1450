/*
 * Races five real processes for the lease on one database file and checks that exactly one gets
 * it. Each child reports once its database is open, waits for input, then prints the pid of the
 * holder, which is its own if it won.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";

let folder: string;
const children: ChildProcess[] = [];
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), "lease-"));
});
afterEach(() => {
  // `splice(0)` also empties the list, so the next test doesn't kill these again. The children
  // wait on stdin and wouldn't end by themselves.
  for (const child of children.splice(0)) child.kill("SIGKILL");
  rmSync(folder, { recursive: true, force: true });
});

/** Opens the data, tries to take the lease whenever it is told to, and stays. */
const PROGRAM = `
  import { openDatabase } from "${path.join(import.meta.dirname, "database.ts")}";
  import { leaseMigrations, takeLease } from "${path.join(import.meta.dirname, "lease.ts")}";
  const db = openDatabase(process.argv[1], [leaseMigrations]);
  console.log("open");
  process.stdin.on("data", () => console.log(takeLease(db, String(process.pid))?.pid ?? process.pid));
`;

test("of processes that start at once, one gets it, and the others learn who", async () => {
  const args = ["--input-type=module", "-e", PROGRAM, path.join(folder, "data.sqlite")];
  const started = Array.from({ length: 5 }, () => spawn(process.execPath, args));
  children.push(...started);
  const line = async ({ stdout }: (typeof started)[number]) => String((await once(stdout, "data"))[0]).trim();
  expect(new Set(await Promise.all(started.map(line)))).toEqual(new Set(["open"]));
  // Listens before anything is written: a line that arrives while nobody listens would be lost.
  const answers = Promise.all(started.map(line));
  for (const { stdin } of started) stdin.write("now");
  const holders = new Set(await answers);
  expect(holders.size).toBe(1);
  expect(started.map(({ pid }) => String(pid))).toContain([...holders][0]);
});
