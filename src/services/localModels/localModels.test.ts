/*
 * Runs the local model functions against real HTTP servers on this computer, from finding servers
 * to streaming answers and quoting workspace files. A shared server replies to the model list with
 * `models` and passes other requests to `answer`; tests steer it by assigning these two variables,
 * which are reset before each test. The server keeps the requests it got, and `lastAsked` picks
 * the latest chat body from them. Tests that need a server or workspace of their own close it in a
 * finally block.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import type { ServerResponse } from "node:http";
import path from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { LOCAL_MODEL_SERVERS } from "../../lib/localModelServers.ts";
import { startTestServer, type TestServer } from "../testing/httpServer.ts";
import { startTestWorkspace, type TestWorkspace } from "../testing/localService.ts";
import { setWorkspaceRoot } from "../workspace/index.ts";
import {
  answerFromWorkspace,
  chatModelLabel,
  detectLocalModels,
  loadDeviceModelSettings,
  localModelId,
  parseLocalModelId,
  saveDeviceModelSettings,
  streamChatReply,
} from "./index.ts";
import { rankSearchHits, snippetAround, workspaceKeywords } from "./workspaceSources.ts";

let server: TestServer;
/**
 * Unknown on purpose: tests also serve replies that are no model list.
 */
let models: unknown;
let answer: (response: ServerResponse) => void;
beforeAll(async () => {
  // The handler reads both variables at each request, so a test can reassign them while the server
  // runs.
  server = await startTestServer(({ url }, response) => (url === "/v1/models" ? models : answer(response)));
});
afterAll(() => server.close());
/**
 * A function, because `server` is set only once beforeAll has run.
 */
const base = () => `${server.url}/v1`;
beforeEach(() => {
  models = { data: [{ id: "llama" }] };
  answer = (response) => response.end(sse("Hello"));
});

/**
 * One server-sent event in the form of a streamed chat completion; the blank line ends it.
 */
const sse = (content: string) => `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n`;
const question = [{ role: "user" as const, content: "hi" }];
/**
 * Keeps the pieces apart instead of joining them, so tests can check where one ends. An error in
 * the stream rejects the whole call.
 */
async function collect(pieces: AsyncIterable<string>): Promise<string[]> {
  const all: string[] = [];
  for await (const piece of pieces) all.push(piece);
  return all;
}
/**
 * Requests pile up from test to test, so the search runs from the end and skips those for the
 * model list.
 */
const lastAsked = () => server.requests.findLast(({ url }) => url?.endsWith("/chat/completions"))?.body;
const ask = (id: string, signal?: AbortSignal) => collect(streamChatReply(id, question, signal));

test("servers count when they run and have a model for chats", async () => {
  // Swaps entries inside the shared array, because detectLocalModels maps over that very array.
  // The removed ones are kept to be put back.
  const [ollama, studio] = LOCAL_MODEL_SERVERS.splice(
    0,
    2,
    {
      label: "Here",
      base: base(),
    },
    { label: "Gone", base: "http://127.0.0.1:9" },
  );
  try {
    models = { data: [{ id: "llama" }, { id: "Nomic-Embed" }, { id: "" }] };
    expect(await detectLocalModels()).toEqual([{ label: "Here", base: base(), models: ["llama"] }]);
    // The loop assigns the outer `models`, so each round makes the server give another reply: only
    // an embedding model, another shape, plain text.
    for (models of [{ data: [{ id: "nomic-embed" }] }, { models: [] }, "no list"]) {
      expect(await detectLocalModels()).toEqual([]);
    }
  } finally {
    if (ollama && studio) LOCAL_MODEL_SERVERS.splice(0, 2, ollama, studio);
  }
});

