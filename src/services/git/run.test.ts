/*
 * Runs real git in repositories of a test workspace to tell a look from an action: what a look may
 * reach or start, and what becomes possible once the folder is trusted or noted as the user's own.
 * The first test watches requests that arrive at a local server, the second a file that a hook
 * leaves behind.
 */
import { once } from "node:events";
import { existsSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { git } from "../testing/localService.ts";
import { openTestWorkspace } from "../testing/workspace.ts";
import { noteOwnRepository, trustRoot } from "../workspace/folderTrust.ts";
import { getFileDiff } from "./diff.ts";
import { runGit, runQuery } from "./run.ts";
import { getGitStatus } from "./status.ts";

const workspace = await openTestWorkspace();

it("a look at a stranger's partial clone asks his server for nothing", async () => {
  const asked: string[] = [];
  const server = createServer((request, reply) => {
    asked.push(request.url ?? "");
    // The answer doesn't matter: a request is noted before it is refused, so even a failed fetch
    // counts as asking.
    reply.writeHead(404).end();
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const root = path.join(workspace.folder, "partial");
  mkdirSync(root);
  git(root, "init", "-q");
  writeFileSync(path.join(root, "a.txt"), "a\n");
  git(root, "add", ".");
  git(root, "commit", "-qm", "first");
  const id = git(root, "rev-parse", "HEAD:a.txt").trim();
  // A loose object lies in a folder named by the first two digits of its id. Without this one, a
  // diff of a.txt lacks its old text.
  rmSync(path.join(root, ".git", "objects", id.slice(0, 2), id.slice(2)));
  writeFileSync(path.join(root, "a.txt"), "b\n");
  git(root, "remote", "add", "origin", `http://127.0.0.1:${(server.address() as AddressInfo).port}/lacking`);
  // With a promisor remote git takes a lacking object for one it may fetch on demand, not for
  // damage.
  git(root, "config", "remote.origin.promisor", "true");
  const look = () => Promise.all([getGitStatus(root), getFileDiff("a.txt", root)]);
  try {
    expect((await look())[0]?.isRepo).toBe(true);
    expect(asked).toEqual([]);
    trustRoot(root);
    await look();
    expect(asked).not.toEqual([]);
  } finally {
    server.close();
    // Closing alone waits for connections that are still kept open.
    server.closeAllConnections();
  }
});

it("hooks of the user's own clone find what their PATH names in the folder, a mere look doesn't", async () => {
  const root = path.join(workspace.folder, "own clone");
  mkdirSync(path.join(root, "bin"), { recursive: true });
  git(root, "init", "-q");
  writeFileSync(path.join(root, "bin/check"), "#!/bin/sh\ntouch checked\n", { mode: 0o755 });
  writeFileSync(path.join(root, ".git/hooks/pre-commit"), "#!/bin/sh\ncheck\n", { mode: 0o755 });
  noteOwnRepository(root);
  // A relative entry in PATH is resolved from the folder in which the command or hook runs.
  vi.stubEnv("PATH", `./bin:${process.env.PATH}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await runQuery("check", root)).toBe(null);
  expect(await runGit("add -A", root)).toMatchObject({ ok: true });
  expect(await runGit("commit -m first", root)).toMatchObject({ ok: true });
  expect(existsSync(path.join(root, "checked"))).toBe(true);
});
