// @vitest-environment jsdom
import type { ServerResponse } from "node:http";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { buildSettings } from "../../lib/buildSettings.ts";
import { SERVER_AWAY } from "../../lib/serverAway.ts";
import { accountFromLogin, signOut } from "../account.ts";
import { listCoreRepos } from "../hostedGit/client.ts";
import { DEFAULT_SETTINGS, saveSettings } from "../settings/appSettings.ts";
import { type RecordedRequest, sendJson, startTestServer, type TestServer } from "../testing/httpServer.ts";
import { trackEvent } from "./analytics.ts";
import { chatOnce } from "./chat.ts";
import { cloudRequest } from "./client.ts";
import { listEnvironments } from "./environments.ts";
import { sendFeedback } from "./feedback.ts";
import { memoryDelete, memoryList } from "./memories.ts";
import { fetchModelServer } from "./modelServer.ts";
import { listEverybody } from "./people.ts";
import { reportTabEvent, tabComplete } from "./tab.ts";
import { buyCredits, fetchUsagePools, setOnDemand } from "./usagePools.ts";

let cloud: TestServer;
let answer: (request: RecordedRequest, response: ServerResponse) => unknown;
/**
 * A bridge put here makes `cpFetch` go through it instead of the page's `fetch`. Tests use it to
 * see the exact call, or to leave requests without an answer.
 */
const shell = globalThis as { tarnwick?: unknown };

beforeAll(async () => {
  cloud = await startTestServer((request, response) => answer(request, response));
  buildSettings.controlPlaneBase = cloud.url;
});
afterAll(() => cloud.close());
beforeEach(() => {
  localStorage.clear();
  saveSettings({ ...DEFAULT_SETTINGS });
  // Emptied in place, since the server goes on recording into this same array.
  cloud.requests.length = 0;
  answer = () => ({});
});
afterEach(() => {
  // A bridge left behind would catch the requests of the next test, and fake timers would stall
  // its waits.
  delete shell.tarnwick;
  vi.useRealTimers();
});

const signIn = () => accountFromLogin({ access_token: "access", api_token: "api" }, { email: "a@b.c" });
const refuse = (status: number, body: unknown) => {
  answer = (_request, response) => sendJson(response, status, body);
};
/** Sends that nobody waits for. */
const received = (count: number) => vi.waitFor(() => expect(cloud.requests).toHaveLength(count));

it("carries the token of the moment: API token, none after signing out", async () => {
  signIn();
  await fetchUsagePools();
  signOut();
  await fetchUsagePools();
  // Signing out sends a request of its own, which is not part of the question here.
  const asked = cloud.requests.filter(({ url }) => url !== "/v1/auth/sign-out");
  expect(asked.map(({ headers }) => headers.authorization)).toEqual(["Bearer api", undefined]);
});

it("goes through the shell when there is one, also for replies without a body", async () => {
  const asked: unknown[] = [];
  shell.tarnwick = {
    fetch: async (url: string, init: unknown) => {
      asked.push([url, init]);
      // `new Response` throws when a 204 comes with a body, even an empty string. `bridgeFetch`
      // therefore has to turn this "" into null.
      return { ok: true, status: 204, statusText: "No Content", headers: {}, body: "" };
    },
  };
  expect(await memoryDelete("a/b")).toBe(true);
  // No `authorization`, because nobody is signed in. The key is a random UUID, so only its type
  // can be checked.
  const headers = { "content-type": "application/json", "idempotency-key": expect.any(String) };
  // The slash in the id must be encoded, or "a/b" would become two path segments.
  expect(asked).toEqual([[`${cloud.url}/v1/memory/a%2Fb`, { method: "DELETE", headers, body: null }]]);
});

it("says what the cloud says when it refuses; background reads stay quiet", async () => {
  refuse(402, { detail: "Your card was declined." });
  // Anchored, because a plain string would also match a longer message, such as the raw JSON
  // around this sentence.
  await expect(buyCredits(10)).rejects.toThrow(/^Your card was declined\.$/);
  await expect(setOnDemand(true)).rejects.toThrow('{"detail":"Your card was declined."}');
  // The same refusal still stands, but these two reads give an empty result instead of failing.
  expect(await fetchUsagePools()).toBeNull();
  expect(await memoryList()).toEqual([]);
  // With neither a `detail` nor a text in the reply, the message is built from the operation's
  // name and the status.
  answer = (_request, response) => void response.writeHead(500).end();
  await expect(sendFeedback("hm")).rejects.toThrow("feedback failed (500)");
  await expect(buyCredits(10)).rejects.toThrow("credit checkout failed (500)");
  // A successful reply that isn't JSON must not make the feedback fail.
  answer = (_request, response) => void response.end("thanks");
  await sendFeedback("hm");
});

