// @vitest-environment jsdom
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { startTestWorkspace, type TestWorkspace } from "../testing/localService.ts";
import { setWorkspaceRoot } from "../workspace/root.ts";
import { removeMcpServer, saveMcpServer, setMcpToolEnabled, validateMcpServerDef } from "./editConfig.ts";

let workspace: TestWorkspace;
const file = (name: string) => path.join(workspace.folder, name);
const saved = () => JSON.parse(readFileSync(file(".tarnwick/mcp.json"), "utf8"));
beforeAll(async () => {
  workspace = await startTestWorkspace();
  setWorkspaceRoot(workspace.folder);
});
afterAll(() => workspace.close());

test("servers are saved side by side, changed and removed", async () => {
  await Promise.all(["a", "b", "c"].map((command) => saveMcpServer(command, { command })));
  expect(Object.keys(saved().mcpServers)).toEqual(["a", "b", "c"]);
  await setMcpToolEnabled("a", "write", false);
  expect(saved().mcpServers.a).toEqual({ command: "a", disabledTools: ["write"] });
  await setMcpToolEnabled("a", "write", true);
  await removeMcpServer("b");
  expect(saved()).toEqual({ mcpServers: { a: { command: "a" }, c: { command: "c" } } });
  await expect(saveMcpServer("d", { type: "http", command: "d" })).rejects.toThrow(
    'invalid MCP server "d": a valid http(s) url is required for remote servers',
  );
  expect(validateMcpServerDef({ command: " " })).toBe("command is required");
});

test("a switch on another file's server takes its definition over", async () => {
  mkdirSync(file(".cursor"));
  writeFileSync(file(".cursor/mcp.json"), JSON.stringify({ mcpServers: { x: { url: "http://x", own: 1 } } }));
  await setMcpToolEnabled("x", "read", false);
  expect(saved().mcpServers.x).toEqual({ url: "http://x", own: 1, disabledTools: ["read"] });
});

test("a file that can't be read is left alone", async () => {
  writeFileSync(file(".tarnwick/mcp.json"), '{ "mcpServers": { // mine');
  await expect(saveMcpServer("a", { command: "a" })).rejects.toThrow("Mend it");
  expect(readFileSync(file(".tarnwick/mcp.json"), "utf8")).toContain("// mine");
});
