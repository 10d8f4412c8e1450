import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { AGENT_WORKTREES } from "../../src/lib/agentWorktrees.ts";
import type { McpServerDef } from "../../src/lib/mcp/config.ts";
import { testFolders } from "../testing/testService.ts";
import { loadServers } from "./serverConfig.ts";

test("what the user has switched off is off in an agent's own copy of the project, too", async () => {
  const { base, root, remove } = testFolders();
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
  declare(copy, {
    shop: { command: "shop", args: ["committed"] },
    mail: { command: "mail", disabledTools: ["send"] },
    maps: { command: "maps" },
    own: { command: "own", disabledTools: ["a"] },
  });
  declare(root, {
    shop: { command: "shop", args: ["new"], disabledTools: ["pay"] },
    mail: { command: "mail" },
    maps: { command: "maps", disabled: true },
  });
  expect((await loadServers(copy)).map(({ def }) => def)).toEqual([
    { command: "shop", args: ["committed"], disabledTools: ["pay"] },
    { command: "mail" },
    { command: "maps", disabled: true },
    { command: "own", disabledTools: ["a"] },
  ]);
});
