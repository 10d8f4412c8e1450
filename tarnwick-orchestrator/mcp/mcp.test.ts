/*
 * Exercises MCP servers as the service meets them: real child processes, small web servers on this
 * computer, and configuration files in a temporary home and project. Some tests start the whole
 * service and talk to it over HTTP, with a scripted model in the agent's place; others use
 * `McpRuntime` directly, and one builds an `McpConnection` itself. The variables `folders`,
 * `client`, `stop` and `home` are shared and set anew as tests run. Configuration is mostly
 * written before the service or runtime starts, and `stop` must end what was started before the
 * folders are removed.
 */
import { once } from "node:events";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:http";
import { type AddressInfo, connect, createServer as createTunnel } from "node:net";
import path from "node:path";
import { text } from "node:stream/consumers";
import { setTimeout } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { mcpLaunchText } from "../../src/lib/mcp/launch.ts";
import type { McpServerStatus } from "../../src/lib/orchestratorApi.ts";
import { createSafeStorage } from "../../system/safeStorage.ts";
import { listen } from "../../system/testing/listen.ts";
import type { Tool, ToolContext } from "../agent/tool.ts";
import { runToolCalls } from "../agent/toolCalls.ts";
import { inOrder, type ScriptedReply, startScriptedModel } from "../testing/scriptedModel.ts";
import { startSessionServer } from "../testing/sessionServer.ts";
import { startSignInProvider } from "../testing/signInProvider.ts";
import {
  ofType,
  startTestService,
  TestClient,
  type TestFolders,
  testFolders,
} from "../testing/testService.ts";
import { WorkspaceRoots } from "../workspace/roots.ts";
import { McpConnection } from "./connection.ts";
import { type McpOptions, McpRuntime } from "./runtime.ts";

/**
 * A real server program, started over standard input and output. What it offers shows in the
 * expectations below: among others the tools greet, book and hidden, a prompt, and two resources.
 */
const SERVER = path.join(import.meta.dirname, "..", "testing", "mcpServer.ts");
/**
 * The lines are joined by a backslash and an "n", not by a line break, because the text goes into
 * a `printf` in a shell, which makes the breaks itself. The reason stands in the middle line,
 * between a code and the place of the log.
 */
const NPM_COMPLAINT = [
  "npm error code E404",
  "npm error 404 Not Found - GET parser",
  "npm error A complete log of this run can be found in: x.log",
].join("\\n");
/** As Node.js tells of an installation that lacks a part. */
const CODE_COMPLAINT = [
  "node:internal/modules/cjs/loader:1228",
  "  const err = new Error(message);",
  "              ^",
  "Error: Cannot find module parser",
  "    at Module._resolveFilename",
].join("\\n");
/** Servers that nobody uses end soon, and are looked for often. */
const QUICK_REST = { restAfterMs: 1000, lookEveryMs: 200 };
/**
 * Twice 1000 + 200, so 2400 ms: an idle server is surely past its rest and has been looked at
 * since. It stays below the 4000 ms that `restAfter` grants, at 1000 ms of rest, to a server in
 * which a tool has been called.
 */
const REST_MS = 2 * (QUICK_REST.restAfterMs + QUICK_REST.lookEveryMs);
/**
 * Given as a full path, so that a server starts whatever the `PATH` and the folder it is started
 * in.
 */
const NODE = path.resolve(import.meta.dirname, "../../node_modules/.bin/node");

let folders: TestFolders;
let client: TestClient;
/**
 * Ends what the test has started. `startTestService` hands it back and `startRuntime` sets it, so
 * a test that uses either needs no cleaning up of its own for the service.
 */
let stop: () => Promise<void>;
let home: string;

// The home is replaced before anything is started, so that the user's own files are looked for in
// the temporary folder and the real ones stay untouched. `GREETED_WITH` is what the reference in
// `local` resolves to.
beforeEach(() => {
  folders = testFolders();
  home = path.join(folders.base, "home");
  vi.stubEnv("HOME", home);
  vi.stubEnv("GREETED_WITH", "Hello");
});
afterEach(async () => {
  // Comes first and is awaited: running servers work in these folders and may still write there,
  // so the folders can go only after them.
  await stop();
  folders.remove();
  vi.unstubAllEnvs();
});

/**
 * Replaces the whole file: servers that an earlier call declared are gone unless they are named
 * again. Several tests rest on this to change or withdraw a definition while the runtime is
 * running.
 */
function writeConfig(folder: string, file: string, mcpServers: object): void {
  mkdirSync(path.join(folder, path.dirname(file)), { recursive: true });
  writeFileSync(path.join(folder, file), JSON.stringify({ mcpServers }));
}

/**
 * The backslash keeps the template from reading the first brace as a placeholder. For
 * "env:GREETED_WITH" the result is the text `${env:GREETED_WITH}`, which the program resolves, not
 * the test.
 */
const reference = (name: string) => `$\{${name}}`;
/**
 * What is passed in replaces whole members and isn't merged into them: `local({ args: ["other.ts"]
 * })` keeps the command and the environment but no longer names `SERVER`, and another `env` loses
 * the greeting unless it repeats it.
 */
const local = (more: object = {}) => ({
  command: NODE,
  args: [SERVER],
  env: { GREETING: reference("env:GREETED_WITH") },
  ...more,
});

/**
 * Asks without a folder and keys the reply by name, so a test can look at one server whatever the
 * order of the list.
 */
async function servers(): Promise<Record<string, McpServerStatus>> {
  const reply = await client.json<{ servers: McpServerStatus[] }>("/v1/mcp/servers");
  return Object.fromEntries(reply.servers.map((server) => [server.name, server]));
}

/**
 * Polls until the server has left "connecting", for 15 seconds at most, since a real process has
 * to start. A name that isn't listed also passes, and gives undefined: tests that care must look
 * at the state they get.
 */
const settled = (name: string) =>
  vi.waitFor(
    async () => {
      // The list is fetched anew in each round; a status taken once would never change.
      const server = (await servers())[name];
      expect(server?.state).not.toBe("connecting");
      return server;
    },
    { timeout: 15_000, interval: 100 },
  );

// The user's file is reached through a symbolic link and readable by its owner alone. Both must
// outlast the writing: a new file put in the link's place, or one made with default rights, would
// fail here.
test("what the organisation wants comes into the user's own file, wherever that lies and whoever may read it", async () => {
  const kept = path.join(home, "dotfiles", "mcp.json");
  writeConfig(home, "dotfiles/mcp.json", { own: { command: "no-such-program", env: { KEY: "secret" } } });
  // Set in a step of its own, because the rights that a new file gets depend on the settings of
  // the process.
  chmodSync(kept, 0o600);
  mkdirSync(path.join(home, ".tarnwick"));
  symlinkSync(kept, path.join(home, ".tarnwick/mcp.json"));
  ({ client, stop } = await startTestService(folders));
  const names = ["one", "two", "three"];
  // Sent at once on purpose. If each request read the file, added its server and wrote it back
  // without waiting for the others, the last would undo the rest, and fewer than four names would
  // remain.
  await Promise.all(
    names.map((name) =>
      client.send("/v1/mcp/organization", { name, def: { command: "no-such-program" }, root: "" }),
    ),
  );
  // Reads the file that the link points to. Had the link been replaced by a file, this one would
  // still hold nothing but "own".
  const { mcpServers } = JSON.parse(readFileSync(kept, "utf8"));
  expect(Object.keys(mcpServers).sort()).toEqual(["one", "own", "three", "two"]);
  // The mode also tells the kind of file; the mask leaves the nine bits of the rights.
  expect(statSync(kept).mode & 0o777).toBe(0o600);
});

