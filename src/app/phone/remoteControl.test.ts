/*
 * Checks remote control from the transcript lines of one session up to the switch in the settings.
 * The first tests call the snapshot builders directly; the later ones run a link against a local
 * HTTP server in the cloud's place. Those set `answer` before they start the link, then read the
 * recorded requests, which are emptied before each test. The last test puts a fake desktop shell
 * on the global object and watches what the settings make of it.
 */
import type { ServerResponse } from "node:http";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { buildSettings } from "../../lib/buildSettings.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { accountFromLogin } from "../../services/account.ts";
import { DEFAULT_SETTINGS, saveSettings } from "../../services/settings/appSettings.ts";
import {
  type RecordedRequest,
  sendJson,
  startTestServer,
  type TestServer,
} from "../../services/testing/httpServer.ts";
import { createRemoteLink, type RemoteAgents } from "./link.ts";
import { startRemoteControl } from "./remoteControl.ts";
import { buildRemoteLines, buildRemoteSnapshot, type RemoteSession } from "./snapshot.ts";

const session = (over: Partial<RemoteSession> = {}): RemoteSession => ({
  id: "a1",
  title: "Fix",
  goal: "Fix it",
  status: "running",
  createdAt: 1000,
  events: [],
  ...over,
});
/**
 * The cast lets a test give only the fields it needs.
 */
const event = (type: string, fields: object) => ({ type, ...fields }) as unknown as SessionEvent;

test("a transcript becomes short lines in order", () => {
  // The first two tokens join into one line, which the tool call ends. "Do" vanishes because its
  // round is retracted, and the status in between does not end the answer early. The completed
  // summary, once trimmed, equals the line just said and is not repeated.
  const events = [
    event("token", { text: "Look" }),
    event("token", { text: "ing " }),
    event("tool_call", { tool: "run_command", args: { command: "ls" } }),
    event("tool_call", { tool: "read_file", args: { path: "a.ts" } }),
    event("diff", { path: "a.ts" }),
    event("token", { text: "Do" }),
    event("status", { label: "Trying again in 2 s…" }),
    event("round_summary", { retracted: true }),
    event("token", { text: "Done." }),
    event("usage", {}),
    event("agent_completed", { summary: "Done.\n" }),
    event("agent_failed", { error: "x".repeat(3000) }),
  ];
  // Without `turns` all events belong to the first prompt, so the follow-up comes last.
  const lines = buildRemoteLines(session({ events, followUps: ["and b"] }));
  expect(lines.map(({ kind, text }) => `${kind}: ${text.slice(0, 30)}`)).toEqual([
    "you: Fix it",
    "agent: Looking",
    "tool: $ ls",
    "tool: read file a.ts",
    "tool: edited a.ts",
    "agent: Done.",
    `error: ${"x".repeat(30)}`,
    "you: and b",
  ]);
  expect(lines[6]?.text).toHaveLength(2000);
  const many = Array.from({ length: 100 }, (_, at) => event("intent", { text: String(at) }));
  const kept = buildRemoteLines(session({ events: many })).map(({ text }) => text);
  // The goal and 100 intents make 101 lines. The first and the last 59 are kept, which are the
  // goal and intents 41 to 99.
  expect([kept.length, kept[0], kept[1], kept.at(-1)]).toEqual([60, "Fix it", "41", "99"]);
});

test("each message stands before what came of it", () => {
  // Two turns for three prompts: the last message has no events yet and stands alone.
  const turns = [[event("token", { text: "One." })], [event("token", { text: "Two." })]];
  const asked = session({ events: turns.flat(), followUps: ["and b", "and c"], turns: () => turns });
  expect(buildRemoteLines(asked).map(({ text }) => text)).toEqual([
    "Fix it",
    "One.",
    "and b",
    "Two.",
    "and c",
  ]);
});

test("an agent that asks something is shown as waiting, with its question last", async () => {
  // The session itself says "running"; the question alone turns that into "waiting", and it is
  // placed even after the queued message.
  const waiting = session({ followUps: ["go"], queued: ["then this"], question: "Tea or coffee?" });
  const [seen] = await buildRemoteSnapshot([waiting]);
  expect(seen?.status).toBe("waiting");
  expect(seen?.lines.map(({ text }) => text)).toEqual(["Fix it", "go", "then this", "Tea or coffee?"]);
});

