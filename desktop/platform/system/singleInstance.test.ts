/*
 * Starts real Node processes that each call acquireInstance on one shared temporary folder, and
 * judges them by the lines they print. Every test gets a fresh folder, so a lock or socket of an
 * earlier test can't decide who comes first. launch is the way in: it spawns the script, remembers
 * the child for the clean-up and hands out its output line by line.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { createInterface } from "node:readline";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

const module = path.join(import.meta.dirname, "singleInstance.ts");
/**
 * With -e, process.argv holds no script path, so slice(1) starts at the folder. The interval keeps
 * the first instance alive, because its server is unref'd and would let the process end.
 */
const script = `
  import { acquireInstance } from ${JSON.stringify(module)};
  const [folder, ...args] = process.argv.slice(1);
  const lock = await acquireInstance(folder, args, (args) => console.log(JSON.stringify(args)));
  process.on("SIGTERM", () => {
    lock.retire();
    console.log("retired");
    setTimeout(() => process.exit(), 1000);
  });
  console.log(lock ? "first" : "later");
  if (lock) setInterval(() => {}, 1000);
`;

let folder: string;
let children: ChildProcess[] = [];

beforeEach(async () => {
  folder = await mkdtemp(path.join(os.tmpdir(), "instance-"));
});
afterEach(async () => {
  // SIGKILL passes over the script's SIGTERM handler, which would linger for a second.
  for (const child of children) child.kill("SIGKILL");
  children = [];
  await rm(folder, { recursive: true, force: true });
});

function launch(...args: string[]) {
  const child = spawn(process.execPath, ["--input-type=module", "-e", script, folder, ...args], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  children.push(child);
  // One iterator for each child, so successive next() calls carry on where the last one stopped.
  const lines = createInterface({ input: child.stdout })[Symbol.asyncIterator]();
  return { child, next: async () => (await lines.next()).value as string };
}

test("of launches at the same moment one stays and hears of the others", async () => {
  const launches = ["a", "b", "c"].map((name) => launch(`${name} b`, "tarnwick://open?x=1"));
  const roles = await Promise.all(launches.map(({ next }) => next()));
  // The first instance may print another's arguments before its own role.
  const isFirst = roles.map((role) => role !== "later");
  expect(isFirst.filter(Boolean)).toHaveLength(1);
  const first = isFirst.indexOf(true);
  // Three lines in any order: the role and one argument list from each of the two others.
  const heard = [roles[first] as string, await launches[first]?.next(), await launches[first]?.next()];
  const expected = ["a", "b", "c"]
    .filter((_, i) => i !== first)
    .map((name) => [`${name} b`, "tarnwick://open?x=1"]);
  expect(
    heard
      .filter((line) => line !== "first")
      .map((line) => JSON.parse(line as string))
      .sort(),
  ).toEqual(expected);
});

test("a killed instance leaves nothing in the way of the next", async () => {
  const killed = launch();
  expect(await killed.next()).toBe("first");
  killed.child.kill("SIGKILL");
  await once(killed.child, "exit");
  expect(await launch().next()).toBe("first");
});

test("a launch while the first instance is ending takes its place", async () => {
  const ending = launch();
  expect(await ending.next()).toBe("first");
  ending.child.kill("SIGTERM");
  // The process lives about a second longer and still holds the lock, but no longer listens. The
  // next launch has to retry until it is gone.
  expect(await ending.next()).toBe("retired");
  expect(await launch("tarnwick://open?x=1").next()).toBe("first");
  // The end may reach this process a moment after it reached the new instance.
  await vi.waitFor(() => expect(ending.child.exitCode).toBe(0));
});