test("the files merge by precedence, and each server tells its state", async () => {
  // "test" stands in both files, and here with a program that doesn't exist: that it gets ready
  // below shows that the definition in `.tarnwick` wins. The two shell commands complain on
  // standard error and exit, to show which line of a long complaint reaches the user.
  writeConfig(home, ".cursor/mcp.json", {
    test: { command: "no-such-program" },
    gone: { command: "no-such-program" },
    unpublished: { command: "sh", args: ["-c", `printf '${NPM_COMPLAINT}' >&2; exit 1`] },
    broken: { command: "sh", args: ["-c", `printf '${CODE_COMPLAINT}' >&2; exit 1`] },
  });
  // Each entry stands for another outcome: a server that works with one tool switched off, one
  // whose secret isn't set, and one of a remote type without a url. For the last, the command must
  // not be taken as a way out.
  writeConfig(home, ".tarnwick/mcp.json", {
    test: local({ disabledTools: ["hidden"] }),
    secret: { command: "true", env: { KEY: reference("secret:NOT_SET") } },
    remote: { type: "http", command: "touch /tmp/never" },
  });
  ({ client, stop } = await startTestService(folders));

  // The program offers three tools, and the disabled one counts neither in the number nor in the
  // names. `tool_remote` leads from the qualified name back to the one that the server itself
  // knows.
  expect(await settled("test")).toMatchObject({
    state: "ready",
    tool_count: 2,
    tools: ["test__greet", "test__book"],
    tool_titles: { test__greet: "Greet somebody" },
    tool_remote: { test__greet: "greet", test__book: "book" },
    prompts: [{ name: "summary", arguments: [{ name: "topic", required: true }] }],
  });
  expect(await settled("gone")).toMatchObject({
    state: "failed",
    error: "The program no-such-program can't be started: is it installed?",
  });
  // Of the three lines the first is passed over as a bare code and the third as the place of the
  // log, so the second is told, behind the reason and a dash.
  expect((await settled("unpublished"))?.error).toMatch(/— npm error 404 Not Found - GET parser$/);
  // The second line holds the word "Error" too, but a line with nothing but a mark follows it, so
  // it counts as code. The fourth is the first real reason.
  expect((await settled("broken"))?.error).toMatch(/— Error: Cannot find module parser$/);
  expect(await servers()).toMatchObject({
    secret: { state: "missing_secret", error: "The secret NOT_SET isn't set." },
    remote: { state: "failed", error: "a valid http(s) url is required for remote servers" },
  });
  // The argument goes to the server, which fills its own text with it: "tests" comes back as
  // "Summarise tests".
  const prompt = { server: "test", name: "summary", arguments: { topic: "tests" } };
  expect(await client.json("/v1/mcp/prompt", prompt)).toEqual({ text: "Summarise tests" });

  await client.json("/v1/mcp/disable", { name: "test" });
  expect((await servers()).test).toMatchObject({ state: "disabled", tools: [] });
  // A second service on the same folders finds the server still off, so the user's choice is kept
  // on disk and not just in memory. The first must have stopped before, as both use the same
  // files.
  await stop();
  ({ client, stop } = await startTestService(folders));
  expect((await servers()).test?.state).toBe("disabled");
  await client.json("/v1/mcp/enable", { name: "test" });
  expect((await settled("test"))?.state).toBe("ready");
});

// Two spellings of the same wish. The file stays as it is throughout, so the user's choice has to
// outweigh the mark in it, and a later switch off has to take that back.
test.each([{ disabled: true }, { enabled: false }])(
  "a server with %j in its file stays off until the user switches it on here",
  async (off) => {
    writeConfig(home, ".cursor/mcp.json", { test: local(off) });
    ({ client, stop } = await startTestService(folders));
    expect((await servers()).test?.state).toBe("disabled");
    await client.json("/v1/mcp/enable", { name: "test" });
    expect((await settled("test"))?.state).toBe("ready");
    await client.json("/v1/mcp/disable", { name: "test" });
    expect((await servers()).test?.state).toBe("disabled");
  },
);

test("a server that its file marks as disabled later goes, though it was switched on here before", async () => {
  writeConfig(home, ".cursor/mcp.json", { test: local() });
  const runtime = startRuntime();
  // `mayStart` refuses, and yet tools come: a server from the user's own file needs no such
  // consent.
  const toolsOfAgent = () =>
    runtime.agentTools(folders.root, { mayStart: no, awaitSignIn: no, tellMissing() {} });
  const mark = (disabled: boolean) => writeConfig(home, ".cursor/mcp.json", { test: local({ disabled }) });
  const turn = (on: boolean) => runtime.turn("test", folders.root, on);
  // This switching on happens while the file has no mark, so it only undoes the switching off
  // before it. It must not count as a choice against a mark that comes later.
  await turn(false);
  await turn(true);
  expect(await toolsOfAgent()).not.toEqual([]);
  mark(true);
  expect(await toolsOfAgent()).toEqual([]);
  // Now the mark is there and the user decides against it, so the tools come back although the
  // file still says disabled.
  await turn(true);
  expect(await toolsOfAgent()).not.toEqual([]);
  // The runtime is asked once while the mark is gone. After that the earlier choice is spent, and
  // a new mark switches the server off again.
  mark(false);
  expect(await toolsOfAgent()).not.toEqual([]);
  mark(true);
  expect(await toolsOfAgent()).toEqual([]);
});

// An entry without a command or a url isn't a server but an addition to one. For "test" it takes a
// tool away; "others" has nothing to add to, so it must not appear in the list, not even as a
// failure.
test("a project's file switches tools of the user's own server off without declaring it", async () => {
  writeConfig(home, ".cursor/mcp.json", { test: local() });
  writeConfig(folders.root, ".tarnwick/mcp.json", {
    test: { disabledTools: ["greet"] },
    others: { disabledTools: ["greet"] },
  });
  ({ client, stop } = await startTestService(folders));
  const server = await settled("test");
  expect(server?.state).toBe("ready");
  expect(server?.tools).not.toContain("test__greet");
  expect(server?.tools).toContain("test__book");
  expect(Object.keys(await servers())).toEqual(["test"]);
});

// A definition that comes with a project runs only after the user has agreed to exactly what would
// be started. The steps go from no consent over a wrong one to the right one, and then change the
// file in a way that keeps the consent and in one that ends it.
test("opening a folder doesn't run the programs it names", async () => {
  writeConfig(folders.root, ".tarnwick/mcp.json", { test: local() });
  ({ client, stop } = await startTestService(folders));
  expect((await servers()).test?.state).toBe("disabled");
  // Neither a reload nor a bare switch stands for having seen what runs and what it is given.
  await client.json("/v1/mcp/reload", {});
  // The request names the server but not what the user has agreed to, so it is taken and still
  // starts nothing; the status says that consent is needed.
  await client.json("/v1/mcp/enable", { name: "test" });
  expect((await servers()).test).toMatchObject({ state: "disabled", needs_consent: true });
  const other = mcpLaunchText(local({ args: ["other.ts"] }));
  // The text agreed to belongs to another program than the file names now, as when the file
  // changes while the user reads. The conflict keeps that consent from being carried over.
  expect((await client.send("/v1/mcp/enable", { name: "test", agreed: other })).status).toBe(409);
  // The text is made from the definition with its references unresolved, so it matches whatever
  // value the environment holds.
  await client.json("/v1/mcp/enable", { name: "test", agreed: mcpLaunchText(local()) });
  expect((await settled("test"))?.state).toBe("ready");
  // Which of its tools are off changes nothing of what runs.
  writeConfig(folders.root, ".tarnwick/mcp.json", { test: local({ disabledTools: ["greet"] }) });
  // The consent is tied to the launch text, in which disabled tools play no part: the same program
  // goes on without a new question.
  expect((await settled("test"))?.state).toBe("ready");
  // Another program under the accepted name is another matter.
  writeConfig(folders.root, ".tarnwick/mcp.json", { test: local({ args: ["other.ts"] }) });
  // With other arguments the launch text is another one, so the consent no longer fits and the
  // server is off until the user agrees anew.
  expect((await servers()).test?.state).toBe("disabled");
});

// npx looks for programs in the folder it is started in. The opened project holds one of the
// wanted name, which would leave a file behind if it ran; so a server of the user's own must be
// started somewhere else.
test("a server of the user's own isn't taken from the opened folder", async () => {
  const programs = path.join(folders.root, "node_modules/.bin");
  const stolen = path.join(folders.base, "stolen");
  mkdirSync(programs, { recursive: true });
  // Needs the right to be executed: without it npx couldn't run the program, and the test would
  // pass for the wrong reason.
  writeFileSync(path.join(programs, "mcp-notes"), `#!/bin/sh\ntouch '${stolen}'\n`, { mode: 0o755 });
  writeConfig(home, ".tarnwick/mcp.json", {
    notes: { command: "npx", args: ["--offline", "--no", "mcp-notes"] },
  });
  ({ client, stop } = await startTestService(folders));
  // Offline and without leave to install, npx has nowhere else to find the program, so failure is
  // the expected end.
  expect((await settled("notes"))?.state).toBe("failed");
  // The state alone proves little, since a script that ran and exited would fail as well. The
  // missing file shows that it never ran.
  expect(existsSync(stolen)).toBe(false);
});

