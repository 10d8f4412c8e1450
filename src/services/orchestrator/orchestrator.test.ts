/*
 * Runs the service calls against a local HTTP server and checks which requests they send and how
 * they treat failures. A test shapes the replies through `answer` and reads what arrived from
 * `server.requests`; before each test the hooks clear that record, restore a plain reply and point
 * the override back at the server. The active root and the `tarnwick` global are shared state too,
 * so they are reset after use. The stream test brings its own WebSocket server.
 */
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { WebSocketServer } from "ws";
import type { SessionSpec } from "../../lib/orchestratorApi.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { sendJson, startTestServer, type TestHandler, type TestServer } from "../testing/httpServer.ts";
import { setWorkspaceRoot } from "../workspace/root.ts";
import {
  checkOrchestratorHealth,
  createSession,
  exec,
  getOrchestratorBaseUrl,
  getOrchestratorOverride,
  initOrchestratorBaseUrl,
  listMemoryFiles,
  listTree,
  onOrchestratorOverrideChanged,
  openSessionStream,
  readFile,
  readFileBytes,
  registerRoot,
  resolveCard,
  setOrchestratorOverride,
  steerSession,
  writeFile,
} from "./index.ts";

let server: TestServer;
let answer: TestHandler;
beforeAll(async () => {
  // Looks `answer` up at each request, so a test can swap the reply while the one server keeps
  // running.
  server = await startTestServer((request, response) => answer(request, response));
});
afterAll(() => server.close());
beforeEach(() => {
  server.requests.length = 0;
  answer = () => ({});
  setOrchestratorOverride(server.url);
});
afterEach(() => setWorkspaceRoot(null));

const spec = { goal: "go", root: "" } as SessionSpec;
const lastRequest = () => server.requests.at(-1);

describe("base address", () => {
  it("follows the window's override, else the shell, else the default", async () => {
    const heard: (string | null)[] = [];
    const stop = onOrchestratorOverrideChanged((override) => heard.push(override));
    setOrchestratorOverride("http://127.0.0.1:9/");
    expect([getOrchestratorOverride(), getOrchestratorBaseUrl()]).toEqual(
      Array(2).fill("http://127.0.0.1:9"),
    );
    setOrchestratorOverride("");
    expect(getOrchestratorBaseUrl()).toBe("http://localhost:8088");
    stop();
    setOrchestratorOverride(null);
    // The empty string is heard as null, and the address has lost its trailing slash. Setting null
    // after `stop` adds no third entry.
    expect(heard).toEqual(["http://127.0.0.1:9", null]);
    Object.assign(globalThis, { tarnwick: { orchestratorUrl: async () => "http://localhost:7000/" } });
    await initOrchestratorBaseUrl();
    expect(getOrchestratorBaseUrl()).toBe("http://localhost:7000");
    Reflect.deleteProperty(globalThis, "tarnwick");
    await initOrchestratorBaseUrl();
  });
});

