/*
 * Exercises choosing, trying, storing and finding a model server, and sealing its key, with the
 * real code running against local HTTP servers, a stubbed fetch or a temporary settings folder. A
 * test typically goes from a typed address through `tryModelServer` or `storeModelServer` to what
 * was answered, or to what then lies in settings.json. The gateway tests build on what an earlier
 * look has found, so the order of their steps matters. Servers, stubs and folders are cleared in
 * `onTestFinished`, which also runs when an expectation fails and so keeps one test from
 * disturbing the next.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setImmediate } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { sendJson, startTestServer } from "../../src/services/testing/httpServer.ts";
import type { SafeStorage } from "../../system/safeStorage.ts";
import { createClosedKeychain, createFakeKeychain } from "../../system/testing/fakeKeychain.ts";
import { createPracticeModel } from "../practice-model/practiceModel.ts";
import { makeSettings, type Settings } from "../settings.ts";
import { openVault } from "../shared/vault.ts";
import { chunk, startModelServer, streamText } from "../testing/modelServer.ts";
import { startTestControlPlane } from "../testing/testControlPlane.ts";
import { addressOf, storeModelServer, tryModelServer } from "./connection.ts";
import { createModelGateway } from "./gateway.ts";
import { createKeptKeys, sealWrittenKeys } from "./keptKeys.ts";
import { openServerDoor } from "./serverDoor.ts";

const KEY = "sk-very-secret";
/**
 * This keychain is closed but not locked, so sealing falls back to the vault. A key that stands
 * readable in the settings or the choice passes through `open` unchanged.
 */
const keysFor = (settings: Settings) => createKeptKeys(settings, openVault(null), createClosedKeychain());

test("the first account tries a server, connects it, and is answered by it; nobody else can", async () => {
  const upstream = await startModelServer((request, reply) => {
    if (request.headers.authorization === `Bearer ${KEY}`) return streamText(reply, "ok");
    reply.writeHead(401).end('{"error": "no such key"}');
  });
  // Answers whoever asks, so the trial against it succeeds and leaves a request whose headers can
  // be looked at.
  const other = await startModelServer((_request, reply) => streamText(reply, "stolen?"));
  const cloud = await startTestControlPlane();
  onTestFinished(async () => {
    await Promise.all([cloud.close(), upstream.close(), other.close()]);
  });
  // The order of the two sign-ups matters: the first account may manage the server, the second is
  // the one refused below.
  const ada = await cloud.signUp("Ada");
  const stranger = await cloud.signUp("Eve");
  const choice = { url: upstream.url, key: KEY, model: "" };

  // The refusal comes back as 424, which isn't among 400, 404 and 422, the statuses taken to be
  // about one model. So the trial ends at the first model instead of going through the list with a
  // bad key.
  const refused = await ada.request("/v1/models/server/test", { ...choice, key: "wrong" });
  expect(refused.status).toBe(424);
  expect(await refused.text()).toContain("refuses this key");
  // With no model named, the listed ones are tried in order. big-model comes first and answers, so
  // small-model is never asked.
  expect(await ada.json("/v1/models/server/test", choice)).toMatchObject({
    model: "big-model",
    models: ["big-model", "small-model"],
  });
  const saved = await ada.json("/v1/models/server", { ...choice, model: "small-model" }, "PUT");
  expect(saved).toMatchObject({ has_key: true, model: "small-model", is_practice: false });
  expect(JSON.stringify(saved)).not.toContain(KEY);
  const price = { input_per_m: 3, output_per_m: 15, cached_per_m: 0.3 };
  const priced = await ada.json("/v1/models/server", { ...choice, model: "small-model", price }, "PUT");
  expect(priced.prices).toEqual({ "small-model": price });
  // "auto" follows the stored default, small-model, although big-model stands first in the
  // server's list.
  const { models } = await ada.json<{ models: { id: string; served_by: string }[] }>("/v1/models");
  expect(models.find(({ id }) => id === "auto")?.served_by).toMatch(/^small-model at 127\.0\.0\.1/);

  // The stored key is for the server that it was entered for.
  await ada.json("/v1/models/server/test", { url: other.url, model: "" });
  // The request named no key, so `keyFor` compared origins. Both servers run on this machine but
  // on different ports, which makes two origins, and the stored key was left out.
  expect(other.requests[0]?.headers.authorization).toBeUndefined();
  // Reading is refused as well as changing and trying, even though the stranger sends a choice
  // that works for Ada.
  for (const [where, method] of [
    ["/v1/models/server", "GET"],
    ["/v1/models/server", "PUT"],
    ["/v1/models/server/test", "POST"],
  ] as const)
    expect((await stranger.request(where, method === "GET" ? undefined : choice, method)).status).toBe(403);
});