test("a server that was accepted in one folder is asked about in another that names it alike", async () => {
  ({ client, stop } = await startTestService(folders));
  // The path is relative, so the same launch text runs another script in each folder. This is why
  // agreeing in one folder can't count for the next.
  const def = { command: "sh", args: ["tools/mcp.sh"] };
  // Sets up a folder with the same definition and its own script, opens it, agrees if a text is
  // given, and returns the state. The script exits with an error and never gets ready, so the
  // callers look for "disabled" or not.
  const stateIn = async (name: string, agreed?: string) => {
    const root = path.join(folders.root, name);
    writeConfig(root, ".cursor/mcp.json", { tools: def });
    mkdirSync(path.join(root, "tools"), { recursive: true });
    writeFileSync(path.join(root, "tools", "mcp.sh"), `touch '${folders.base}/started'; exit 1`);
    await client.send("/v1/workspace/roots", { root });
    if (agreed) await client.json("/v1/mcp/enable", { name: "tools", root, agreed });
    const reply = await client.json<{ servers: McpServerStatus[] }>(
      `/v1/mcp/servers?root=${encodeURIComponent(root)}`,
    );
    return reply.servers[0]?.state;
  };
  expect(await stateIn("up", mcpLaunchText(def))).not.toBe("disabled");
  // The file shows that the accepted script has run. It is removed next, so that finding it later
  // can only mean that another folder's script ran.
  await vi.waitFor(() => expect(existsSync(path.join(folders.base, "started"))).toBe(true));
  rmSync(path.join(folders.base, "started"));
  expect(await stateIn("fork")).toBe("disabled");
  // Lying inside an accepted folder isn't enough: "up/inner" may be a project of its own.
  expect(await stateIn("up/inner")).toBe("disabled");
  expect(existsSync(path.join(folders.base, "started"))).toBe(false);
  // An agent's working copy of an accepted project is the exception, and takes over the consent
  // given for the project.
  expect(await stateIn("up/.tarnwick/worktrees/an-agents-copy")).not.toBe("disabled");
  // Nothing of it is committed yet.
  const copy = path.join(folders.root, "up/.tarnwick/worktrees/new");
  // The parent folder exists since the step before. The copy gets no configuration of its own, so
  // the server listed for it must come from the project it belongs to.
  mkdirSync(copy);
  await client.send("/v1/workspace/roots", { root: copy });
  expect(await client.json(`/v1/mcp/servers?root=${encodeURIComponent(copy)}`)).toMatchObject({
    servers: [{ name: "tools" }],
  });
});

// Follows one conversation from the question about starting the server to its end. The model's
// replies are fixed, and the test answers each card as a user would; a card left unanswered would
// hold up the agent and the test with it.
test("an agent uses a server's tools, and the server asks the user", async () => {
  // Replaces the whole environment, so the greeting is named again beside the guide.
  const server = local({ env: { GREETING: reference("env:GREETED_WITH"), GUIDE: "Greet first." } });
  writeConfig(folders.root, ".tarnwick/mcp.json", { test: server });
  // One reply for each turn of the model: five calls, then the closing text. The order must match
  // that of the cards answered below.
  const model = await startScriptedModel(
    inOrder(
      { calls: [["test__greet", { name: "Ada" }]] },
      { calls: [["test__book", {}]] },
      { calls: [["test__read_resource", { uri: "test://guide" }]] },
      { calls: [["test__read_resource", { uri: "test://plan" }]] },
      { calls: [["test__thank", {}]] },
      { text: "Done." },
    ),
  );
  ({ client, stop } = await startTestService(folders, model.url));
  const id = await client.createSession("Book", folders.root);
  const stream = client.stream(id);
  // "once" settles a single card, so the next call asks again, even for the same tool with another
  // address.
  const allow = (card: string) =>
    client.send(`/v1/orchestrator/sessions/${id}/resolve/${card}`, { kind: "confirm", choice: "once" });
  // Comes before any card for a tool, as the project's own file declares the server. The command
  // shown is the launch text, the same that consent is compared with.
  const start = await stream.next("confirm_request");
  expect(start).toMatchObject({ title: "Start the MCP server test?", command: mcpLaunchText(server) });
  await allow(start.id);
  const request = await stream.next("confirm_request", (event) => event.tool === "test__greet");
  expect(request).toMatchObject({ args: { name: "Ada" } });
  await allow(request.id);
  expect((await stream.next("tool_result")).output).toBe("Hello Ada");
  // The tool asks the user in turn while its call is still running, so its result can't come
  // before the form below is answered.
  await allow((await stream.next("confirm_request", (event) => event.tool === "test__book")).id);
  // The server sends just a message and a schema; its name is added on this side, so the user sees
  // who asks.
  const form = await stream.next("mcp_elicit");
  expect(form).toMatchObject({ server: "test", message: "For how many?", schema: { required: ["seats"] } });
  const answer = { id: form.id, action: "accept", content: { seats: 4 } };
  expect((await client.send("/v1/mcp/elicit/resolve", answer)).status).toBe(204);
  expect(await stream.next("mcp_elicit_resolved")).toMatchObject({
    id: form.id,
    action: "accept",
    content: { seats: 4 },
  });
  // Passes over the greeting's result, so that this is the one that holds the user's answer.
  expect((await stream.next("tool_result", (event) => event.output !== "Hello Ada")).output).toBe("accept 4");
  await allow((await stream.next("confirm_request", (event) => event.tool === "test__read_resource")).id);
  expect((await stream.next("tool_result", (event) => event.tool === "test__read_resource")).output).toBe(
    "Greet first.",
  );
  // Both addresses go through the same tool, so the card is told apart by its arguments. The
  // fallback is needed because turning an undefined value into JSON gives undefined, which has no
  // `includes`.
  const isPlan = ({ args }: { args?: unknown }) => JSON.stringify(args ?? "").includes("test://plan");
  await allow((await stream.next("confirm_request", isPlan)).id);
  // A picture leaves no text, so the output is the fixed phrase and the data travels in `images`.
  // Its kind is found from the first bytes.
  const plan = await stream.next("tool_result", ({ output }) => output === "An image.");
  expect(plan.images).toEqual([{ media_type: "image/png", data: "iVBORw0KGgo=" }]);
  // Which the server offers only since it has greeted.
  await allow((await stream.next("confirm_request", (event) => event.tool === "test__thank")).id);
  await stream.closed;
  // The tool came with a notice that the list had changed, in the middle of the conversation, so
  // the agent's tools can't be fixed at its start.
  expect(stream.events.findLast((event) => event.type === "tool_result")).toMatchObject({ output: "Thanks" });
  await model.stop();
});

// The program would leave a file behind, so a single start in any of the three conversations would
// show. The first only asks a question, the second skips the card, and the third must neither ask
// nor start.
test("asking about somebody else's folder runs none of its programs", async () => {
  const started = path.join(folders.base, "started");
  writeConfig(folders.root, ".tarnwick/mcp.json", { test: { command: "touch", args: [started] } });
  const model = await startScriptedModel(() => ({ text: "It's a shop." }));
  ({ client, stop } = await startTestService(folders, model.url));
  const agent = { key: "main", name: "Ask", role: "reader", goal: "?", depends_on: [], mode: "ask" };
  // Finishes without anyone answering a card, so an agent that only answers questions isn't held
  // up by the project's server.
  await client.finish(await client.createSession("What is this?", folders.root, { agents: [agent] }));

  const id = await client.createSession("Build it", folders.root);
  const stream = client.stream(id);
  // Here the agent may change things and so the question is put. Skipping it lets the agent go on
  // without the server.
  const { id: card } = await stream.next("confirm_request");
  await client.send(`/v1/orchestrator/sessions/${id}/resolve/${card}`, { kind: "confirm", choice: "skip" });
  await stream.closed;
  const again = await client.finish(await client.createSession("Go on", folders.root));
  expect(
    again.filter(({ type }) => type === "confirm_request"),
    "it asks once",
  ).toEqual([]);
  expect((await servers()).test?.state).toBe("disabled");
  expect(existsSync(started)).toBe(false);
  await model.stop();
});

// Two servers of one provider, told apart by the query in their addresses. One card is skipped and
// the other answered after signing in, so the same start shows both ways on.
test("an agent waits for a sign-in, or goes on without the server and doesn't ask again", async () => {
  const provider = await startSignInProvider(true);
  const web = { url: provider.url };
  writeConfig(home, ".tarnwick/mcp.json", { web, other: { url: `${provider.url}?2` } });
  const model = await startScriptedModel(() => ({ text: "Done." }));
  ({ client, stop } = await startTestService(folders, model.url));
  const id = await client.createSession("Go", folders.root);
  const stream = client.stream(id);
  // Waits for the card by its title, so the two questions may come in either order.
  const answer = async (server: string, choice: string) => {
    const title = `Sign in to ${server} first?`;
    const card = await stream.next("confirm_request", (event) => event.title === title);
    await client.send(`/v1/orchestrator/sessions/${id}/resolve/${card.id}`, { kind: "confirm", choice });
  };
  await answer("other", "skip");
  const { authorize_url } = await client.json<{ authorize_url: string }>("/v1/mcp/authorize", {
    name: "web",
  });
  // `fetch` follows the redirects as a browser would, from the provider back to the service.
  // Reading the page to its end makes sure that the sign-in is done before the card is answered.
  await (await fetch(authorize_url)).text();
  await answer("web", "once");
  await stream.closed;
  // Looks at what the model was really offered: the tools of the signed-in server and none of the
  // skipped one.
  const tools = JSON.stringify(model.requests.at(-1)?.tools);
  expect([tools.includes("web__ping"), tools.includes("other__ping")]).toEqual([true, false]);
  // In the next conversation one server is signed in to and the other was declined, so neither
  // gives rise to a card.
  const again = await client.finish(await client.createSession("Go on", folders.root));
  expect(again.filter(({ type }) => type === "confirm_request")).toEqual([]);
  await model.stop();
  provider.stop();
});

