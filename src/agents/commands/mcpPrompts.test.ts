/*
 * Checks the way from an MCP server's prompt to a slash command, first against a running test
 * service with a real server process, then with canned HTTP replies, and last on the pure naming
 * and parsing helpers. The first two tests point the orchestrator override at their own service,
 * which the clean-up after each test takes back. The first test is one sequence whose steps build
 * on each other: configure, start, wait, load, run, disable, stop, load again.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  startTestService,
  type TestFolders,
  testFolders,
} from "../../../tarnwick-orchestrator/testing/testService.ts";
import {
  getMcpToolTitle,
  humanizeToolName,
  listMcpServers,
  McpManualClientRequired,
  parseMcpToolName,
  setMcpServerEnabled,
  startMcpAuthorization,
} from "../../services/mcp/index.ts";
import { setOrchestratorOverride } from "../../services/orchestrator/index.ts";
import { startTestServer } from "../../services/testing/httpServer.ts";
import { loadMcpPromptCommands, mcpPromptCommandName, parsePromptArguments } from "./mcpPrompts.ts";
import { dispatchSlashCommand, findSlashCommand, mcpPromptCommands } from "./registry.ts";
import type { SlashCommandHost } from "./types.ts";

const SERVER = path.resolve(import.meta.dirname, "../../../tarnwick-orchestrator/testing/mcpServer.ts");
/**
 * Both paths start from this file's folder, so they hold whatever directory the tests are started
 * from.
 */
const NODE = path.resolve(import.meta.dirname, "../../../node_modules/.bin/node");

let folders: TestFolders;
beforeEach(() => {
  folders = testFolders();
  // Home lies inside the temporary folders, so the mcp.json written by the first test goes away
  // with them.
  vi.stubEnv("HOME", path.join(folders.base, "home"));
});
afterEach(() => {
  setOrchestratorOverride(null);
  folders.remove();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

test("prompts of a running server become commands, with its answer to edit", async () => {
  const home = path.join(folders.base, "home", ".tarnwick");
  mkdirSync(home, { recursive: true });
  // The space and the "!" in the server's name are there to show that command names are slugged
  // while messages and tool names keep the original.
  writeFileSync(
    path.join(home, "mcp.json"),
    JSON.stringify({ mcpServers: { "My Server!": { command: NODE, args: [SERVER] } } }),
  );
  const { client, stop } = await startTestService(folders);
  try {
    setOrchestratorOverride(client.base);
    // The server needs time to come up, so its state is polled; loading the prompts before it is
    // ready could find none.
    await vi.waitFor(
      async () => expect(await listMcpServers(folders.root)).toMatchObject([{ state: "ready" }]),
      { interval: 100 },
    );
    expect(getMcpToolTitle("My Server!__greet")).toBe("Greet somebody");

    await loadMcpPromptCommands(folders.root);
    expect([...mcpPromptCommands.keys()]).toEqual(["my-server-summary"]);
    expect(findSlashCommand("My-Server-Summary")?.argHint).toBe("<topic>");
    // An empty host will do, because a prompt command reads nothing but `args`.
    const run = (text: string) => dispatchSlashCommand(text, {} as SlashCommandHost);
    // The two blanks survive because the last declared argument takes the rest of the line as
    // typed.
    expect(await run("/my-server-summary the  plan")).toEqual({
      kind: "compose",
      text: "Summarise the  plan",
    });
    vi.spyOn(console, "error").mockImplementation(() => undefined);
    // Without its required topic the prompt can't be rendered; the command answers with a message
    // instead of rejecting.
    expect(await run("/my-server-summary")).toMatchObject({
      message: expect.stringMatching(/^My Server! could not render \/my-server-summary: /),
    });

    expect(await setMcpServerEnabled("My Server!", false, folders.root)).toMatchObject([
      { state: "disabled" },
    ]);
  } finally {
    await stop();
  }
  // A service that is gone takes no commands away.
  await loadMcpPromptCommands(folders.root);
  // The failed fetch returns before the map is cleared, so the command from the first load is
  // still there.
  expect(mcpPromptCommands.size).toBe(1);
});

test("a provider that wants a client registered by hand is told apart from a failure", async () => {
  // Used up in order, one for each request. Both go out with status 409, so only the body can tell
  // the two cases apart.
  const replies = [{ error: "manual_client_required", message: "By hand", redirect_uri: "r" }, "broken"];
  const service = await startTestServer((_request, response) => {
    const reply = replies.shift();
    response.writeHead(409).end(typeof reply === "string" ? reply : JSON.stringify(reply));
  });
  setOrchestratorOverride(service.url);
  const failure = await startMcpAuthorization("x").catch((error: unknown) => error);
  expect(failure).toBeInstanceOf(McpManualClientRequired);
  expect(failure).toMatchObject({ message: "By hand", redirectUri: "r", scopes: [] });
  await expect(startMcpAuthorization("x")).rejects.toThrow(/^broken$/);
  await service.close();
});

test("names and arguments", () => {
  expect(mcpPromptCommandName("My Server!", "Review PR")).toBe("my-server-review-pr");
  // The last name takes all that is left, inner blanks included; only the outer ones are trimmed.
  expect(parsePromptArguments([{ name: "a" }, { name: "b" }], " x  y  z ")).toEqual({ a: "x", b: "y  z" });
  expect(parsePromptArguments([{ name: "a" }, { name: "b" }], "x")).toEqual({ a: "x" });
  // Quotes group the words of an earlier argument and are dropped, but stay in the last one, which
  // is taken as typed.
  expect(parsePromptArguments([{ name: "a" }, { name: "b" }], `"New York" it's "big"`)).toEqual({
    a: "New York",
    b: `it's "big"`,
  });
  // The split is at the first "__", and an empty part on either side gives null.
  expect(["a__b__c", "__x", "github__", "x"].map(parseMcpToolName)).toEqual([
    { server: "a", tool: "b__c" },
    null,
    null,
    null,
  ]);
  expect(
    ["list_issues", "getPullRequest", "createPR", "github__list_issues", ""].map(humanizeToolName),
  ).toEqual(["List issues", "Get pull request", "Create PR", "Github list issues", ""]);
});