it.each<[string, (response: ServerResponse) => unknown]>([
  ["a proxy's page", (response) => response.writeHead(502).end("<html>502 Bad Gateway</html>")],
  ["a proxy's word", (response) => response.writeHead(504).end("Gateway Timeout")],
  ["an empty answer", (response) => response.writeHead(503).end()],
  ["no answer", (response) => response.destroy()],
])("says the same everywhere while the server is away: %s", async (_case, reply) => {
  answer = (_request, response) => void reply(response);
  // Calls from four modules; `chatOnce` makes its request without `sendCloudRequest`, so its error
  // text comes from separate code.
  const calls = [listEnvironments(), listCoreRepos(), fetchModelServer(), chatOnce([])];
  const outcomes = await Promise.allSettled(calls);
  // The set reduces equal messages to one. A call that succeeded would add `false`, so a set with
  // just this sentence proves that all four failed alike.
  expect(new Set(outcomes.map((outcome) => "reason" in outcome && outcome.reason.message))).toEqual(
    new Set([SERVER_AWAY]),
  );
});

it("lets code leave with tab telemetry only by consent and outside the privacy modes", async () => {
  const event = { accepted: true, latency_ms: 1, language: "ts", prefix_len: 1, suggestion_len: 1 };
  const report = async (patch: Partial<typeof DEFAULT_SETTINGS>) => {
    saveSettings({ ...DEFAULT_SETTINGS, ...patch });
    cloud.requests.length = 0;
    // Prefix and suggestion are handed over each time; the recorded body shows whether they were
    // let through.
    reportTabEvent({ ...event, prefix: "p", suggestion: "s" });
    // In ghost mode there is no request to wait for, so a short while must pass in which a wrong
    // one would arrive.
    if (patch.privacyMode === "ghost") await new Promise((resolve) => setTimeout(resolve, 60));
    else await received(1);
    return cloud.requests.map(({ body }) => body);
  };
  const strict = { privacyStrict: true, contributeTrainingData: true };
  expect(await report({})).toEqual([event]);
  expect(await report({ contributeTrainingData: true })).toEqual([
    { ...event, prefix: "p", suggestion: "s" },
  ]);
  // Consent is given here too, but the privacy mode outweighs it: the code is left out and the
  // strict flag is added.
  expect(await report({ ...strict, privacyMode: "privacy" })).toEqual([{ ...event, privacy_strict: true }]);
  expect(await report({ ...strict, privacyMode: "ghost" })).toEqual([]);
  // The ghost settings of the last report still hold and its list stayed empty, so this completion
  // is the first request. It is sent even so, marked as strict.
  await tabComplete("p", "s", "ts");
  expect(cloud.requests[0]?.body).toMatchObject({ privacy_strict: true, max_tokens: 64 });
});

it("sends analytics ten at a time or when the window is hidden, and drops what was tracked signed out", async () => {
  const hide = () => {
    // An own property covers the getter that jsdom has on the prototype; `configurable` lets the
    // second call define it again.
    Object.defineProperty(document, "visibilityState", { value: "hidden", configurable: true });
    document.dispatchEvent(new Event("visibilitychange"));
  };
  const names = () =>
    cloud.requests.map(({ body }) => (body as { events: { name: string }[] }).events.map(({ name }) => name));
  trackEvent("signed.out");
  // Empties the queue while there is no token. Had "signed.out" survived, it would take a place
  // among the first ten, and the second batch would be e9 and e10.
  hide();
  signIn();
  // The tenth event, e9, sends the first batch at once; e10 stays behind and waits for the timer.
  for (let i = 0; i < 11; i += 1) trackEvent(`e${i}`);
  await received(1);
  expect(names().map((batch) => batch.length)).toEqual([10]);
  // Hiding the window sends e10 without waiting for the five seconds.
  hide();
  await received(2);
  expect(names()[1]).toEqual(["e10"]);
});