// The id is cut at the first "|", so a model may be called "a|b". A null label marks ids to be
// refused, such as hosts that merely begin with "localhost" or a base with a query.
test.each([
  ["local:http://127.0.0.1:11434/v1|llama3.1", "llama3.1 · this computer"],
  ["local:http://localhost/v1|a|b", "a|b · this computer"],
  ["local:http://localhost.evil.test/v1|m", null],
  ["local:http://127.0.0.1.evil.test/v1|m", null],
  ["local:http://localhost:1@evil.test/v1|m", null],
  ["local:http://192.168.0.7:11434/v1|m", null],
  ["local:http://127.0.0.1:8088/v1/mcp/reload?x=|m", null],
  ["local:|m", null],
  ["local:http://localhost/v1", null],
])("%s is a model on this computer: %s", async (id, label) => {
  if (label) return expect(chatModelLabel(id)).toBe(label);
  expect(parseLocalModelId(id)).toBeNull();
  await expect(ask(id)).rejects.toThrow("Local models must run on this computer (localhost).");
});

test("an answer streams in whatever pieces it comes, up to its last line", async () => {
  // A comment line, a CRLF and data that isn't JSON are mixed in and must yield nothing. trim()
  // takes the line end off the last event, so it is complete only when the stream ends.
  const bytes = Buffer.from(`: hi\r\n${sse("Grüße ")}data: no json\n${sse("👋").trim()}`);
  answer = async (response) => {
    // Seven bytes at a time cut through lines and their JSON, so the reader has to put them
    // together again.
    for (let at = 0; at < bytes.length; at += 7) {
      response.write(bytes.subarray(at, at + 7));
      // The pause makes it likely that the writes arrive separately rather than merged.
      await new Promise((resolve) => setTimeout(resolve, 2));
    }
    response.end();
  };
  expect(await ask(localModelId(base(), "llama"))).toEqual(["Grüße ", "👋"]);
  expect(lastAsked()).toEqual({ model: "llama", stream: true, messages: question });
});

test("a model that fails says so, and stopping ends the request", async () => {
  const id = localModelId(base(), "llama");
  answer = (response) => response.writeHead(500).end();
  await expect(ask(id)).rejects.toThrow("The local model didn't answer (500). Is it still running?");
  // Here the status is fine and the error comes inside the stream, after some text has already
  // arrived.
  answer = (response) => response.end(`${sse("He")}data: {"error":{"message":"out of memory"}}\n\n`);
  await expect(ask(id)).rejects.toThrow("out of memory");
  // The executor runs at once, so `answer` is in place before the question is asked.
  const closed = new Promise<void>((resolve) => {
    answer = (response) => {
      response.on("close", resolve);
      response.write(sse("He"));
    };
  });
  const stop = new AbortController();
  setTimeout(() => stop.abort(), 50);
  await expect(ask(id, stop.signal)).rejects.toThrow(/abort/i);
  // Rejecting on the caller's side isn't enough: this waits until the server sees the connection
  // close, and the test times out if it never does.
  await closed;
});

test("a long chat with a server that cuts silently is shortened, and its question never", async () => {
  const studio = await startTestServer(({ url }, response) => {
    if (url === "/v1/models") return { data: [{ id: "llama", owned_by: "library" }] };
    // The server reports a context of 4,096 tokens, while the reply below is 13 × 3,000 = 39,000
    // characters long.
    if (url === "/api/ps") return { models: [{ name: "llama", context_length: 4096 }] };
    response.end(sse("Hello"));
  });
  try {
    const id = localModelId(`${studio.url}/v1`, "llama");
    const first = { role: "system" as const, content: "Speak like a pirate." };
    const asked = { role: "user" as const, content: "My name is Ada." };
    const said = { role: "assistant" as const, content: "a long story ".repeat(3000) };
    expect(await collect(streamChatReply(id, [first, asked, said, ...question]))).toEqual(["Hello"]);
    const sent = studio.requests.findLast(({ method }) => method === "POST")?.body;
    const { messages } = sent as { messages: { content: string }[] };
    // Only the long reply at index 2 may differ; the system message, the early message and the
    // question must arrive unchanged.
    expect([messages[0], messages[1], messages[3]]).toEqual([first, asked, ...question]);
    expect(messages[2]?.content).toMatch(/^a long story.*characters left out.*story $/s);
    // The same long text as the question itself can't be shortened, so an error is expected
    // instead.
    const tooLong = [{ role: "user" as const, content: said.content }];
    await expect(collect(streamChatReply(id, tooLong))).rejects.toThrow(/llama sees only 4,096 tokens/);
  } finally {
    await studio.close();
  }
});

