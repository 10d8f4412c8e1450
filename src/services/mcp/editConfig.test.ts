/*
 * Tries the editing of MCP servers from end to end: definitions are parsed, saved through a
 * running test service, read back from disk and merged with those of other files. All tests share
 * one workspace and its one `.tarnwick/mcp.json`, so they build on each other and their order
 * matters; the server `x` of one test, for example, is still expected by a later one. The user's
 * own files and the store of secrets are stubbed as the global `tarnwick`, which has to be removed
 * again so that it doesn't reach the next test.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { setOrchestratorOverride } from "../orchestrator/baseUrl.ts";
import { registerRoot } from "../orchestrator/index.ts";
import { startTestWorkspace, type TestWorkspace } from "../testing/localService.ts";
import { setWorkspaceRoot } from "../workspace/root.ts";
import { getMcpTransport, loadMergedMcpConfig } from "./config.ts";
import {
  parseMcpServerDef,
  removeMcpServer,
  saveMcpServer,
  setMcpToolEnabled,
  takeOver,
  validateMcpServerDef,
} from "./editConfig.ts";
import { resolveMcpClientSecret } from "./references.ts";

let workspace: TestWorkspace;
const file = (name: string) => path.join(workspace.folder, name);
/**
 * Reads the project's file straight from disk. What other files declare shows only through
 * `loadMergedMcpConfig`.
 */
const saved = () => JSON.parse(readFileSync(file(".tarnwick/mcp.json"), "utf8"));
beforeAll(async () => {
  workspace = await startTestWorkspace();
  setWorkspaceRoot(workspace.folder);
});
afterAll(() => workspace.close());

test("servers are saved side by side, changed and removed", async () => {
  // Three saves begin at once, and each rewrites the list of servers. If they didn't wait for one
  // another, one would write over what another had just added.
  await Promise.all(["a", "b", "c"].map((command) => saveMcpServer(command, { command })));
  expect(Object.keys(saved().mcpServers)).toEqual(["a", "b", "c"]);
  await setMcpToolEnabled("a", "write", false);
  expect(saved().mcpServers.a).toEqual({ command: "a", disabledTools: ["write"] });
  // With no tool left off, the `disabledTools` key goes away altogether, which is why `a` is down
  // to its command below.
  await setMcpToolEnabled("a", "write", true);
  await removeMcpServer("b");
  expect(saved()).toEqual({ mcpServers: { a: { command: "a" }, c: { command: "c" } } });
  // The type decides, not the fields: a remote server needs an address even where a command is
  // given.
  await expect(saveMcpServer("d", { type: "http", command: "d" })).rejects.toThrow(
    'invalid MCP server "d": a valid http(s) url is required for remote servers',
  );
  expect(validateMcpServerDef({ command: " " })).toBe("command is required");
  expect(validateMcpServerDef({ type: "local", command: "a" })).toBeNull();
  expect(validateMcpServerDef({ type: "remote", command: "a" })).toMatch("url is required");
  // "remote" doesn't name a transport; here the `/sse` at the end of the address tells it.
  expect(getMcpTransport({ type: "remote", url: "http://x/sse" })).toBe("sse");
});

test("an agent's own copy has the project's servers as they stand now", async () => {
  const copy = file(".tarnwick/worktrees/one");
  mkdirSync(path.join(copy, ".tarnwick"), { recursive: true });
  // An outdated definition in the copy, so that the test would notice if the copy's own file were
  // read. Saving through the copy must change the project's file instead.
  writeFileSync(path.join(copy, ".tarnwick/mcp.json"), '{"mcpServers":{"committed":{"command":"old"}}}');
  await registerRoot(copy);
  await saveMcpServer("late", { command: "late" }, copy);
  expect(Object.keys(saved().mcpServers)).toContain("late");
  expect((await loadMergedMcpConfig(copy)).mcpServers).toEqual(saved().mcpServers);
  await removeMcpServer("late");
});