it("sends a change whose answer got lost again by itself, and a later press is another change", async () => {
  // One entry per request, not per call: the first `add` uses up three, the second gets the
  // refusal, and the third finds the list empty and succeeds.
  const answers = ["lost", "proxy", "made", "refused"];
  answer = (_request, response) => {
    const next = answers.shift();
    if (next === "lost") response.destroy();
    else if (next === "proxy") response.writeHead(504).end();
    else if (next === "refused") sendJson(response, 409, { detail: "Not now." });
    else return {};
  };
  const add = () => cloudRequest("/v1/events", { method: "POST", body: { title: "Plan" } });
  await add();
  await expect(add()).rejects.toThrow("Not now.");
  await add();
  const ids = cloud.requests.map(({ headers }) => headers["idempotency-key"]);
  // The ids are random, so each is replaced by the position where it first appeared. Three sends
  // of the first change share id 0; the refused change, sent just once, and the later one have
  // their own.
  expect(ids.map((id) => ids.indexOf(id))).toEqual([0, 0, 0, 3, 4]);
});

it("asks again where a connection has died without a word, as after a change of network", async () => {
  vi.useFakeTimers();
  const asked: unknown[] = [];
  shell.tarnwick = {
    fetch(_url: string, { headers }: { headers: Record<string, string> }) {
      asked.push(headers["idempotency-key"]);
      // Two of three requests never settle, like those on a dead connection; the third is
      // answered.
      if (asked.length % 3) return new Promise(() => {});
      return Promise.resolve({ status: 200, statusText: "OK", headers: {}, body: '"here"' });
    },
  };
  const change = cloudRequest("/v1/events", { method: "POST", body: { title: "Plan" } });
  // The waits are 10 and then 20 seconds, so the third ask, the one that is answered, goes out
  // exactly at 30.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(await change).toBe("here");
  expect(asked).toEqual(Array(3).fill(asked[0]));
  const question = cloudRequest("/v1/events");
  // Far longer than needed: the count of six below also shows that the asking stops once an answer
  // has come.
  await vi.advanceTimersByTimeAsync(300_000);
  expect(await question).toBe("here");
  expect(asked).toHaveLength(6);
});

it("sends what has waited in a long silence as soon as the line is back", async () => {
  vi.useFakeTimers();
  let isSilent = true;
  const asked: string[] = [];
  shell.tarnwick = {
    fetch(url: string) {
      asked.push(new URL(url).pathname);
      if (isSilent) return new Promise(() => {});
      return Promise.resolve({ status: 200, statusText: "OK", headers: {}, body: '"here"' });
    },
  };
  const send = (path: string) => cloudRequest(path, { method: "POST", body: {} });
  const waiting = [send("/v1/alone")];
  // In the silence the wait grows to at most 20 seconds. The last ask before this moment was at
  // 150, the next comes at 170, which the 20 seconds below include.
  await vi.advanceTimersByTimeAsync(155_000);
  isSilent = false;
  await vi.advanceTimersByTimeAsync(20_000);
  expect(await waiting[0]).toBe("here");

  isSilent = true;
  waiting.push(send("/v1/first"), send("/v1/second"));
  await vi.advanceTimersByTimeAsync(155_000);
  isSilent = false;
  // Only what is asked after the line is back counts for the order below.
  asked.length = 0;
  // Its answer ends a silence of more than ten seconds, which makes both waiting changes ask again
  // at once. The clock isn't moved on here, so their own timers can't be what sends them.
  await cloudRequest("/v1/question");
  expect(await Promise.all(waiting)).toEqual(Array(3).fill("here"));
  expect(asked).toEqual(["/v1/question", "/v1/first", "/v1/second"]);
});

it("asks a server that is busy with a long task, and answers others, less and less often", async () => {
  vi.useFakeTimers();
  const asked: number[] = [];
  const start = Date.now();
  shell.tarnwick = {
    fetch(url: string) {
      if (url.endsWith("/long")) {
        asked.push((Date.now() - start) / 1000);
        return new Promise(() => {});
      }
      return Promise.resolve({ status: 200, statusText: "OK", headers: {}, body: '"here"' });
    },
  };
  // Not awaited, because this request never gets an answer.
  void cloudRequest("/v1/long", { method: "POST" });
  for (let i = 0; i < 60; i += 1) {
    // Answers five seconds apart are no silence, so they don't trigger an early repeat; they only
    // show that the server is alive.
    await vi.advanceTimersByTimeAsync(5000);
    await cloudRequest("/v1/question");
  }
  // While others are answered, the wait doubles without the 20-second limit: 10, 20, 40, 80. The
  // next ask would come 160 seconds after the last, at 310, past the 300 that the loop covers.
  expect(asked).toEqual([0, 10, 30, 70, 150]);
});

it("knows the people also of an earlier control plane, which doesn't tell who has left", async () => {
  // The reply has no `former`, so the empty list has to be filled in on this side.
  answer = (_request, response) => sendJson(response, 200, { people: [] });
  expect(await listEverybody()).toEqual({ people: [], former: [] });
});