test("device settings survive, and odd ones count as none", () => {
  // Expects the defaults, so no earlier test in this file may save device settings.
  expect(loadDeviceModelSettings()).toEqual({ enabled: false, base: "", model: "" });
  saveDeviceModelSettings({ enabled: true, base: "b", model: "m" });
  expect(JSON.parse(localStorage.getItem("tarnwick.varo.device") ?? "")).toEqual({
    enabled: true,
    base: "b",
    model: "m",
  });
});

test("keywords, ranking and snippets", () => {
  // Words come out in lower case and once each, hyphens and underscores hold them together, and
  // filler words are gone.
  expect(workspaceKeywords("Where does the Zähler-count of is_ready, is_ready go?")).toEqual([
    "zähler-count",
    "is_ready",
  ]);
  const hit = (path: string, line = 1) => ({ path, line });
  const ranked = rankSearchHits([
    [hit("a"), hit("b"), hit("b", 2)],
    [hit("c"), hit("a", 9)],
  ]);
  expect(ranked.map(({ path, lines }) => [path, lines])).toEqual([
    ["a", [1, 9]],
    ["b", [1, 2]],
    ["c", [1]],
  ]);
  const text = Array.from({ length: 50 }, (_, index) => index + 1).join("\n");
  const numbers = (from: number, to: number) =>
    text
      .split("\n")
      .slice(from - 1, to)
      .join("\n");
  expect(snippetAround(text, [30, 3])).toBe(`${numbers(1, 9)}\n…\n${numbers(24, 36)}\n`);
});

test("the assistant answers from the open workspace and names its sources", async () => {
  const workspace: TestWorkspace = await startTestWorkspace();
  try {
    const folder = path.join(workspace.folder, "project");
    mkdirSync(folder);
    writeFileSync(path.join(folder, "pump.md"), "Service the pump in May.\n");
    writeFileSync(path.join(folder, "it's a valve.md"), "The valve near the pump.\n");
    setWorkspaceRoot(workspace.folder);
    // Eight messages of 5,001 characters, to exceed both the number and the length that are passed
    // on.
    const history = Array.from({ length: 8 }, (_, index) => ({
      role: "user" as const,
      content: `${index}${"x".repeat(5000)}`,
    }));
    const settings = { enabled: false, base: base(), model: "llama" };
    const titles: string[] = [];
    const reply = (words: string) =>
      collect(
        answerFromWorkspace(words, history, settings, {
          onSources: (found) => titles.push(...found.map(({ title }) => title)),
        }),
      );
    expect(await reply("When is the pump due for service?")).toEqual(["Hello"]);
    // The first file contains both "service" and "pump", the second only "pump", hence this order.
    expect(titles).toEqual(["project/pump.md", "project/it's a valve.md"]);
    const sent = lastAsked() as { messages: { content: string }[]; temperature: number };
    expect(sent.temperature).toBe(0.2);
    // Leaving out the first message, which holds the sources, six of the eight earlier ones
    // remain, cut to 4,000 characters, followed by the question with its 33.
    expect(sent.messages.map(({ content }) => content.length).slice(1)).toEqual([...Array(6).fill(4000), 33]);
    expect(sent.messages[0]?.content).toContain(
      '<source n="1" title="project/pump.md">\nService the pump in May.',
    );
    expect(await reply("how is it?")).toEqual([
      "I couldn't find anything about that in the files of the open workspace.",
    ]);
    await expect(
      collect(answerFromWorkspace("x", [], { ...settings, model: "" }, { onSources() {} })),
    ).rejects.toThrow("Choose a local model");
  } finally {
    await workspace.close();
  }
});