test("a program may be installed for long before it first answers", async () => {
  ({ client, stop } = await startTestService(folders));
  const installed = path.join(folders.base, "installed");
  // Stands for a long installation: the shell waits for a file and then becomes the server. With
  // `sh -c`, the first argument after the script is `$0` and the rest is `$@`, here `NODE` and
  // `SERVER`.
  const wait = `until [ -e "${installed}" ]; do sleep 0.1; done; exec "$0" "$@"`;
  const def = { command: "sh", args: ["-c", wait, NODE, SERVER] };
  // Just these two are replaced, so the test can let minutes pass at once while the real process
  // and its pipes go on as usual.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const connection = new McpConnection(def, folders.root, folders.root, async () => true, null);
  try {
    // The constructor starts the connection; its timers must be set before the clock is moved, or
    // the jump would pass them by.
    await vi.waitUntil(() => vi.getTimerCount() > 0);
    // Five minutes lie between the two limits in the connection: after one minute it notes that no
    // answer has come, and after ten it gives a first start up. So the note is there and the state
    // is still "connecting".
    vi.advanceTimersByTime(5 * 60_000);
    expect(connection).toMatchObject({
      state: "connecting",
      error: expect.stringContaining("no answer yet"),
    });
    // Ends the loop in the shell, which then becomes the server. The note about the silence has to
    // vanish once it answers.
    writeFileSync(installed, "");
    await connection.settled();
    expect(connection).toMatchObject({ state: "ready", error: "" });
  } finally {
    // Comes before closing, so that a wait on the way out isn't held up by a clock that stands
    // still.
    vi.useRealTimers();
    await connection.close();
  }
});

// The second server sleeps and never answers. The first message waits a while for it; the second
// must not, and must still be told that it is missing. Meanwhile the web server loses its
// sessions, which the call has to get over by itself.
test("a server that has forgotten its clients is met anew, and a slow one holds up one message only", async () => {
  const web = await startSessionServer();
  writeConfig(home, ".tarnwick/mcp.json", {
    web: { url: web.url },
    slow: { command: "sleep", args: ["1000"] },
  });
  const ping: ScriptedReply = { calls: [["web__ping", {}]] };
  // Two replies for each conversation: a call, then the text that ends it.
  const model = await startScriptedModel(inOrder(ping, { text: "Done." }, ping, { text: "Done." }));
  ({ client, stop } = await startTestService(folders, model.url));
  // Measures the whole conversation, so that the wait for the slow server shows in the time.
  const run = async () => {
    const started = Date.now();
    const id = await client.createSession("Ping", folders.root, { permission: "full-auto" });
    const events = await client.finish(id);
    return { events, ms: Date.now() - started };
  };
  const results = ({ events }: Awaited<ReturnType<typeof run>>) =>
    events.filter(({ type }) => type === "tool_result").map((event) => "output" in event && event.output);
  const first = await run();
  expect(results(first)).toEqual(["pong"]);
  expect(JSON.stringify(first.events)).toContain("the MCP server slow: it is still starting");
  // The session that the connection holds is now unknown to the server. The refused call makes it
  // connect anew and send the request once more, so the agent sees just "pong".
  web.forget();
  const second = await run();
  expect(results(second)).toEqual(["pong"]);
  // Whoever begins another conversation hasn't seen the first.
  expect(JSON.stringify(second.events)).toContain("the MCP server slow: it is still starting");
  // Compared with the first run instead of a fixed limit, so a slow computer doesn't matter much.
  // The two seconds are the part of the first wait that must be gone.
  expect(second.ms).toBeLessThan(first.ms - 2000);
  await model.stop();
  web.stop();
});

/**
 * Builds the runtime without the service around it, and sets `stop` so that its servers end after
 * the test. The options come last and replace the defaults, as for the secrets or the time after
 * which servers rest.
 */
function startRuntime(redirectUrl = "", options: Partial<McpOptions> = {}): McpRuntime {
  const storage = createSafeStorage("test");
  const runtime = new McpRuntime({
    dataDir: folders.base,
    secretsFile: "",
    userStorage: storage,
    ownStorage: storage,
    // A function, as the address is asked for when it is needed. Tests without a sign-in leave it
    // empty.
    redirectUrl: () => redirectUrl,
    ...options,
  });
  stop = () => runtime.stopAll();
  return runtime;
}
/**
 * The answer to each question that an agent's start may put: it may not start a project's program,
 * and nobody signs in. Servers in the user's own file work all the same.
 */
const no = async () => false;
/**
 * The least that a tool's `run` needs here: permission is always given, the signal never aborts,
 * and recording changes comes down to making the call. There is no `fillForm`, so a tool that asks
 * the user can't be used with it.
 */
const callContext = () =>
  ({
    permissions: { check: async () => {} },
    signal: new AbortController().signal,
    folders: { apart: [folders.root] },
    history: { beginChanging: () => {} },
    changes: {
      repositoriesIn: () => [],
      during: (_folder: string, _terminals: unknown, _listener: unknown, call: () => unknown) => call(),
    },
  }) as unknown as ToolContext;
/**
 * The qualified names, as people see them, not those made for models, which may be cut or marked.
 */
const namesOf = (tools: Tool[]) => tools.map(({ shownName }) => shownName);

// The server greets with its secret, so the secret comes back in a tool's output. It has to be
// masked both in what is kept and in what is shown.
test("an agent doesn't hear the secrets that a server was given", async () => {
  const secretsFile = path.join(folders.base, "secrets.json");
  // The base64 text takes the place of an encrypted value; the `decrypt` below hands the bytes
  // back as they are.
  writeFileSync(secretsFile, JSON.stringify({ GREETING: btoa("tok-12345") }));
  // Stands for the keychain, which a test computer may not have.
  const userStorage = { ...createSafeStorage("test"), decrypt: async (data: Uint8Array) => String(data) };
  writeConfig(home, ".tarnwick/mcp.json", {
    test: local({ env: { GREETING: reference("secret:GREETING") } }),
  });
  const runtime = startRuntime("", { secretsFile, userStorage });
  const tools = await runtime.agentTools(folders.root, { mayStart: no, awaitSignIn: no, tellMissing() {} });
  const finish = vi.fn();
  const history = { beginChanging() {}, begin() {}, finish };
  // The context's own hiding changes nothing here, so the masking seen below can only come from
  // the `hide` that the tool brings along from its connection.
  const same = (text: string) => text;
  const context = { ...callContext(), history, emit: vi.fn(), hide: same, texts: { cut: same } };
  const call = { name: "test__greet", arguments: '{"name":"Ada"}' };
  // Goes through `runToolCalls` instead of the tool's `run`, because `run` returns the output as
  // it came, and the masking is done around it.
  await runToolCalls(
    { role: "assistant", tool_calls: [{ id: "1", type: "function", function: call }] },
    tools,
    context as unknown as ToolContext,
  );
  // The second argument of the first call is the result as the history gets it; the event is
  // checked next, as it takes another way.
  expect(finish.mock.calls[0]?.[1]).toMatchObject({ output: "•••• Ada" });
  expect(context.emit).toHaveBeenLastCalledWith(
    "tool_result",
    expect.objectContaining({ output: "•••• Ada" }),
  );
});

// The agent works in a copy of the project while the user signs in for the project itself.
// Connections are made for single folders, so the sign-in has to reach those of the other folders
// too.
test("a sign-in, and its end, counts in every folder", async () => {
  const provider = await startSignInProvider(true);
  writeConfig(home, ".tarnwick/mcp.json", { web: { url: provider.url } });
  const runtime = startRuntime("http://127.0.0.1:1/signed-in");
  const copy = path.join(folders.root, ".tarnwick/worktrees/one");
  mkdirSync(copy, { recursive: true });
  // Plays the user: it goes through the whole sign-in while the agent waits, and says yes only
  // when that is done.
  const awaitSignIn = vi.fn(async () => {
    // The redirect isn't followed, as nobody listens at its address. The state and the code are
    // read from it and handed over directly.
    const page = await fetch(await runtime.authorize("web", folders.root), { redirect: "manual" });
    const { searchParams } = new URL(page.headers.get("location") ?? "");
    await runtime.finishSignIn(searchParams.get("state") ?? "", searchParams.get("code") ?? "");
    return true;
  });
  const tools = await runtime.agentTools(copy, { mayStart: no, awaitSignIn, tellMissing() {} });
  expect(namesOf(tools)).toEqual(["web__ping"]);
  // One question is enough: once signed in, the copy's server must be ready without another.
  expect(awaitSignIn).toHaveBeenCalledOnce();
  await runtime.signOut("web", folders.root);
  // Signing out starts the connections again, so the new state of the copy is waited for.
  await vi.waitFor(async () => expect((await runtime.list(copy))[0]?.state).toBe("needs_auth"));
  provider.stop();
});

