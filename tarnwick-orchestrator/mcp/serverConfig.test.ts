/*
 * Writes differing server files into a project and an agent's copy of it, then checks that loading
 * from the copy gives the project's definitions.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { AGENT_WORKTREES } from "../../src/lib/agentWorktrees.ts";
import type { McpServerDef } from "../../src/lib/mcp/config.ts";
import { testFolders } from "../testing/testService.ts";
import { loadServers } from "./serverConfig.ts";

test("an agent's own copy of a project has its servers as they stand now, committed or not", async () => {
  const { base, root, remove } = testFolders();
  // `loadServers` also reads the files under `homedir()`, which follows HOME on POSIX; servers of
  // whoever runs the test would break the exact match below.
  vi.stubEnv("HOME", base);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    remove();
  });
  const copy = path.join(root, AGENT_WORKTREES, "a");
  const declare = (folder: string, mcpServers: Record<string, McpServerDef>) => {
    mkdirSync(path.join(folder, ".tarnwick"), { recursive: true });
    writeFileSync(path.join(folder, ".tarnwick/mcp.json"), JSON.stringify({ mcpServers }));
  };
  // `gone` exists only here and `shop` differs, so reading the copy, or merging both files, fails
  // the test.
  const committed = { shop: { command: "shop", args: ["old"] }, gone: { command: "gone" } };
  const present = {
    shop: { command: "shop", args: ["new"], disabledTools: ["pay"] },
    added: { command: "a" },
  };
  declare(copy, committed);
  declare(root, present);
  // A faulty definition would come back as `{}`, so equality also shows that both were accepted.
  expect(Object.fromEntries((await loadServers(copy)).map(({ name, def }) => [name, def]))).toEqual(present);
});