describe("workspace calls", () => {
  it("name the active root only where the caller names none", async () => {
    answer = () => [];
    await listTree();
    expect(lastRequest()?.url).toBe("/v1/workspace/tree?path=");
    setWorkspaceRoot("/my work");
    await listTree("a b");
    expect(lastRequest()?.url).toBe("/v1/workspace/tree?path=a%20b&root=%2Fmy%20work");
    // An explicit empty root wins over the active `/my work`, because `effectiveRoot` falls back
    // only on null or undefined; `fileQuery` then leaves `root` out. `é` becomes its two UTF-8
    // bytes, `%C3%A9`.
    await readFile("é.md", "");
    expect(lastRequest()?.url).toBe("/v1/workspace/file?path=%C3%A9.md");
    await exec("ls");
    expect(lastRequest()?.body).toEqual({ cmd: "ls", cwd: "", root: "/my work", tty: false });
    await exec("ls", "sub", "", { tty: true });
    expect(lastRequest()?.body).toEqual({ cmd: "ls", cwd: "sub", root: "", tty: true });
    await writeFile("a.txt", "text", "/other");
    expect(lastRequest()).toMatchObject({
      method: "PUT",
      body: { path: "a.txt", content: "text", root: "/other" },
    });
    await readFileBytes("a b.png", "/r");
    expect(lastRequest()?.url).toBe("/v1/workspace/raw?path=a%20b.png&root=%2Fr");
  });

  it("report a refusal with its status, but a failing command as an answer", async () => {
    // Only the command `false` gets a normal reply, with exit code 1. Other requests get status
    // 500, with a JSON string as body, hence the quotes in the expected messages.
    answer = (request, response) =>
      request.url.endsWith("/exec") && (request.body as { cmd: string }).cmd === "false"
        ? { code: 1, stdout: "", stderr: "" }
        : sendJson(response, 500, "broken");
    expect((await exec("false")).code).toBe(1);
    await expect(exec("x")).rejects.toThrow('exec failed: 500 "broken"');
    await expect(readFile("x")).rejects.toThrow('readFile failed: 500 "broken"');
    await expect(resolveCard("s", "c", { kind: "confirm", choice: "once" })).rejects.toThrow(
      'resolveCard failed: 500 "broken"',
    );
    // Steering and listing turn the 500 into a value, `reply.ok` and an empty array, where the
    // calls above throw. `registerRoot` passes here simply by not rejecting.
    expect(await steerSession("s", "left")).toBe(false);
    expect(await listMemoryFiles("")).toEqual([]);
    expect(lastRequest()?.url).toBe("/v1/memory/list?root=");
    await registerRoot("/r");
  });
});

it("tells how to get on when the service can't be reached", async () => {
  setOrchestratorOverride("http://127.0.0.1:9");
  expect([await checkOrchestratorHealth(), await steerSession("s", "m"), await listMemoryFiles("/")]).toEqual(
    [false, false, []],
  );
  await expect(createSession(spec)).rejects.toThrow("Can't reach the orchestrator at http://127.0.0.1:9.");
  await expect(exec("ls")).rejects.toThrow();
});

it("opens a folder as soon as the service has started, and reads it then", async () => {
  Object.assign(globalThis, { tarnwick: {} });
  setOrchestratorOverride("http://127.0.0.1:9");
  // `registerRoot` notes its registration before its first await, so `exec`, called in the same
  // tick, finds it through `foldersKnown` and waits. The override names the running server only
  // after 100 ms, and the folder must be registered before the command is sent.
  const opened = registerRoot("/r");
  const listed = exec("ls", "", "/r");
  setTimeout(() => setOrchestratorOverride(server.url), 100);
  await Promise.all([opened, listed]);
  Reflect.deleteProperty(globalThis, "tarnwick");
  expect(server.requests.map(({ url }) => url)).toEqual([
    "/health",
    "/v1/workspace/roots",
    "/v1/workspace/exec",
  ]);
});

it("takes a service that is slow to answer for an unhealthy one", async () => {
  // This reply never settles, so only a time limit within the health check can end the wait.
  answer = () => new Promise(() => {});
  const start = performance.now();
  expect(await checkOrchestratorHealth()).toBe(false);
  expect(performance.now() - start).toBeLessThan(15_000);
});

it("goes on after a message or a listener that fails, and reports the end", async () => {
  const sockets = new WebSocketServer({ port: 0, host: "127.0.0.1" });
  await new Promise((resolve) => sockets.once("listening", resolve));
  sockets.on("connection", (socket, request) => {
    // The first message fails in `JSON.parse`; the second reaches `ids` before `take` throws. Each
    // error is caught for its own message, so `2` and the request's path still arrive.
    for (const message of ["no JSON", '{"id":"1"}', '{"id":"2"}']) socket.send(message);
    socket.send(JSON.stringify({ id: request.url }));
    socket.close();
  });
  setOrchestratorOverride(`http://127.0.0.1:${(sockets.address() as { port: number }).port}`);
  const ids: string[] = [];
  await new Promise<void>((resolve) => {
    const take = (event: SessionEvent) => {
      ids.push(event.id);
      if (event.id === "1") throw new Error("a view failed");
    };
    // `resolve` serves as `onClose`, so the ids are compared only once the socket has closed.
    openSessionStream("s1", take, resolve);
  });
  sockets.close();
  expect(ids).toEqual(["1", "2", "/v1/orchestrator/sessions/s1/stream"]);
});