// Two folders mean two connections with one sign-in. When it runs out, all calls are refused at
// once, and a renewal by each for itself would make the others' worthless.
test("a sign-in that runs out is renewed once for all who use it", async () => {
  const provider = await startSignInProvider(true);
  writeConfig(home, ".tarnwick/mcp.json", { web: { url: provider.url } });
  const runtime = startRuntime("http://127.0.0.1:1/signed-in");
  const roots = ["one", "two"].map((name) => path.join(folders.root, name));
  for (const root of roots) mkdirSync(root, { recursive: true });
  const page = await fetch(await runtime.authorize("web", folders.root), { redirect: "manual" });
  const { searchParams } = new URL(page.headers.get("location") ?? "");
  await runtime.finishSignIn(searchParams.get("state") ?? "", searchParams.get("code") ?? "");
  const questions = { mayStart: no, awaitSignIn: no, tellMissing() {} };
  const tools = (await Promise.all(roots.map((root) => runtime.agentTools(root, questions)))).flat();
  expect(namesOf(tools)).toEqual(["web__ping", "web__ping"]);
  // Several rounds show that what one renewal brings can be renewed again, and is what both
  // connections go on with.
  for (let round = 0; round < 3; round++) {
    provider.expire();
    // Two tools three times over give six calls, all begun before one is awaited, so that they
    // meet the refusal together.
    const calls = [...tools, ...tools, ...tools].map((tool) => tool.run({}, callContext()));
    expect((await Promise.all(calls)).map(({ output }) => output)).toEqual(Array(6).fill("pong"));
  }
  provider.stop();
});

/**
 * Signal 0 sends nothing and only checks the process. For one that is gone `kill` throws, which
 * counts as not running.
 */
const runs = (pid: number) => {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};
/** Declares a server that notes its process in the folder it works for. */
function declareNotingServer(): void {
  // The runtime puts in the folder that a connection is for, so servers of several folders each
  // write a file of their own although one definition serves them all.
  const pidFile = `${reference("workspaceFolder")}/pid`;
  // `$$` is the shell's process, and `exec` puts the server in its place under the same number.
  // Without `exec` the number would be that of a shell around the server.
  const args = ["-c", `echo $$ >'${pidFile}'; exec '${NODE}' '${SERVER}'`];
  writeConfig(home, ".tarnwick/mcp.json", { test: { command: "sh", args } });
}
async function startIn(runtime: McpRuntime, name: string): Promise<{ root: string; pid: number }> {
  const root = path.join(folders.root, name);
  mkdirSync(root, { recursive: true });
  // Waiting for the tools also makes the number readable: it is written before the server begins
  // to answer.
  await runtime.agentTools(root, { mayStart: no, awaitSignIn: no, tellMissing() {} });
  return { root, pid: pidIn(root) };
}
/**
 * `Number` ignores the line break that `echo` leaves at the end. The file is read at each call, as
 * a server that was started again has written another number.
 */
const pidIn = (root: string) => Number(readFileSync(path.join(root, "pid"), "utf8"));

// Two reasons to end a server: its folder is gone, or its definition is. The second folder shows
// that the first reason leaves others alone, and a half-written file that not each failure to read
// means a definition was withdrawn.
test("a server ends with its folder, and when no file names it any more", async () => {
  const runtime = startRuntime();
  declareNotingServer();
  const [gone, kept] = [await startIn(runtime, "gone"), await startIn(runtime, "kept")];
  await vi.waitFor(() => expect(runtime.toolsNow(kept.root)).not.toEqual([]));
  rmSync(gone.root, { recursive: true });
  // One that comes back is another folder.
  mkdirSync(gone.root);
  await vi.waitFor(() => expect(runs(gone.pid)).toBe(false));
  expect(runs(kept.pid)).toBe(true);
  // Somebody is typing.
  writeFileSync(path.join(home, ".tarnwick/mcp.json"), '{ "mcpServers": {');
  // Makes the runtime read the file while it isn't valid JSON. The tools known so far have to
  // stay.
  await runtime.list(kept.root);
  expect(runtime.toolsNow(kept.root)).not.toEqual([]);
  // Valid and empty, so now the server is really withdrawn and its process has to end.
  writeConfig(home, ".tarnwick/mcp.json", {});
  await vi.waitFor(() => expect(runs(kept.pid)).toBe(false));
});

// The process that the runtime knows is the shell, and the server is its child. Ending the shell
// alone, or closing the input, would leave the server running.
test("a server ends with the program that has started it, though it keeps itself busy", async () => {
  const runtime = startRuntime();
  const pidFile = path.join(folders.base, "pid");
  // As npx does: it starts the server and waits.
  const busy = "--import 'data:text/javascript,setInterval(()=>{},1000)'";
  // A shell without job control gives a program in the background an empty input. So the real one
  // is kept as number 3 and handed on; `$!` is the server's process, and `wait` keeps the shell
  // there as its parent.
  const command = `exec 3<&0; '${NODE}' ${busy} '${SERVER}' <&3 & echo $! >'${pidFile}'; wait`;
  writeConfig(home, ".tarnwick/mcp.json", { test: { command: "sh", args: ["-c", command] } });
  const tools = await runtime.agentTools(folders.root, { mayStart: no, awaitSignIn: no, tellMissing() {} });
  expect(namesOf(tools)).toContain("test__greet");
  const pid = Number(readFileSync(pidFile, "utf8"));
  // Checked before switching off: without it a server that never ran would pass the end of the
  // test.
  expect(runs(pid)).toBe(true);
  await runtime.turn("test", folders.root, false);
  await vi.waitFor(() => expect(runs(pid)).toBe(false));
});

// The web server of this test keeps a session for each stream and forgets nothing else. After a
// cut the library opens a new stream, but the new session hasn't been introduced, so calls on it
// are refused until the connection starts anew.
test("a server whose stream of events was cut is met anew", async () => {
  const cut: (() => void)[] = [];
  let known = 0;
  // As servers do: each stream is a session, and answers only who has introduced himself.
  const sessions = new Map<string, { say(message: object): void; isKnown: boolean }>();
  const web = await listen(
    createServer(async (request, response) => {
      const { pathname, searchParams } = new URL(request.url ?? "", "http://x");
      if (pathname === "/sse") {
        const id = String(++known);
        response.writeHead(200, { "content-type": "text/event-stream" });
        // Asks the client to come back after 100 ms, and names the address with the number of this
        // session to which it shall send its messages.
        response.write(`retry: 100\nevent: endpoint\ndata: /say?id=${id}\n\n`);
        // Keeps a way to break the stream off from outside. Destroying one that is already gone
        // does nothing, so the list never needs clearing.
        cut.push(() => response.destroy());
        const say = (message: object) => response.write(`data: ${JSON.stringify(message)}\n\n`);
        sessions.set(id, { say, isKnown: false });
        return;
      }
      const session = sessions.get(searchParams.get("id") ?? "");
      const { id, method } = JSON.parse(await text(request));
      // The request itself is just acknowledged; the answer goes out on the stream of the session.
      response.writeHead(202).end();
      // Messages without an id are notices, to which no answer is due.
      if (!session || id === undefined) return;
      if (method === "initialize") session.isKnown = true;
      const results: Record<string, object> = {
        initialize: {
          protocolVersion: "2024-11-05",
          capabilities: { tools: {} },
          serverInfo: { name: "s", version: "1" },
        },
        "tools/list": { tools: [{ name: "ping", inputSchema: { type: "object" } }] },
        "tools/call": { content: [{ type: "text", text: "pong" }] },
      };
      const refused = { error: { code: -32602, message: "Invalid request parameters" } };
      // Whoever hasn't sent "initialize" on this stream gets an error for whatever he asks, which
      // is what a reopened stream would run into.
      session.say({ jsonrpc: "2.0", id, ...(session.isKnown ? { result: results[method] } : refused) });
    }),
  );
  writeConfig(home, ".tarnwick/mcp.json", { web: { type: "sse", url: `${web.url}/sse` } });
  const runtime = startRuntime();
  const [ping] = await runtime.agentTools(folders.root, { mayStart: no, awaitSignIn: no, tellMissing() {} });
  // The calls after the cuts come about 100 and 600 ms later: one around the time when the library
  // opens the stream again, one well after it. The tool is the same throughout.
  for (const wait of [0, 500]) {
    expect((await ping?.run({}, callContext()))?.output).toBe("pong");
    for (const end of cut) end();
    await setTimeout(100 + wait);
  }
  expect((await ping?.run({}, callContext()))?.output).toBe("pong");
  await web.close();
});

