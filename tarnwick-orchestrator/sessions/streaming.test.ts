/*
 * Drives the session service over HTTP and WebSocket, as a client would, against a scripted model
 * whose answer follows from the last message it gets. Every test starts with new folders and a new
 * model. Tests that kill or end the service run it as a process, so that it can be sent signals.
 * The recurring check joins the events of a broken connection with those of a later one and
 * expects nothing lost or changed.
 */
import { readFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import WebSocket from "ws";
import type { SessionEvent } from "../../src/lib/sessionEvents.ts";
import { type ScriptedModel, startScriptedModel } from "../testing/scriptedModel.ts";
import {
  isAlive,
  killProcess,
  killServiceProcesses,
  startServiceProcess,
} from "../testing/serviceProcess.ts";
import { startTestService, type TestFolders, testFolders } from "../testing/testService.ts";

/**
 * Both are set anew before each test and shared by the whole module, so the tests here have to run
 * one after another.
 */
let folders: TestFolders;
let model: ScriptedModel;
/**
 * Each word keeps its trailing space, so words(2) is "word0 word1 " and streamed pieces can be
 * joined and compared without trimming.
 */
const words = (count: number) => Array.from({ length: count }, (_, index) => `word${index} `).join("");

beforeEach(async () => {
  folders = testFolders();
  // A goal "say N" is answered with N words; "wait" runs a command that doesn't end.
  model = await startScriptedModel(({ messages }) => {
    const last = messages.at(-1);
    const text = typeof last?.content === "string" ? last.content : "";
    // Has to come before the goals are looked at: after "wait" the last message is the command's
    // result, and this answer ends the turn instead of calling the shell again.
    if (last?.role === "tool") return { text: "Stopped waiting." };
    if (text === "wait")
      return { text: "I'll wait.", calls: [["shell", { command: "echo $$ > pid; sleep 600" }]] };
    // "say 300" gives 300 words; a text without a number gives 3.
    return { text: words(Number(/say (\d+)/.exec(text)?.[1] ?? 3)), delayMs: 2 };
  });
});
afterEach(async () => {
  // Processes go first, because they may still call the model or write to the folders.
  await killServiceProcesses();
  await model.stop();
  folders.remove();
});

/** Drops what a client drops: events whose type, id and time repeat. */
function withoutRepeats(events: readonly SessionEvent[]): SessionEvent[] {
  const seen = new Set<string>();
  return events.filter((event) => {
    // The zero character keeps the parts apart: without it, "a" and "bc" would make the same key
    // as "ab" and "c".
    const key = [event.type, event.id, event.at].join("\0");
    // The left size is read before `add` runs, and `add` returns the set itself. With two keys
    // seen, a new one gives 2 < 3 and stays; a repeated one gives 2 < 2 and is dropped.
    return seen.size < seen.add(key).size;
  });
}

const spoken = (events: readonly SessionEvent[]) =>
  events.map((event) => (event.type === "token" ? event.text : "")).join("");

test("ten sessions stream at once, and readers that drop out and come back miss nothing", async () => {
  const { client, stop } = await startTestService(folders, model.url);
  const ids = await Promise.all(
    Array.from({ length: 10 }, () => client.createSession("say 300", folders.root)),
  );
  await Promise.all(
    ids.map(async (id) => {
      const dropped = client.stream(id);
      await dropped.next("token");
      dropped.close();
      // Waiting for the close makes sure that `dropped.events` is complete before it is compared.
      await dropped.closed;
      const whole = await client.finish(id);
      const joined = withoutRepeats([...dropped.events, ...whole]);
      // Holds only if the early events are the same as the first ones of the full stream, and the
      // full stream has no repeats of its own.
      expect(joined).toEqual(whole);
      expect(spoken(joined)).toBe(words(300));
      // `sort()` without a comparer goes by text, so the times must be in order as strings too.
      expect(joined.map((event) => event.at)).toEqual(joined.map((event) => event.at).sort());
      expect(new Set(joined.map((event) => event.at)).size).toBe(joined.length);
      expect(joined.at(-1)?.type).toBe("session_completed");
    }),
  );
  await stop();
});

test("a card may stay open: the stream repeats its last event, byte for byte, until the answer", async () => {
  const { client, stop } = await startTestService(folders, model.url, { keepAliveMs: 20 });
  const id = await client.createSession("wait", folders.root);
  const stream = client.stream(id);
  const card = await stream.next("confirm_request");
  await vi.waitFor(() =>
    expect(stream.lines.filter((line) => line === stream.lines.at(-1)).length).toBeGreaterThan(9),
  );
  expect(withoutRepeats(stream.events).at(-1)).toEqual(card);
  // Called twice on purpose: the first answer settles the card, the second finds nothing left to
  // settle and is a conflict.
  const answer = () =>
    client.send(`/v1/orchestrator/sessions/${id}/resolve/${card.id}`, { kind: "confirm", choice: "skip" });
  expect((await answer()).status).toBe(204);
  expect(await stream.next("confirm_resolved")).toMatchObject({ id: card.id, choice: "skip" });
  await stream.closed;
  expect((await answer()).status).toBe(409);
  await stop();
});

test("a stranger's page gets no stream, and neither does an unknown session", async () => {
  const { client, stop } = await startTestService(folders, model.url);
  const id = await client.createSession("say 1", folders.root);
  // Replaces the first match only, which also turns "https" into "wss".
  const address = (session: string) =>
    `${client.base.replace("http", "ws")}/v1/orchestrator/sessions/${session}/stream`;
  const refusal = (session: string, origin?: string) =>
    new Promise((resolve) => {
      const socket = new WebSocket(address(session), origin === undefined ? {} : { origin });
      socket.on("unexpected-response", (_, response) => resolve(response.statusCode));
      // An error resolves as well, so a failed connection shows up as a wrong value and not as a
      // test that hangs.
      socket.on("error", resolve).on("open", () => resolve("open"));
    });
  expect(await refusal(id, "https://example.com")).toBe(403);
  // Sent without an origin, so that the refusal comes from the unknown name alone.
  expect(await refusal("unknown")).toBe(404);
  expect(await refusal(id, "https://bundle.tarnwick.localhost")).toBe("open");
  await stop();
});

test("a killed service comes back with the session ended, readable and ready to go on", async () => {
  const env = { OSTREL_MODELS_URL: model.url };
  const first = await startServiceProcess(folders, env);
  const id = await first.client.createSession("say 2000", folders.root);
  const before = first.client.stream(id);
  // Waits until more than five events are in, so that the kill hits an answer that is under way.
  await before.next("token", () => before.events.length > 5);
  await killProcess(first.child, "SIGKILL");
  await before.closed;

  const second = await startServiceProcess(folders, env);
  expect(await second.client.json(`/v1/orchestrator/sessions/${id}`)).toMatchObject({ status: "failed" });
  const after = await second.client.finish(id);
  const joined = withoutRepeats([...before.events, ...after]);
  // An event that was sent but not kept would stand in `joined` and be missing in `after`.
  expect(joined).toEqual(after);
  // How far the answer got before the kill varies, so only a beginning of the 2000 words can be
  // expected.
  expect(words(2000).startsWith(spoken(joined))).toBe(true);
  expect(joined.at(-1)).toMatchObject({ type: "agent_failed", agent_id: null });

  const path = `/v1/orchestrator/sessions/${id}/continue`;
  const reply = await second.client.json(path, {
    message: "say 4",
    model_class: "test-model",
    spend_chunk_usd: 0,
  });
  expect(reply).toEqual({ session_id: id });
  const turn = await second.client.finish(id);
  expect(turn[0]).toMatchObject({ type: "session_started", goal: "say 4" });
  expect(spoken(turn)).toBe(words(4));
  // The cut-off answer stays in the conversation as the one assistant message between the two
  // prompts.
  expect(model.requests.at(-1)?.messages.map(({ role }) => role)).toEqual([
    "system",
    "user",
    "assistant",
    "user",
  ]);
  await killProcess(second.child, "SIGTERM");
});

test("what a killed service left running ends when its session is looked at again", async () => {
  const env = { OSTREL_MODELS_URL: model.url };
  const first = await startServiceProcess(folders, env);
  const id = await first.client.createSession("wait", folders.root, { permission: "full-auto" });
  // Heard of once it is noted for later.
  await first.client.stream(id).next("terminal");
  // A missing file throws, and an empty one gives 0 and so `expect.fail()`; either way `waitFor`
  // tries again.
  const pid = await vi.waitFor(
    () => Number(readFileSync(path.join(folders.root, "pid"), "utf8")) || expect.fail(),
  );
  await first.client.stream(id).next("terminal");
  await killProcess(first.child, "SIGKILL");
  // The command must have outlived the service, or the check after the restart would prove
  // nothing.
  expect(isAlive(pid)).toBe(true);
  const second = await startServiceProcess(folders, env);
  await second.client.json(`/v1/orchestrator/sessions/${id}`);
  await vi.waitFor(() => expect(isAlive(pid)).toBe(false));
  await killProcess(second.child, "SIGTERM");
});

test("asked to end, the service ends at once with everything it started", async () => {
  const { child, client } = await startServiceProcess(folders, { OSTREL_MODELS_URL: model.url });
  const id = await client.createSession("wait", folders.root, { permission: "full-auto" });
  const stream = client.stream(id);
  const pid = await vi.waitFor(
    () => Number(readFileSync(path.join(folders.root, "pid"), "utf8")) || expect.fail(),
  );
  // Whoever isn't connected yet hears nothing of the end.
  await stream.next("terminal");
  const started = performance.now();
  await killProcess(child, "SIGTERM");
  // Far below the command's 600 seconds, so the service can't have waited for it to finish.
  expect(performance.now() - started).toBeLessThan(4500);
  await stream.closed;
  expect(stream.events.at(-1)).toMatchObject({ type: "agent_failed", agent_id: null });
  await vi.waitFor(() => expect(isAlive(pid)).toBe(false));
});

test("the service ends when whoever started it is gone", async () => {
  const parent = await startServiceProcess(folders);
  const orphan = await startServiceProcess(folders, { TARNWICK_PARENT_PID: String(parent.child.pid) });
  await killProcess(parent.child, "SIGKILL");
  // `exitCode` stays null while the process runs and also when a signal ends it; 0 means that it
  // left by itself.
  await vi.waitFor(() => expect(orphan.child.exitCode).toBe(0));
});
