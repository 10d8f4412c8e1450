/*
 * Runs the chat and edit calls against a real HTTP server, so that streaming, aborting and broken
 * connections happen on an actual socket. One server serves all tests; each test sets `answer` to
 * decide what the next requests get. The server's address goes into `buildSettings`, which the
 * calls read anew for every request. Recorded requests pile up from test to test, so checks look
 * at the last one.
 */
import type { ServerResponse } from "node:http";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { buildSettings } from "../../lib/buildSettings.ts";
import { DEFAULT_SETTINGS, saveSettings } from "../settings/appSettings.ts";
import { startTestServer, type TestServer } from "../testing/httpServer.ts";
import { chatOnce, getLastRequestId, streamChat, streamEdit } from "./chat.ts";

let gateway: TestServer;
let answer: (response: ServerResponse) => void;

beforeAll(async () => {
  // Looks `answer` up at each request, so a test can replace it after the server has started.
  gateway = await startTestServer((_request, response) => answer(response));
  buildSettings.controlPlaneBase = gateway.url;
});
afterAll(() => gateway.close());
beforeEach(() => {
  localStorage.clear();
  saveSettings({ ...DEFAULT_SETTINGS });
});

const question = [{ role: "user" as const, content: "hi" }];
/**
 * One server-sent event; the blank line at the end is what completes it.
 */
const block = (event: unknown) => `data: ${JSON.stringify(event)}\n\n`;
const pause = () => new Promise((resolve) => setTimeout(resolve, 15));

it("puts characters and events together that arrive in pieces, and reads nothing after the end mark", async () => {
  // Cut as bytes, not as a string, so that a cut can fall inside a character: the waving hand
  // takes bytes 24 to 27, and the second cut is at 26.
  const bytes = Buffer.from(
    block({ delta: "Grüße 👋" }) +
      ": comment\ndata: {}\n\ndata: no json\n\n" +
      block({ kind: "thinking", text: "hm", done: true, duration_ms: 7, delta: " dazu" }) +
      block({ kind: "model_switch", requested: "x" }) +
      "data: [DONE]\n\n" +
      block({ delta: "never" }),
  );
  answer = async (response) => {
    for (let at = 0; at < bytes.length; at += 13) {
      response.write(bytes.subarray(at, at + 13));
      // Gives each piece time to leave on its own; written in one go, they could arrive as one.
      await pause();
    }
    response.end();
  };
  const notices: unknown[] = [];
  const options = {
    onThinking: (notice: unknown) => notices.push(notice),
    onModelSwitch: (notice: unknown) => notices.push(notice),
  };
  const pieces: string[] = [];
  for await (const piece of streamChat(question, [], undefined, options)) pieces.push(piece);
  expect(pieces).toEqual(["Grüße 👋", " dazu"]);
  // The thinking event also carries a `delta`, so it yields both a notice and the text " dazu".
  // The switch names only `requested`; the other two fields show the fallbacks.
  expect(notices).toEqual([
    { text: "hm", done: true, durationMs: 7 },
    { requested: "x", served: "auto", reason: "" },
  ]);
});

it("hands text on while the model still writes, and stopping ends the request and keeps the text", async () => {
  let gone = false;
  answer = (response) => {
    response.on("close", () => {
      gone = true;
    });
    // The reply is never ended here: the loop below gets its text only if pieces are passed on at
    // once, and only the abort can close the connection.
    response.write(block({ delta: "first" }));
  };
  const stop = new AbortController();
  let text = "";
  for await (const piece of streamChat(question, [], stop.signal)) {
    text += piece;
    // Aborting must end the loop quietly; an error thrown by the stream would fail the test here.
    stop.abort();
  }
  expect(text).toBe("first");
  await vi.waitFor(() => expect(gone).toBe(true));
});

it("sends only the options that apply; an explicit privacy choice wins over the setting", async () => {
  answer = (response) => {
    response.setHeader("x-varo-request-id", "req-1");
    response.setHeader("x-varo-model", "m");
    response.end(block({ delta: " ok " }));
  };
  // The setting says strict and the option says false. `??` keeps the false, and `|| undefined`
  // then removes the field from the JSON, so the body below has no `privacy_strict`.
  saveSettings({ ...DEFAULT_SETTINGS, privacyStrict: true });
  let meta: unknown;
  const options = {
    privacyStrict: false,
    maxMode: true,
    onMeta: (value: unknown) => {
      meta = value;
    },
  };
  // One piece is enough: the request goes out at the first read, and `onMeta` is called before any
  // text.
  for await (const _ of streamChat(question, ["// rules\nbe kind"], undefined, options)) break;
  expect(gateway.requests.at(-1)?.body).toEqual({
    messages: question,
    model_class: "ostrel-varo-1.0",
    context_chunks: ["// rules\nbe kind"],
    max_mode: true,
  });
  expect(meta).toMatchObject({ model: "m" });
  expect(getLastRequestId()).toBe("req-1");
  // `chatOnce` passes no privacy choice, so the setting applies again, and it trims " ok ".
  expect(await chatOnce(question)).toBe("ok");
  expect(gateway.requests.at(-1)?.body).toMatchObject({ privacy_strict: true });
});

it("fails with status and body when the gateway refuses", async () => {
  answer = (response) => response.writeHead(402).end("out of credits");
  await expect(chatOnce(question)).rejects.toThrow("chat failed: 402 out of credits");
  const edit = { instruction: "", file_path: "", language: "", selection: "", full_file: "" };
  // `next()` is needed, as a generator sends nothing until it is read.
  await expect(streamEdit(edit).next()).rejects.toThrow("edit failed: 402 out of credits");
});

// The first text is both the test's title and the expected error. In the second case the gateway
// gives no reason before the break, so the general sentence must appear.
it.each([
  ["The model is overloaded.", block({ kind: "error", error: "The model is overloaded." })],
  ["The connection broke in the middle of the answer.", ""],
])("tells why an answer broke off: %s", async (reason, lastWords) => {
  answer = (response) => {
    response.write(block({ delta: "Once" }) + lastWords);
    // The delay lets the written events arrive before the connection is cut.
    setTimeout(() => response.destroy(), 50);
  };
  await expect(chatOnce(question)).rejects.toThrow(reason);
});