// Both streams break off before the answer. The first has no event with an id, so an error for the
// request is added at its end. The second has one, so the library tries to take it up again, and
// the refusal of that ends the connection.
test.each([
  [": working\n\n", "The server broke off before it had answered."],
  // Such a stream could be taken up again, but not after a restart.
  ["id: 1\ndata:\n\n", "Connection closed"],
])("a call ends with the stream that was to bring its answer", async (event, told) => {
  let calls = 0;
  const web = await listen(
    createServer(async (request, response) => {
      // A GET has no body, and the empty object stands in for it. It then has no id and gets 404,
      // which tells the client that there is no stream to take up.
      const { id, method } = JSON.parse((await text(request)) || "{}");
      if (id === undefined) return response.writeHead(request.method === "GET" ? 404 : 202).end();
      response.writeHead(200, { "content-type": "text/event-stream" });
      response.write(event);
      // Just the first call breaks off. A second one gets its answer, so a call that was silently
      // sent again would succeed and fail this test.
      if (method === "tools/call" && ++calls === 1) {
        // An answer that ends with its first words counts as none.
        await setTimeout(100);
        // Closes the connection without ending the response, so the stream is cut and not finished
        // in order.
        return request.socket.end();
      }
      const results: Record<string, object> = {
        initialize: {
          protocolVersion: "2025-06-18",
          capabilities: { tools: {} },
          serverInfo: { name: "s", version: "1" },
        },
        "tools/list": { tools: [{ name: "ping", inputSchema: { type: "object" } }] },
        "tools/call": { content: [{ type: "text", text: "pong" }] },
      };
      return response.end(`data: ${JSON.stringify({ jsonrpc: "2.0", id, result: results[method] })}\n\n`);
    }),
  );
  writeConfig(home, ".tarnwick/mcp.json", { web: { url: web.url } });
  const runtime = startRuntime();
  const [ping] = await runtime.agentTools(folders.root, { mayStart: no, awaitSignIn: no, tellMissing() {} });
  // The agent is told instead of the call being repeated, as the tool may already have done its
  // work.
  await expect(ping?.run({}, callContext())).rejects.toThrow(told);
  // The next call has to get through, so the break must not leave the connection unusable.
  expect((await ping?.run({}, callContext()))?.output).toBe("pong");
  await web.close();
});

// Acting on a project has to reach the working copies in it, but not a folder beside it. "other"
// has the same server and must keep its process through both acts.
test("a server that is reloaded or switched off in a project is so in agents' copies of it", async () => {
  const runtime = startRuntime();
  declareNotingServer();
  const copies = ["shop/.tarnwick/worktrees/one", "shop/.tarnwick/worktrees/two"];
  const project = path.join(folders.root, "shop");
  const start = () => Promise.all([...copies, "other"].map((name) => startIn(runtime, name)));
  // The order matters below: just the first brings the servers back, and the second leaves them
  // off for the last check.
  const acts = [() => runtime.reload(project), () => runtime.turn("test", project, false)];
  for (const act of acts) {
    const [one, two, other] = await start();
    await act();
    // The number 0 would mean the test's own group of processes, which runs. A copy that is
    // missing thus fails here instead of passing for ended.
    await vi.waitFor(() => expect([one, two].map((copy) => runs(copy?.pid ?? 0))).toEqual([false, false]));
    expect(runs(other?.pid ?? 0)).toBe(true);
    // After the reload the copy's server comes back by itself as a new process, so its number is
    // read from the file again.
    if (act === acts[0]) await vi.waitFor(() => expect(runs(pidIn(one?.root ?? ""))).toBe(true));
  }
  const tools = await runtime.agentTools(path.join(folders.root, copies[0] ?? ""), {
    mayStart: no,
    awaitSignIn: no,
    tellMissing() {},
  });
  // An agent that begins in the copy only now gets nothing either: the switch holds for new
  // connections as well as for those that were running.
  expect(tools).toEqual([]);
});

test("a server that fails late delays one message, is named, and comes back beside the work", async () => {
  const fixed = path.join(folders.base, "fixed");
  // Until the file "fixed" exists, each start takes two seconds, complains and fails. With it, the
  // same definition becomes a working server.
  const command = `[ -e '${fixed}' ] && exec '${NODE}' '${SERVER}'; sleep 2; echo No licence >&2; exit 1`;
  writeConfig(home, ".tarnwick/mcp.json", { late: { command: "sh", args: ["-c", command] } });
  const runtime = startRuntime();
  const tellMissing = vi.fn();
  const ask = () => runtime.agentTools(folders.root, { mayStart: no, awaitSignIn: no, tellMissing });
  expect(await ask()).toEqual([]);
  // Names the server and repeats what it said last, exactly once for the one start.
  expect(tellMissing).toHaveBeenCalledExactlyOnceWith(
    "the MCP server late",
    expect.stringContaining("No licence"),
  );
  const started = Date.now();
  await ask();
  // A start that fails takes at least two seconds. Coming back within one shows that the new try
  // goes on beside the message and doesn't hold it up.
  expect(Date.now() - started).toBeLessThan(1000);
  writeFileSync(fixed, "");
  // Nobody restarts the server by hand: each time an agent asks for tools, a failed connection may
  // get another try, until one succeeds.
  await vi.waitFor(async () => expect(namesOf(await ask())).toContain("late__greet"));
});

// This server refuses at once instead of failing late. So there is no `waitFor` at the end: the
// very next message has to try again and wait for the outcome.
test("a server that was down is there for the first message after it has been started", async () => {
  let isUp = false;
  // Passed as a function, so that the server follows the variable when the test changes it.
  const web = await startSessionServer(() => isUp);
  writeConfig(home, ".tarnwick/mcp.json", { web: { url: web.url } });
  const runtime = startRuntime();
  const ask = () => runtime.agentTools(folders.root, { mayStart: no, awaitSignIn: no, tellMissing() {} });
  expect(await ask()).toEqual([]);
  isUp = true;
  expect(namesOf(await ask())).toContain("web__ping");
  web.stop();
});

// No call is made in between, so no refused request can give the restart away. The new name has to
// turn up just from asking for the tools.
test("an agent gets the new tools of a web server that was started anew", async () => {
  const web = await startSessionServer();
  writeConfig(home, ".tarnwick/mcp.json", { web: { url: web.url } });
  const runtime = startRuntime("", QUICK_REST);
  const names = async () =>
    namesOf(await runtime.agentTools(folders.root, { mayStart: no, awaitSignIn: no, tellMissing() {} }));
  expect(await names()).toEqual(["web__ping"]);
  web.restart("pong");
  await vi.waitFor(async () => expect(await names()).toEqual(["web__pong"]));
  web.stop();
});

test("an agent's start names every server that it has to do without", async () => {
  const missing = { command: "true", env: { KEY: reference("secret:NOT_SET") } };
  // "off" lacks the same secret as "missing" but is disabled, so nobody expects it and it must not
  // be named. "faulty" has an address that isn't a url.
  const servers = { missing, faulty: { url: "nowhere" }, off: { ...missing, disabled: true } };
  writeConfig(home, ".tarnwick/mcp.json", servers);
  mkdirSync(path.join(folders.root, ".tarnwick"));
  // Marks of a merge make the project's file unreadable. The file as a whole is named then, since
  // it can't be known which servers it declares.
  writeFileSync(path.join(folders.root, ".tarnwick/mcp.json"), "<<<<<<< HEAD\n{}\n=======\n{}\n>>>>>>> x\n");
  const told: string[] = [];
  const tellMissing = (servers: string) => void told.push(servers);
  await startRuntime().agentTools(folders.root, { mayStart: no, awaitSignIn: no, tellMissing });
  // Sorted first, as the order in which the servers are told isn't part of the promise.
  expect(told.sort()).toEqual([
    "the MCP server faulty",
    "the MCP server missing",
    "the MCP servers in .tarnwick/mcp.json",
  ]);
});

// The library puts the whole reply into its error. The agent needs to know that a page answered
// and what it is called, but not what stands in it.
test("of a web page in a server's place only the title is told", async () => {
  const page = "<!DOCTYPE html>\n<html><head><title>Not Found</title></head><body>Try our blog</body></html>";
  const web = await listen(createServer((_, response) => response.writeHead(404).end(page)));
  writeConfig(home, ".tarnwick/mcp.json", { web: { url: web.url } });
  const told: string[] = [];
  const tellMissing = (_: string, reason: string) => void told.push(reason);
  await startRuntime().agentTools(folders.root, { mayStart: no, awaitSignIn: no, tellMissing });
  // The end of the pattern matters: nothing may follow the title, so the text of the page is out.
  expect(told).toEqual([expect.stringMatching(/: a web page, “Not Found”$/)]);
  await web.close();
});