test("the newest thirty sessions are sent, archived ones are not", async () => {
  // Session s39 is archived, which leaves 39; the newest 30 of them run from s38 down to s9.
  const sessions = Array.from({ length: 40 }, (_, at) =>
    session({ id: `s${at}`, createdAt: at, archived: at === 39, workspaceRoot: "/home/ada/app/" }),
  );
  const sent = await buildRemoteSnapshot(sessions);
  // Its newest prompt counts, not its creation: 50 is later than the 38 of s38.
  const old = session({ id: "old", createdAt: 0, turnStartedAt: 50 });
  expect((await buildRemoteSnapshot([...sessions, old]))[0]?.id).toBe("old");
  expect([sent.length, sent[0]?.id, sent.at(-1)?.id, sent[0]?.workspace]).toEqual([30, "s38", "s9", "app"]);
});

let cloud: TestServer;
let answer: (request: RecordedRequest, response: ServerResponse) => unknown;
const shell = globalThis as { tarnwick?: unknown };
/**
 * Shortens each request to its method and the end of its path, so a registration reads "POST "
 * with nothing after the space.
 */
const asked = () =>
  cloud.requests.map(({ method, url }) => `${method} ${url.replace("/v1/remote/devices", "")}`);
/**
 * Has no limit of its own: a condition that never comes true ends with the timeout of the test.
 */
const until = async (done: () => boolean) => {
  while (!done()) await new Promise((resolve) => setTimeout(resolve, 5));
};

beforeAll(async () => {
  // The wrapper looks up `answer` at each request, so a test can replace it while the server runs.
  cloud = await startTestServer((request, response) => answer(request, response));
  buildSettings.controlPlaneBase = cloud.url;
  // The settings test needs an account that is signed in, or remote control would stay off.
  accountFromLogin({ access_token: "t" }, { email: "a@b.c" });
});
afterAll(() => cloud.close());
beforeEach(() => {
  cloud.requests.length = 0;
});

const agents = (over: Partial<RemoteAgents> = {}): RemoteAgents => ({
  sessions: () => [session()],
  cancel: () => {},
  followUp: async () => {},
  approve: async () => true,
  ...over,
});

test("a phone sees at once what came of its message", async () => {
  const queued: string[] = [];
  const seen: string[] = [];
  answer = ({ method, body }) => {
    // Registrations and command reports both get this answer; the reports make no use of the id.
    if (method !== "PUT") return { id: "d1" };
    seen.push(JSON.stringify(body));
    const commands = [{ id: "c1", agent_id: "a1", kind: "follow_up", text: "and tests" }];
    return { pairings: [], commands: seen.length === 1 ? commands : [] };
  };
  // With a gap of ten minutes between rounds, a second snapshot can come in time only because a
  // round that had commands is followed by the next at once.
  const link = createRemoteLink(
    agents({
      sessions: () => [session({ queued: [...queued] })],
      followUp: async (_id, text) => void queued.push(text),
    }),
    600_000,
  );
  link.start();
  await until(() => seen.length === 2);
  await link.stop();
  expect(seen[1]).toContain("and tests");
});

test("a phone is paired once, and its commands reach the agents", async () => {
  const said: string[] = [];
  // Any kind but "stop" is passed on as a message, so "say" reaches `followUp`. The third command
  // names an agent that is not among the sessions and must be reported as failed.
  const commands = [
    { id: "c1", agent_id: "a1", kind: "say", text: "more" },
    { id: "c2", agent_id: "a1", kind: "stop", text: "" },
    { id: "c3", agent_id: "gone", kind: "stop", text: "" },
  ];
  let rounds = 0;
  answer = ({ method }) => {
    if (method !== "PUT") return { id: "d1" };
    rounds += 1;
    // The same pairing comes back in each round, yet the user may be asked only once.
    return {
      pairings: [{ id: "p1", client_name: "Phone", code: "42" }],
      commands: rounds === 1 ? commands : [],
    };
  };
  const link = createRemoteLink(
    agents({
      cancel: (id) => void said.push(`cancel ${id}`),
      followUp: async (id, text) => void said.push(`${id}: ${text}`),
      // `push` returns the new length, so the comparison is true and the call is noted along the
      // way.
      approve: async ({ code }) => code === "42" && said.push("asked") > 0,
    }),
    1,
  );
  link.start();
  await until(() => rounds > 2);
  await link.stop();
  expect(said).toEqual(["asked", "a1: more", "cancel a1"]);
  // Only the first six are compared, as the number of later rounds depends on timing. Pairings are
  // settled before commands.
  expect(asked().slice(0, 6)).toEqual([
    "POST ",
    "PUT /d1/snapshot",
    "POST /d1/pairings/p1/decide",
    "POST /d1/commands/c1/result",
    "POST /d1/commands/c2/result",
    "POST /d1/commands/c3/result",
  ]);
  expect(cloud.requests[5]?.body).toEqual({ ok: false, error: "That agent is no longer on this computer." });
});