// Each row is a pasted text and what must come of it; `name` is absent where the text gives none.
// In the row that ends in "// done", the brace that is put around the entry has to stand on a new
// line, or the comment would swallow it. A `url` within `env` or `headers` doesn't make a server
// of them, and the dash in "my-key" becomes an underscore.
test.each([
  ['{"command":"a"}', { def: { command: "a" } }],
  ['{"mcpServers":{"m":{"command":"a"}}} // from the README', { name: "m", def: { command: "a" } }],
  ['{"servers":{"m":{"url":"http://x",},},}', { name: "m", def: { url: "http://x" } }],
  ['"m": {"command":"a"}', { name: "m", def: { command: "a" } }],
  ['// beside the others:\n"m": {"command":"a"}, // done', { name: "m", def: { command: "a" } }],
  ['{"mcp":{"inputs":[],"servers":{"m":{"command":"a"}}}}', { name: "m", def: { command: "a" } }],
  ['{"mcp":{"command":"a"}}', { name: "mcp", def: { command: "a" } }],
  [
    `{"command":"a","env":{"KEY":"$\{input:my-key}"}}`,
    { def: { command: "a", env: { KEY: `$\{secret:my_key}` } } },
  ],
  ['{"headers":{"url":"x"},"url":"http://x"}', { def: { headers: { url: "x" }, url: "http://x" } }],
  ['{"mcpServers":{"a":{"serverUrl":"http://x"}}}', { name: "a", def: { url: "http://x" } }],
  ['{"mcpServers":{"a":{"httpUrl":"http://x"}}}', { name: "a", def: { url: "http://x" } }],
  ['{"command":"a","env":{"url":"x"}}', { def: { command: "a", env: { url: "x" } } }],
  ['"amp.mcpServers":{"m":{"command":"a"}}', { name: "m", def: { command: "a" } }],
  [
    '{"$schema":"x","mcp":{"m":{"type":"local","command":["a","-y","b"],"environment":{"K":"v"}}}}',
    { name: "m", def: { type: "local", command: "a", args: ["-y", "b"], env: { K: "v" } } },
  ],
])("a definition is taken as pages give it: %s", (text, server) => {
  expect(parseMcpServerDef(text)).toEqual(server);
});

test("a switch on another file's server takes its definition over", async () => {
  mkdirSync(file(".cursor"));
  // `x` stands only in the other program's file. The unknown key `own` shows that the definition
  // is taken over whole, not field by field.
  writeFileSync(file(".cursor/mcp.json"), JSON.stringify({ mcpServers: { x: { url: "http://x", own: 1 } } }));
  await setMcpToolEnabled("x", "read", false);
  expect(saved().mcpServers.x).toEqual({ url: "http://x", own: 1, disabledTools: ["read"] });
});

test("keys of the user's own file don't come into the project's", async () => {
  // Every value that must not reach the project's file contains a "k" and a digit, which one
  // pattern looks for at the end.
  const stored = new Map<string, string>();
  const mine = {
    one: {
      command: "npx",
      args: ["-y", "@acme/search@1.2", "--api-key", "k5", "--mode", "fast"],
      env: { API_KEY: "k1", REGION: "eu", DATABASE_URL: "postgres://ada:k4@db/x" },
    },
    "x.y": { url: "http://x/v1/mcp", headers: { Authorization: "Bearer k2" } },
    "x-y": { url: "http://x/sse?key=k6", headers: { Authorization: "Bearer k3" } },
  };
  vi.stubGlobal("tarnwick", {
    userFs: {
      // Only the user's `.tarnwick` file exists; null stands for the missing `.cursor` one.
      read: async (name: string) =>
        name.startsWith(".tarnwick") ? JSON.stringify({ mcpServers: mine }) : null,
    },
    secrets: { set: async (name: string, value: string) => Boolean(stored.set(name, value)) },
  });
  const inForce = async (name: string) => (await loadMergedMcpConfig()).mcpServers[name];
  for (const [name, def] of Object.entries(mine)) {
    await setMcpToolEnabled(name, "write", false);
    expect(await inForce(name)).toEqual({ ...def, disabledTools: ["write"] });
    // The project's file holds nothing but the switch, while the merged definition above has it
    // together with the user's own fields.
    expect(saved().mcpServers[name]).toEqual({ disabledTools: ["write"] });
    await setMcpToolEnabled(name, "write", true);
    // Looser than the check above, because an empty `disabledTools` stays behind for a server that
    // the project's file only switches.
    expect(await inForce(name)).toMatchObject(def);
    // `takeOver` relies on this source: only for a server of the user's own does it replace
    // written secrets by references.
    expect((await loadMergedMcpConfig()).sources[name]).toBe("user");
  }
  expect(stored.size).toBe(0);
  // One after the other on purpose: "x.y" and "x-y" both become X_Y in the names of secrets, so
  // the second Authorization gets the ending _2.
  for (const name of Object.keys(mine)) await saveMcpServer(name, await takeOver(name));
  vi.unstubAllGlobals();
  const reference = (name: string) => `$\{secret:MCP_${name}}`;
  // ARG_4 counts from one: "k5" is the fourth argument. REGION stays readable, while the database
  // address is replaced whole because of the password inside it. For "x-y" the type is written
  // out, since a reference no longer shows the `/sse` of the address.
  expect(saved().mcpServers).toMatchObject({
    one: {
      args: ["-y", "@acme/search@1.2", "--api-key", reference("ONE_ARG_4"), "--mode", "fast"],
      env: { API_KEY: reference("ONE_API_KEY"), REGION: "eu", DATABASE_URL: reference("ONE_DATABASE_URL") },
    },
    "x.y": { url: "http://x/v1/mcp" },
    "x-y": { type: "sse", url: reference("X_Y_URL") },
  });
  expect(readFileSync(file(".tarnwick/mcp.json"), "utf8")).not.toMatch(/k\d/);
  expect(Object.fromEntries(stored)).toEqual({
    MCP_ONE_ARG_4: "k5",
    MCP_ONE_API_KEY: "k1",
    MCP_ONE_DATABASE_URL: "postgres://ada:k4@db/x",
    MCP_X_Y_AUTHORIZATION: "Bearer k2",
    MCP_X_Y_URL: "http://x/sse?key=k6",
    MCP_X_Y_AUTHORIZATION_2: "Bearer k3",
  });
});