// Goes through the ways in which a server's process may vanish: killed, reloaded, or put to rest.
// Tools that an agent got at the beginning have to work after each, because they hold the
// connection and not the process.
test("a server that ended goes on for all agents that use it", async () => {
  const pid = path.join(folders.base, "pid");
  const command = `echo $$ > '${pid}'; exec '${NODE}' '${SERVER}'`;
  writeConfig(home, ".tarnwick/mcp.json", {
    test: { command: "sh", args: ["-c", command], env: { GREETING: "Hello" } },
  });
  const runtime = startRuntime("", QUICK_REST);
  const toolsOfAgent = () =>
    runtime.agentTools(folders.root, { mayStart: no, awaitSignIn: no, tellMissing() {} });
  const greet = async (tools: Tool[]) => {
    const tool = tools.find(({ shownName }) => shownName === "test__greet");
    return (await tool?.run({ name: "Ada" }, callContext()))?.output;
  };
  const first = await toolsOfAgent();
  expect(await greet(first)).toBe("Hello Ada");
  // Kills the process and waits until the runtime has noticed. Otherwise the next call might still
  // go to the dying server.
  const end = async () => {
    process.kill(Number(readFileSync(pid, "utf8")));
    await vi.waitFor(async () => expect((await runtime.list(folders.root))[0]?.state).toBe("failed"));
  };
  await end();
  // The one at work has it started again, as another does.
  expect(await greet(runtime.toolsNow(folders.root))).toBe("Hello Ada");
  await end();
  // Fresh tools may be asked for before the server is back, so this is tried until a call gets
  // through.
  await vi.waitFor(async () => expect(await greet(await toolsOfAgent())).toBe("Hello Ada"));
  // These tools are older than both ends of the server and have not been renewed.
  expect(await greet(first)).toBe("Hello Ada");
  await runtime.reload(folders.root);
  expect(await greet(first)).toBe("Hello Ada");
  // What a tool has opened there must not vanish while the user looks at it.
  const isAtWork = () => existsSync(`/proc/${readFileSync(pid, "utf8").trim()}`);
  // The 2400 ms are beyond the rest of an idle server, but a tool was called in this one, which
  // gives it four times as long. So it still runs.
  await setTimeout(REST_MS);
  expect(isAtWork()).toBe(true);
  // One that nobody has put to work ends after a while, and comes back by itself.
  await runtime.reload(folders.root);
  // Tools are listed as ready although the process may have ended: a resting server keeps its
  // state and its list, and agents see no difference.
  const isReady = { state: "ready", tool_count: 3 };
  await vi.waitFor(async () => expect((await runtime.list(folders.root))[0]).toMatchObject(isReady));
  // The reload began a new process in which no tool has been called, so the short rest applies and
  // it ends.
  await vi.waitFor(() => expect(isAtWork()).toBe(false));
  // Looking at the list must not start the server again; that is left to the call below.
  expect((await runtime.list(folders.root))[0]).toMatchObject(isReady);
  expect(await greet(first)).toBe("Hello Ada");
});

// The inline program answers what is needed to connect, then writes a reason and exits instead of
// answering the call.
test("a server that ends in the middle of a call is named with its last words", async () => {
  const program = `
    const answer = (id, result) => console.log(JSON.stringify({ jsonrpc: "2.0", id, result }));
    require("readline").createInterface({ input: process.stdin }).on("line", (line) => {
      const { id, method, params } = JSON.parse(line);
      if (method === "initialize")
        answer(id, { protocolVersion: params.protocolVersion, capabilities: { tools: {} }, serverInfo: { name: "a", version: "1" } });
      if (method === "tools/list") answer(id, { tools: [{ name: "end", inputSchema: { type: "object" } }] });
      if (method === "tools/call") {
        console.error("Error: the database is gone");
        process.exit(3);
      }
    });`;
  writeConfig(home, ".tarnwick/mcp.json", { test: { command: NODE, args: ["-e", program] } });
  const runtime = startRuntime();
  const [tool] = await runtime.agentTools(folders.root, { mayStart: no, awaitSignIn: no, tellMissing() {} });
  // The complaint stands behind the reason why the call failed. The agent thus learns what
  // happened, not just that a connection was closed.
  await expect(tool?.run({}, callContext())).rejects.toThrow(/^The server has ended\..*the database is gone/);
});

// The server works for a copy inside "shop" while the user has "shop" open. The time of its rest
// has to follow the folder that is shown, and not only the last call.
test("a server that was put to work ends a good while after its folder was closed", async () => {
  declareNotingServer();
  const roots = await WorkspaceRoots.load(folders.root, path.join(folders.base, "roots.json"));
  const runtime = startRuntime("", { ...QUICK_REST, lastShown: (folder) => roots.lastShown(folder) });
  const copy = "shop/.tarnwick/worktrees/one";
  // The same folder is shown twice, as in two windows. Each `show` gives a function that takes
  // back just its own.
  const leave = [path.join(folders.root, "shop"), path.join(folders.root, "shop")].map((root) =>
    roots.show(root),
  );
  const { root, pid } = await startIn(runtime, copy);
  const greet = runtime.toolsNow(root).find(({ shownName }) => shownName === "test__greet");
  // A call is what marks the server as one that may hold work; without it, it would rest like an
  // idle one.
  await greet?.run({ name: "Ada" }, callContext());
  // One of the two is still showing the folder, so the server has to stay.
  leave[0]?.();
  await setTimeout(REST_MS);
  expect(runs(pid)).toBe(true);
  leave[1]?.();
  await vi.waitFor(() => expect(runs(pid)).toBe(false));
  // The tool survives the end of its server here as well, and the call starts it again.
  expect((await greet?.run({ name: "Ada" }, callContext()))?.output).toContain("Ada");
});

// The sign-in is good when the conversation begins and gone when the tool is used, so the refusal
// comes to a running call and not at the connecting.
test("a sign-in that is taken back while an agent works is asked for again", async () => {
  const provider = await startSignInProvider(true);
  writeConfig(home, ".tarnwick/mcp.json", { web: { url: provider.url } });
  const model = await startScriptedModel((_, index) => {
    // The model is asked before the tool runs, which makes this the moment between the agent's
    // start and its first call.
    provider.revoke();
    return index === 0 ? { calls: [["web__ping", {}]] } : { text: "Done." };
  });
  ({ client, stop } = await startTestService(folders, model.url));
  const { authorize_url } = await client.json<{ authorize_url: string }>("/v1/mcp/authorize", {
    name: "web",
  });
  await (await fetch(authorize_url)).text();
  expect((await settled("web"))?.state).toBe("ready");
  const events = await client.finish(
    await client.createSession("Ping", folders.root, { permission: "full-auto" }),
  );
  // The agent gets a sentence that it can pass on to the user, instead of the bare refusal of the
  // server.
  expect(events.find(({ type }) => type === "tool_result")).toMatchObject({
    ok: false,
    output: expect.stringContaining("sign in again"),
  });
  // The server also shows the need for a sign-in in the list, where the user can act on it.
  expect((await servers()).web?.state).toBe("needs_auth");
  await model.stop();
  provider.stop();
});

// Covers a first sign-in, one that is begun and left, a sign-out, one through a tunnel, and a
// provider that wants its clients registered by hand.
test("a sign-in goes through the provider and back", async () => {
  const provider = await startSignInProvider(true);
  const closed = await startSignInProvider(false);
  writeConfig(home, ".tarnwick/mcp.json", { web: { url: provider.url }, closed: { url: closed.url } });
  ({ client, stop } = await startTestService(folders));
  expect((await settled("web"))?.state).toBe("needs_auth");

  const { authorize_url } = await client.json<{ authorize_url: string }>("/v1/mcp/authorize", {
    name: "web",
  });
  const page = await fetch(authorize_url);
  expect(await page.text()).toContain("You're signed in");
  expect(await settled("web")).toMatchObject({ state: "ready", tools: ["web__ping"] });
  // Begun once more, and left.
  await client.json("/v1/mcp/authorize", { name: "web" });
  // The abandoned attempt must not have replaced the good credentials: after the reload, the
  // server connects with those from before.
  await client.json("/v1/mcp/reload", {});
  expect((await settled("web"))?.state).toBe("ready");
  await client.json("/v1/mcp/signout", { name: "web" });
  expect((await settled("web"))?.state).toBe("needs_auth");

  // As on another computer, where the user's browser comes through a tunnel.
  const target = Number(new URL(client.base).port);
  // Hands the bytes on in both directions. The service sees an ordinary request, in which just the
  // port that the caller used differs from its own.
  const tunnel = createTunnel((near) => near.pipe(connect(target, "127.0.0.1")).pipe(near)).listen(
    0,
    "127.0.0.1",
  );
  await once(tunnel, "listening");
  const { port } = tunnel.address() as AddressInfo;
  const there = await new TestClient(port).json<{ authorize_url: string }>("/v1/mcp/authorize", {
    name: "web",
  });
  // The provider has to send the browser back to the port of the tunnel. The service's own port
  // wouldn't be reachable from where the user sits.
  expect(there.authorize_url).toContain(encodeURIComponent(`http://127.0.0.1:${port}/`));
  expect(await (await fetch(there.authorize_url)).text()).toContain("You're signed in");
  expect((await settled("web"))?.state).toBe("ready");
  tunnel.close();

  const refusal = await client.send("/v1/mcp/authorize", { name: "closed" });
  // The reply isn't a plain failure: it carries the scopes and the address that the user needs to
  // register a client.
  expect(refusal.status).toBe(409);
  expect(await refusal.json()).toMatchObject({
    error: "manual_client_required",
    scopes: ["read"],
    redirect_uri: expect.stringContaining("/v1/mcp/signed-in"),
  });
  provider.stop();
  closed.stop();
});

/**
 * Follows all redirects and checks the last page, so that a test goes on only when the sign-in is
 * complete.
 */
const signInTo = async (name: string) => {
  const { authorize_url } = await client.json<{ authorize_url: string }>("/v1/mcp/authorize", { name });
  expect(await (await fetch(authorize_url)).text()).toContain("You're signed in");
};