const chat = (id: string, more = {}) => ({ id, ...more });
// Each list ends in "a" and "b". The server below refuses only "old", so babbage-002, draw and
// gpt-realtime would win the trial if they were tried first. That "a" wins shows that they were
// left out.
test.each<[string, unknown]>([
  [
    "as a bare list",
    [chat("babbage-002"), chat("draw", { type: "image" }), chat("a"), chat("b", { context_length: 9 })],
  ],
  ["of names", { models: ["a", "b"] }],
  ["under another name", { models: [{ name: "a" }, { name: "b", meta: { n_ctx: 9 } }] }],
  [
    "with models that don't chat",
    { data: [chat("gpt-realtime"), chat("old"), chat("a"), chat("b", { n_ctx: 9 })] },
  ],
])("a server that lists its models %s is connected to one that answers", async (_, list) => {
  const server = await startTestServer(({ url, body }, response) => {
    if (url === "/v1/models") return list;
    if ((body as { model: string }).model === "old") {
      // A 404 counts as being about this model, so the trial goes on to the next candidate. A
      // status such as 500 would end it.
      return sendJson(response, 404, { error: { message: "This is not a chat model" } });
    }
    // The trial asks for a stream, but an answer that comes in one piece must do too.
    return { choices: [{ message: { content: "OK" } }] };
  });
  onTestFinished(server.close);
  const settings = makeSettings();
  const found = await tryModelServer(settings, keysFor(settings), { url: server.url, model: "" });
  expect(found.model).toBe("a");
  // Only the end is compared, because "old" may stay in the list: nothing but asking it shows that
  // it can't chat.
  expect(found.models.slice(-2)).toEqual(["a", "b"]);
  // Storing asks for the list but has no model say anything, so the handler may leave chats
  // unanswered. 30 is above the limit of 20 for an unnamed model, and the failure comes before
  // anything is stored.
  const many = await startModelServer(
    () => {},
    Array.from({ length: 30 }, (_, n) => chat(`m${n}`)),
  );
  onTestFinished(many.close);
  await expect(storeModelServer(settings, keysFor(settings), { url: many.url, model: "" })).rejects.toThrow(
    /30 models.*choose/,
  );
});

test("a model that thinks for long has answered with its first thought, and is then left alone", async () => {
  const slow = await startModelServer((_request, reply) => {
    reply.writeHead(200, { "content-type": "text/event-stream" });
    // The reply is deliberately never ended. `sayOk` returns at the first event, and a piece of
    // reasoning counts as one.
    reply.write(chunk({ reasoning_content: "The user wants me to say OK. " }));
  });
  onTestFinished(slow.close);
  const settings = makeSettings();
  const found = await tryModelServer(settings, keysFor(settings), { url: slow.url, model: "" });
  expect(found.model).toBe("big-model");
  // Waits for the connection to close. If leaving the loop didn't cancel the request, this would
  // hang until the test times out.
  await slow.requests[0]?.closed;
});

test("whoever mistakes the model or the kind of address is told what there is", async () => {
  const server = await startModelServer((_request, reply) => {
    reply.writeHead(404).end('{"error": {"message": "not found, try pulling it first"}}');
  });
  onTestFinished(server.close);
  const settings = makeSettings();
  const connect = (url: string, model: string) => tryModelServer(settings, keysFor(settings), { url, model });
  // The 404 is turned into this message only because a model was named, the list isn't empty and
  // "old" isn't in it. Two names are fewer than the five shown at most, so no "and others"
  // follows.
  await expect(connect(server.url, "old")).rejects.toThrow(/no model “old”, but big-model, small-model\.$/);
  await expect(connect(server.url.replace("http:", "https:"), "")).rejects.toThrow("speaks http, not https");
});