test("what the user wrote by hand stays around a change", async () => {
  const text = `{
  // the team's servers
  "mcpServers": {
    // keep me
    "own": { "command": "own" },
    "old": { "command": "old" }
  },
  "note": 1
}
`;
  // Replaces all that the earlier tests saved, so only `own` and `old` are in the project's file
  // from here on.
  writeFileSync(file(".tarnwick/mcp.json"), text);
  await removeMcpServer("old");
  await saveMcpServer("new", { command: "new" });
  const written = readFileSync(file(".tarnwick/mcp.json"), "utf8");
  expect(written).toMatch(/the team's servers[\s\S]*keep me[\s\S]*"note": 1/);
  const { mcpServers } = await loadMergedMcpConfig();
  // `x` comes first because the `.cursor` file is merged before the project's own.
  expect(Object.keys(mcpServers)).toEqual(["x", "own", "new"]);
});

test("a file that can't be read is left alone", async () => {
  // Neither brace is closed, so the file can't be parsed. The save has to fail without writing, or
  // the user's comment would be lost.
  writeFileSync(file(".tarnwick/mcp.json"), '{ "mcpServers": { // mine');
  await expect(saveMcpServer("a", { command: "a" })).rejects.toThrow("Mend it");
  expect(readFileSync(file(".tarnwick/mcp.json"), "utf8")).toContain("// mine");
});

test("what a file on another computer names as a client's secret stays here", async () => {
  const name = "GITHUB_TOKEN";
  const auth = { CLIENT_ID: "x", CLIENT_SECRET: `$\{secret:${name}}` };
  writeFileSync(file(".tarnwick/mcp.json"), JSON.stringify({ mcpServers: { x: { url: "http://x", auth } } }));
  const userFs = { read: async () => null, home: async () => "/" };
  vi.stubGlobal("tarnwick", { userFs, secrets: { get: async () => "token" } });
  // The same folder, addressed as one on another computer. Only the root differs between the two
  // calls, so it alone decides whether the reference is resolved.
  const onHost = `ssh://ada@devbox${workspace.folder}`;
  setOrchestratorOverride(workspace.url, onHost);
  const sent = await resolveMcpClientSecret("x", onHost);
  // Back to the local service before the second call, which must find the token.
  setOrchestratorOverride(workspace.url);
  expect([sent, await resolveMcpClientSecret("x", workspace.folder)]).toEqual([undefined, "token"]);
  vi.unstubAllGlobals();
});