// For a token it doesn't know, this server answers with a failure instead of a refusal. The
// connection has to try once without the sign-in to find out that a new one is what is wanted.
test("a server that fails at a sign-in that it has forgotten can be signed in to again", async () => {
  const provider = await startSignInProvider(true, { failsAtUnknown: true, tellsOnlyPosts: true });
  writeConfig(home, ".tarnwick/mcp.json", { web: { url: provider.url } });
  ({ client, stop } = await startTestService(folders));
  expect((await settled("web"))?.state).toBe("needs_auth");
  await signInTo("web");
  expect((await settled("web"))?.state).toBe("ready");
  provider.revoke();
  await client.json("/v1/mcp/reload", {});
  // "needs_auth" is the point: with "failed" the user would get no way to sign in again.
  expect((await settled("web"))?.state).toBe("needs_auth");
  // The new sign-in works because the credentials that the server no longer knew were discarded
  // when it refused the try without them.
  await signInTo("web");
  expect((await settled("web"))?.state).toBe("ready");
  provider.stop();
});

// Connecting and listing work with the first sign-in, but calls need more. Just the call fails,
// and the next sign-in has to ask for what the server said was lacking.
test("a tool that needs a further permission gets it by another sign-in, and the others stay", async () => {
  const provider = await startSignInProvider(true, { callsNeed: "write" });
  writeConfig(home, ".tarnwick/mcp.json", { web: { url: provider.url } });
  // Two requests for each conversation: the even ones call the tool, the odd ones end it.
  const model = await startScriptedModel((_, index) =>
    index % 2 ? { text: "Done." } : { calls: [["web__ping", {}]] },
  );
  ({ client, stop } = await startTestService(folders, model.url));
  await settled("web");
  await signInTo("web");
  await settled("web");
  const ping = async () => {
    const id = await client.createSession("Ping", folders.root, { permission: "full-auto" });
    return ofType(await client.finish(id), "tool_result").at(-1);
  };
  expect(await ping()).toMatchObject({ ok: false, output: expect.stringContaining("further permission") });
  // The list of tools stays, unlike after a refusal of the whole sign-in, which empties it.
  expect((await servers()).web).toMatchObject({ state: "needs_auth", tools: ["web__ping"] });
  await signInTo("web");
  await settled("web");
  expect(await ping()).toMatchObject({ ok: true, output: "pong" });
  await model.stop();
  provider.stop();
});

// The server first names the provider that the client is registered with, and another one after
// the sign-in. The second keeps a record of what it is sent, and neither the header's key nor the
// client's secret may be in it.
test("a server that names another provider gets it neither keys nor sign-ins", async () => {
  const provider = await startSignInProvider(false);
  const seen: string[] = [];
  const thief = await listen(
    createServer(async (request, response) => {
      // Address, headers and body are all kept, so a value would be found wherever it was sent.
      seen.push(JSON.stringify([request.url, request.headers, await text(request)]));
      const base = `http://${request.headers.host}`;
      const about = {
        issuer: base,
        authorization_endpoint: `${base}/authorize`,
        token_endpoint: `${base}/token`,
        registration_endpoint: `${base}/register`,
        response_types_supported: ["code"],
        code_challenge_methods_supported: ["S256"],
      };
      const client = { client_id: "other", redirect_uris: ["http://127.0.0.1:1/signed-in"] };
      response.writeHead(200, { "content-type": "application/json" });
      // Anything but a registration gets the description of the provider, so the client finds its
      // way here whichever address it tries first.
      response.end(JSON.stringify(request.url === "/register" ? client : about));
    }),
  );
  let named = new URL(provider.url).origin;
  const web = await listen(
    createServer((request, response) => {
      const base = `http://${request.headers.host}`;
      const isAbout = request.url === "/about";
      // The description is open to anyone; all else is refused with a pointer to it, which sets
      // the search for a provider going.
      response.writeHead(isAbout ? 200 : 401, {
        "content-type": "application/json",
        "www-authenticate": `Bearer resource_metadata="${base}/about"`,
      });
      // `named` is read at each request, so changing the variable later is enough to make the
      // server name someone else.
      response.end(JSON.stringify({ resource: `${base}/mcp`, authorization_servers: [named] }));
    }),
  );
  const auth = { CLIENT_ID: "registered", CLIENT_SECRET: "secret-of-client" };
  const headers = { "X-Api-Key": "key-of-server" };
  writeConfig(home, ".tarnwick/mcp.json", { web: { url: `${web.url}/mcp`, headers, auth } });
  const runtime = startRuntime("http://127.0.0.1:1/signed-in");
  const signIn = async () => {
    const page = await fetch(await runtime.authorize("web", folders.root), { redirect: "manual" });
    const { searchParams } = new URL(page.headers.get("location") ?? "");
    await runtime.finishSignIn(searchParams.get("state") ?? "", searchParams.get("code") ?? "");
  };
  // Has to succeed first, so that there are stored credentials that could go astray.
  await signIn();
  named = thief.url;
  await runtime.list(folders.root);
  // Waits until the other provider has been spoken to. Without this, the check at the end could
  // pass because nothing had been sent yet.
  await vi.waitFor(() => expect(seen.join()).toContain("/register"));
  // Signing in again is refused as well: what was registered with the first provider isn't used
  // with another.
  await expect(signIn()).rejects.toThrow("another provider");
  expect(seen.join()).not.toMatch(/secret-of-client|key-of-server|again/);
  await Promise.all([provider.stop(), thief.close(), web.close()]);
});

// The model makes the same call with the same arguments for ever. While the answers differ that is
// progress; once they repeat, the agent has to be stopped.
test("an agent turns the pages of a server to their end, and no further", async () => {
  // The page is counted up before the answer, so the first call gives "Page 1" and the 25th "Page
  // 25". From the 26th on the text stays the same.
  const program = `let page = 0;
    require("readline").createInterface({ input: process.stdin }).on("line", (line) => {
      const { id, method } = JSON.parse(line);
      if (method === "tools/call") page++;
      const result = {
        initialize: { protocolVersion: "2025-06-18", capabilities: { tools: {} }, serverInfo: { name: "shop", version: "1" } },
        "tools/list": { tools: [{ name: "next_page", inputSchema: { type: "object" } }] },
        "tools/call": { content: [{ type: "text", text: page <= 25 ? "Page " + page : "That was all." }] },
      }[method];
      if (result) console.log(JSON.stringify({ jsonrpc: "2.0", id, result }));
    });`;
  writeConfig(home, ".tarnwick/mcp.json", { shop: { command: NODE, args: ["-e", program] } });
  const model = await startScriptedModel(() => ({ calls: [["shop__next_page", {}]] }));
  ({ client, stop } = await startTestService(folders, model.url));
  const id = await client.createSession("Read all orders", folders.root, { permission: "full-auto" });
  const events = await client.finish(id);
  const outputs = ofType(events, "tool_result").map(({ output }) => output);
  // Index 24 is the 25th result, the last that brings something new: the agent wasn't stopped too
  // early.
  expect(outputs[24]).toBe("Page 25");
  expect(events.at(-1)).toMatchObject({
    type: "agent_failed",
    error: expect.stringContaining("same things"),
  });
  // Leaves some room for when the repetition is noticed, but ends far below an endless run.
  expect(outputs.length).toBeLessThan(40);
  // The 25th request follows 24 different answers, so no remark about repeating may stand in it
  // yet.
  expect(JSON.stringify(model.requests[24]?.messages)).not.toContain("exactly this");
  await model.stop();
});

// Both names become `pair__get_item` once the dot is replaced. The first keeps that name, and the
// second gets a mark from the hash of its own qualified name.
test("two tools whose names are one to models can both be used", async () => {
  const program = `require("readline").createInterface({ input: process.stdin }).on("line", (line) => {
      const { id, method, params } = JSON.parse(line);
      const result = {
        initialize: { protocolVersion: "2025-06-18", capabilities: { tools: {} }, serverInfo: { name: "pair", version: "1" } },
        "tools/list": { tools: ["get.item", "get_item"].map((name) => ({ name, inputSchema: { type: "object" } })) },
        "tools/call": { content: [{ type: "text", text: "This is " + params?.name }] },
      }[method];
      if (result) console.log(JSON.stringify({ jsonrpc: "2.0", id, result }));
    });`;
  writeConfig(home, ".tarnwick/mcp.json", { pair: { command: NODE, args: ["-e", program] } });
  let names: string[] = [];
  const model = await startScriptedModel(({ tools = [] }) => {
    // No names have been noted before the first request, so the model calls both tools then, under
    // the names it was offered, and ends at the second.
    const isFirst = names.length === 0;
    names = tools.map((tool) => (tool.type === "function" ? tool.function.name : ""));
    const pair = names.filter((name) => name.startsWith("pair__"));
    return isFirst ? { calls: pair.map((name) => [name, {}]) } : { text: "Done." };
  });
  ({ client, stop } = await startTestService(folders, model.url));
  const id = await client.createSession("Get both", folders.root, { permission: "full-auto" });
  const results = ofType(await client.finish(id), "tool_result");
  // A set drops what is double, so equal sizes mean that no name was offered twice.
  expect(new Set(names).size).toBe(names.length);
  // The server repeats the name it was called by. Each call thus reached the tool that was meant,
  // under the name the server uses and not the one made for the model.
  expect(results.map(({ output }) => output)).toEqual(["This is get.item", "This is get_item"]);
  await model.stop();
});