test("registers again when the cloud forgot the device, and ends when it refuses it", async () => {
  // One status for each snapshot: 404 makes the link drop its id and register anew, 200 lets it go
  // on, and 403 ends the rounds.
  const statuses = [404, 200, 403];
  answer = ({ method }, response) => {
    if (method !== "PUT") return { id: "d2" };
    const status = statuses.shift() ?? 200;
    return status === 200 ? {} : sendJson(response, status, {});
  };
  const link = createRemoteLink(agents(), 1);
  link.start();
  await until(() => asked().length >= 5);
  // Leaves time for many rounds of 1 ms, so a link that went on after the 403 would show up as
  // further requests.
  await new Promise((resolve) => setTimeout(resolve, 40));
  expect(asked()).toEqual(["POST ", "PUT /d2/snapshot", "POST ", "PUT /d2/snapshot", "PUT /d2/snapshot"]);
  const keys = cloud.requests
    .filter(({ method }) => method === "POST")
    .map(({ body }) => body as { device_key: string });
  expect(keys[0]?.device_key).toMatch(/^[0-9a-f]{48}$/);
  // A new registration must carry the same key, or the cloud would take this computer for another
  // device.
  expect(keys[1]).toEqual(keys[0]);
});

test("switching off and on during a request leaves one chain of rounds", async () => {
  // `open` counts the snapshot requests in progress, `most` the highest number reached at one
  // time.
  let open = 0;
  let most = 0;
  answer = async ({ method }) => {
    if (method !== "PUT") return { id: "d3" };
    open += 1;
    most = Math.max(most, open);
    await new Promise((resolve) => setTimeout(resolve, 15));
    open -= 1;
    return {};
  };
  const link = createRemoteLink(agents(), 1);
  link.start();
  await until(() => open === 1);
  for (let turn = 0; turn < 3; turn += 1) {
    // Not awaited, so that the link starts again while the first request is still being answered.
    void link.stop();
    link.start();
  }
  await until(() => asked().length > 5);
  await link.stop();
  expect(most).toBe(1);
});

test("phones read nothing any more once it is switched off", async () => {
  let rounds = 0;
  answer = ({ method }) => {
    if (method === "PUT") rounds += 1;
    // The command comes only with the second snapshot, which is the empty one that `stop` sends.
    return { id: "d5", commands: rounds > 1 ? [{ id: "c9", agent_id: "a1", kind: "stop", text: "" }] : [] };
  };
  const stopped: string[] = [];
  const link = createRemoteLink(agents({ cancel: (id) => void stopped.push(id) }), 1000);
  link.start();
  await until(() => rounds === 1);
  await link.stop();
  // The late command is reported back, but as `stopped` shows, it is no longer carried out.
  expect(asked().at(-1)).toBe("POST /d5/commands/c9/result");
  expect(cloud.requests.at(-2)?.body).toEqual({ agents: [] });
  expect(stopped).toEqual([]);
});

test("the settings switch it, and Ghost Mode keeps it off", async () => {
  const awake: boolean[] = [];
  shell.tarnwick = {
    remote: {
      // Notes the value before anything is awaited, so the list is complete as soon as each change
      // of the settings returns.
      keepAwake: async (on: boolean) => awake.push(on),
      machine: async () => ({ name: "", platform: "mac" }),
    },
    appVersion: async () => "2.69.0",
    fetch: async () => ({ ok: true, status: 200, statusText: "", headers: {}, body: '{"id":"d4"}' }),
  };
  const on = { ...DEFAULT_SETTINGS, remoteControl: true, keepAwake: true };
  const stop = startRemoteControl(agents());
  saveSettings(on);
  saveSettings({ ...on, privacyMode: "ghost" });
  saveSettings({ ...on, remoteControl: false });
  stop();
  // In order: the start with remote control not yet on, switched on, Ghost Mode, switched off, and
  // the final `stop`, which lets the computer sleep again whatever came before.
  expect(awake).toEqual([false, true, false, false, false]);
  // Removes the fake shell so that it does not outlast this test.
  delete shell.tarnwick;
});