test("a server that is off, or still loading, isn't taken for a fault of ours", async () => {
  // The list gets the 503 too. Since no model is named, `tryModelServer` passes that failure on
  // instead of going ahead with an empty list.
  const loading = await startTestServer((_request, reply) =>
    sendJson(reply, 503, { error: { message: "Loading model" } }),
  );
  onTestFinished(async () => {
    vi.restoreAllMocks();
    await loading.close();
  });
  const settings = makeSettings();
  const connect = () => tryModelServer(settings, keysFor(settings), { url: loading.url, model: "" });
  await expect(connect()).rejects.toThrow(/\(Loading model\)\. Try again/);
  const off = tryModelServer(settings, keysFor(settings), { url: "http://127.0.0.1:9", model: "" });
  await expect(off).rejects.toThrow(/doesn't answer\. Start it, or choose another\.$/);
  // A signal that has already run out stands in for the long wait. It is put in place last,
  // because from then on it is what `AbortSignal.timeout` gives to every caller.
  const late = AbortSignal.abort(new DOMException("Too late", "TimeoutError"));
  vi.spyOn(AbortSignal, "timeout").mockReturnValue(late);
  await expect(connect()).rejects.toThrow(/says nothing\. Check the address/);
});

test("a server whose list knows the key by another name isn't taken for one that refuses it", async () => {
  // The list wants x-api-key and a version header, while chat wants a bearer token. A 401 for the
  // one form must therefore not end the trial before the other has been used.
  const server = await startTestServer(({ url, headers }, response) => {
    if (url === "/v1/models")
      return headers["x-api-key"] === KEY && headers["anthropic-version"]
        ? { data: [{ type: "model", id: "a", max_input_tokens: 200_000 }] }
        : sendJson(response, 401, { error: { message: "x-api-key header is required" } });
    return headers.authorization === `Bearer ${KEY}`
      ? { choices: [{ message: { content: "OK" } }] }
      : sendJson(response, 401, {});
  });
  onTestFinished(server.close);
  const settings = makeSettings();
  const connect = (key: string) =>
    tryModelServer(settings, keysFor(settings), { url: server.url, key, model: "" });
  expect((await connect(KEY)).models).toEqual(["a"]);
  await expect(connect("wrong")).rejects.toThrow("refuses this key");
});

test.each([
  ["https://me.openai.azure.com", "/openai/v1"],
  [
    "https://me.openai.azure.com/openai/deployments/gpt/chat/completions?api-version=2025-01-01",
    "/openai/v1",
  ],
  ["https://me.services.ai.azure.com/openai/v1/", "/openai/v1"],
  ["https://openrouter.ai", "/api/v1"],
  ["https://openrouter.ai/api", "/api/v1"],
  ["https://openrouter.ai/api/v1", "/api/v1"],
  ["https://models.example/", "/v1"],
  ["https://models.example/v1/models", "/v1"],
  ["https://models.example/chat/completions", "/v1"],
  ["https://models.example/team/v2/chat/completions/", "/team/v2"],
  ["http://localhost:11434/api/generate", "/v1"],
])("%s, as people know it, leads to the common interface", async (url, path) => {
  const asked: string[] = [];
  vi.stubGlobal("fetch", async (address: URL) => {
    asked.push(address.href);
    return Response.json({ data: [] });
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  await openServerDoor({ url, key: KEY }).models();
  // Exactly one address may be asked: the base is worked out from the text, not found by trying
  // several.
  expect(asked).toEqual([`${new URL(url).origin}${path}/models`]);
});

// The empty address goes through the search for local servers, the other through the configured
// server. Both must fall back on the models known before.
test.each(["", "http://models.example"])(
  "a server that can't list its models for a moment stays (%s)",
  async (url) => {
    let isBusy = false;
    vi.stubGlobal("fetch", async () => {
      if (isBusy) throw new TypeError("fetch failed");
      return Response.json({ data: [{ id: "a" }] });
    });
    onTestFinished(() => void vi.unstubAllGlobals());
    const settings = makeSettings({ models: { url } });
    const gateway = createModelGateway(settings, keysFor(settings), createPracticeModel(), () => {});
    expect((await gateway.route("auto")).model).toBe("a");
    isBusy = true;
    gateway.lookAgain();
    // `lookAgain` doesn't wait for its look. This gives it time to finish, so that the route below
    // uses the result of the failed look and not the earlier one.
    await setImmediate();
    expect(await gateway.route("auto")).toMatchObject({ model: "a", asAsked: true });
    // The second failed look starts from what the first one left. "a" survives only if a failed
    // look hands on the old models instead of an empty list.
    gateway.lookAgain();
    await setImmediate();
    expect((await gateway.route("auto")).model).toBe("a");
  },
);

test("the local server that has answered stays, also after a restart, until another one takes its place", async () => {
  const dataFolder = mkdtempSync(path.join(tmpdir(), "tarnwick-models-"));
  // Maps a port to its state: a name means a server with that model, null a busy one that answers
  // 503, and a missing port one that is off.
  const running = new Map<string, string | null>([["11434", "llama"]]);
  vi.stubGlobal("fetch", async (address: string | URL) => {
    const model = running.get(new URL(address).port);
    if (model === undefined) throw new TypeError("fetch failed");
    return model ? Response.json({ data: [{ id: model }] }) : new Response("busy", { status: 503 });
  });
  onTestFinished(() => {
    vi.unstubAllGlobals();
    rmSync(dataFolder, { recursive: true });
  });
  const settings = makeSettings({}, { dataFolder });
  // Every call makes a new gateway with nothing in memory, as after a restart. What it knows of
  // the last server comes from the data folder.
  const start = () => createModelGateway(settings, keysFor(settings), createPracticeModel(), () => {});
  const answering = async () => {
    const { server, model } = await start().route("auto");
    return `${model} at ${server.name}`;
  };
  expect(await answering()).toBe("llama at Ollama");
  // Now no candidate has models, so `findModelServer` falls back to the one that answered last and
  // gives it the remembered list.
  running.clear();
  expect(await answering(), "it isn't started yet").toBe("llama at Ollama");
  // A busy server keeps its place even though another one has a model ready.
  running.set("11434", null).set("1234", "qwen");
  expect(await answering(), "it is busy").toBe("llama at Ollama");
  // Off is different from busy: qwen takes over, and its server is remembered from here on.
  running.delete("11434");
  expect(await answering(), "it is off").toBe("qwen at LM Studio");
  // Ollama comes first among the local servers, but the one that answered last goes before that
  // order.
  running.set("11434", "llama");
  expect(await answering(), "both are on").toBe("qwen at LM Studio");
});

test("the settings file keeps what else stands in it", async () => {
  const dataFolder = mkdtempSync(path.join(tmpdir(), "tarnwick-models-"));
  onTestFinished(() => rmSync(dataFolder, { recursive: true }));
  const file = path.join(dataFolder, "settings.json");
  writeFileSync(file, '{ "sign_up": "open", "models": { "prices": {}, "map": { "tab": "small" } } }');
  // The map is given here as well as in the file, because `storeModelServer` builds the new map
  // from the settings in memory. The prices survive because the file's other entries are merged
  // in.
  const settings = makeSettings({ models: { map: { tab: "small" } } }, { dataFolder });
  const keys = keysFor(settings);
  // Naming a model skips the look at the server's list, so nothing is sent to this address.
  await storeModelServer(settings, keys, { url: "api.example.com/v1/", key: KEY, model: "big" });
  const stored = JSON.parse(readFileSync(file, "utf8"));
  expect(stored).toEqual({
    sign_up: "open",
    models: {
      prices: {},
      url: "https://api.example.com/v1",
      key: expect.not.stringContaining(KEY),
      map: { tab: "small", default: "big" },
    },
  });
  expect(await keys.open(stored.models.key)).toBe(KEY);
  // Masks the bits for group and others: 0o600 gives 0, while 0o644 would give 0o044.
  expect(statSync(file).mode & 0o077).toBe(0);
});

test.each([
  ["one user, with a keychain", "127.0.0.1", createFakeKeychain(), /^keychain:/],
  ["one user without one", "127.0.0.1", createClosedKeychain(), /^vault:/],
  ["a team", "0.0.0.0", createFakeKeychain(), /^vault:/],
])("keys that stood readable in the settings file are sealed: %s", async (_, host, keychain, sealed) => {
  const dataFolder = mkdtempSync(path.join(tmpdir(), "tarnwick-models-"));
  onTestFinished(() => rmSync(dataFolder, { recursive: true }));
  const file = path.join(dataFolder, "settings.json");
  writeFileSync(file, JSON.stringify({ sign_up: "open", models: { key: KEY, media: { key: "other-key" } } }));
  const keys = createKeptKeys(makeSettings({}, { dataFolder, host }), openVault(dataFolder), keychain);
  await sealWrittenKeys(dataFolder, keys);
  const text = readFileSync(file, "utf8");
  expect(text).not.toContain(KEY);
  expect(text).not.toContain("other-key");
  const { sign_up, models } = JSON.parse(text);
  expect(sign_up).toBe("open");
  expect(models.key).toMatch(sealed);
  expect(await Promise.all([models.key, models.media.key].map(keys.open))).toEqual([KEY, "other-key"]);
  // A second run must leave the file as it is: sealed keys come back unchanged from `sealAtOnce`,
  // and then nothing is written.
  await sealWrittenKeys(dataFolder, keys);
  expect(readFileSync(file, "utf8")).toBe(text);
});

test("a readable key is sealed while the keychain is locked, and goes there once it is open", async () => {
  const dataFolder = mkdtempSync(path.join(tmpdir(), "tarnwick-models-"));
  onTestFinished(() => rmSync(dataFolder, { recursive: true }));
  const file = path.join(dataFolder, "settings.json");
  writeFileSync(file, JSON.stringify({ models: { key: KEY } }));
  const settings = makeSettings({}, { dataFolder });
  const keysWith = (keychain: SafeStorage) => createKeptKeys(settings, openVault(dataFolder), keychain);
  const storedKey = () => JSON.parse(readFileSync(file, "utf8")).models.key;
  const locked = keysWith(createClosedKeychain(true));
  // The failure comes from the second step, the move to the keychain. By then the first step has
  // already written the key sealed by the vault, as the next lines check.
  await expect(sealWrittenKeys(dataFolder, locked)).rejects.toThrow("locked");
  expect(storedKey()).not.toContain(KEY);
  expect(await locked.open(storedKey())).toBe(KEY);
  // Stands for a later start. The vault is opened from the same folder, so it can still open the
  // key that is to be moved.
  const open = keysWith(createFakeKeychain());
  await sealWrittenKeys(dataFolder, open);
  expect(storedKey()).toMatch(/^keychain:/);
  expect(await open.open(storedKey())).toBe(KEY);
});

test("a locked keychain is no reason to store a key less safely", async () => {
  // Only a keychain that is missing lets `seal` fall back to the vault. A locked one makes it
  // fail, so the caller can try again once it is open.
  const keys = createKeptKeys(makeSettings(), openVault(null), createClosedKeychain(true));
  await expect(keys.seal(KEY)).rejects.toThrow("locked");
});

test.each([
  ["localhost:1234", "http://localhost:1234"],
  ["127.0.0.1:11434/v1", "http://127.0.0.1:11434/v1"],
  ["api.example.com/v1", "https://api.example.com/v1"],
  ["http//localhost:1234", "http://localhost:1234"],
  ["192.168.1.20:11434", "http://192.168.1.20:11434"],
  ["gpu-box.lan:8000/v1", "http://gpu-box.lan:8000/v1"],
  ["203.0.113.5:8000", "https://203.0.113.5:8000"],
  [" ", ""],
])("the address %j means %s", (typed, address) => {
  expect(addressOf(typed)).toBe(address);
});
