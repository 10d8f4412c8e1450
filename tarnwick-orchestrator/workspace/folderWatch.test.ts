import { execFileSync } from "node:child_process";
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import WebSocket from "ws";
import type { FolderNews } from "../../src/lib/orchestratorApi.ts";
import { startTestService, type TestClient, type TestFolders, testFolders } from "../testing/testService.ts";

let folders: TestFolders;
let client: TestClient;
let stop: () => Promise<void>;

beforeAll(async () => {
  folders = testFolders();
  ({ client, stop } = await startTestService(folders));
});
afterAll(async () => {
  await stop();
  folders.remove();
});

/** Well above the time in which a change is reported on a quiet computer. */
const QUIET_MS = 700;

/** Waits until the folder is watched and its news so far have come. */
async function watch(root: string) {
  await client.send("/v1/workspace/roots", { root });
  const address = `${client.base.replace("http", "ws")}/v1/workspace/watch?root=${encodeURIComponent(root)}`;
  const socket = new WebSocket(address);
  let count = 0;
  let ignored: readonly string[] = [];
  socket.on("message", (message) => {
    const news = JSON.parse(String(message)) as FolderNews;
    if (news.changed) count++;
    ignored = news.ignoredFolders;
  });
  await vi.waitFor(() => expect(count).toBeGreaterThan(0), 20_000);
  return {
    /** Whether something is told of the change. */
    async hears(change: () => void, patience = 20_000) {
      await delay(QUIET_MS);
      count = 0;
      change();
      const deadline = Date.now() + patience;
      while (count === 0 && Date.now() < deadline) await delay(20);
      return count > 0;
    },
    ignored: () => ignored,
    close: () => socket.close(),
  };
}

test("whoever watches a folder hears of changes in files and of commits, not of installed packages", async () => {
  const root = path.join(folders.base, "project");
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@b.c", ...args], { cwd: root });
  for (const name of ["src/deep", "node_modules/x", "packages/a/out/deep", ".tarnwick"])
    mkdirSync(path.join(root, name), { recursive: true });
  git("init", "-q");
  const watched = await watch(root);
  const write = (name: string) => () => writeFileSync(path.join(root, name), String(Math.random()));
  expect(await watched.hears(write("src/deep/a.ts"))).toBe(true);
  expect(await watched.hears(write("src/deep/a.ts"))).toBe(true);
  expect(await watched.hears(write("node_modules/x/index.js"), QUIET_MS)).toBe(false);

  // A build's output is told of apart, but not the settings that the application reads.
  writeFileSync(path.join(root, ".gitignore"), "out/\n.tarnwick/\n*.log\n");
  expect(await watched.hears(write("packages/a/out/deep/a.js"), QUIET_MS)).toBe(false);
  expect(watched.ignored()).toEqual(["packages/a/out"]);
  expect(await watched.hears(write("packages/a/out/deep/a.js"), QUIET_MS)).toBe(false);
  expect(await watched.hears(write(".tarnwick/hooks.json"))).toBe(true);
  // What git follows all the same is a source.
  git("add", "-f", "packages/a/out/deep/a.js");
  expect(await watched.hears(write("packages/a/out/deep/a.js"))).toBe(true);
  git("rm", "-qf", "--cached", "packages/a/out/deep/a.js");
  writeFileSync(path.join(root, ".gitignore"), "");
  expect(await watched.hears(write("packages/a/out/deep/a.js"))).toBe(true);

  // Made at once, with no time to watch the outer ones first.
  expect(await watched.hears(() => mkdirSync(path.join(root, "new/x/y/z"), { recursive: true }))).toBe(true);
  expect(await watched.hears(write("new/x/y/z/a.ts"))).toBe(true);
  expect(await watched.hears(write("new/x/a.ts"))).toBe(true);
  // As builds do it each time.
  for (let build = 0; build < 4; build++) {
    rmSync(path.join(root, "new"), { recursive: true });
    await delay((build % 2) * QUIET_MS);
    execFileSync("mkdir", ["-p", path.join(root, "new/x/y/z")]);
    expect(await watched.hears(write("new/x/y/z/a.ts"), 8000)).toBe(true);
  }

  git("add", "src");
  expect(await watched.hears(() => git("commit", "-qm", "One"))).toBe(true);
  watched.close();

  // The records of a further work tree lie in the first one.
  const second = path.join(folders.base, "second");
  git("worktree", "add", "-q", second);
  const other = await watch(second);
  expect(await other.hears(() => execFileSync("git", ["checkout", "-q", "--detach"], { cwd: second }))).toBe(
    true,
  );
  other.close();
});

test("a folder that isn't open can't be watched", async () => {
  const socket = new WebSocket(`${client.base.replace("http", "ws")}/v1/workspace/watch?root=/usr`);
  const code = await new Promise((resolve) => socket.on("close", resolve));
  expect(code).toBe(1011);
});
