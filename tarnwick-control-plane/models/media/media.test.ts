/*
 * Drives the gateway, the media server client and the address reader over real HTTP rather than
 * mocks. Some tests go through a whole control plane as signed-up users, others call
 * `createMediaGateway`, `connectMediaServer` or `readAddress` directly. The small servers are
 * scripted per test by a handler that sees the path, and what they recorded or counted shows which
 * requests got through. Cleanup is tied to the running test, so servers close after a failed
 * expectation too.
 */
import { createServer, type ServerResponse } from "node:http";
import { expect, onTestFinished, test } from "vitest";
import { listen } from "../../../system/testing/listen.ts";
import { readAddress } from "../../shared/readAddress.ts";
import { openVault } from "../../shared/vault.ts";
import { startImageServer } from "../../testing/imageServer.ts";
import { startTestControlPlane } from "../../testing/testControlPlane.ts";
import { createKeptKeys } from "../keptKeys.ts";
import { createMediaGateway } from "./mediaGateway.ts";
import { connectMediaServer } from "./mediaServer.ts";

test("whoever runs the control plane connects a server for pictures; its key is never told", async () => {
  const [server, cloud] = await Promise.all([startImageServer(), startTestControlPlane()]);
  onTestFinished(async () => void (await Promise.all([server.close(), cloud.close()])));
  const ada = await cloud.signUp("Ada");
  const eve = await cloud.signUp("Eve");
  // Before anything is connected the practice pictures answer, which makes the later `is_practice:
  // false` a result of the saving.
  expect(await ada.json("/v1/models/media")).toMatchObject({ is_practice: true });
  const choice = { url: server.url, key: "very-secret", image_price: 0.04 };
  const saved = await ada.json("/v1/models/media", choice, "PUT");
  expect(saved).toMatchObject({
    has_key: true,
    is_practice: false,
    images: ["gpt-image-1", "dall-e-3"],
    voice: "tts-1",
    image_price: 0.04,
  });
  // Searches the whole answer as text, so the key would be noticed under whatever field name it
  // slipped out.
  expect(JSON.stringify(saved)).not.toContain("very-secret");
  expect((await eve.request("/v1/models/media")).status).toBe(403);
  expect((await eve.request("/v1/models/media", choice, "PUT")).status).toBe(403);
  expect((await ada.request("/v1/models/media", { url: "127.0.0.1:1" }, "PUT")).status).toBe(503);
});

test("the chat models' server makes pictures too, where it can", async () => {
  const [server, cloud] = await Promise.all([startImageServer(), startTestControlPlane()]);
  onTestFinished(async () => void (await Promise.all([server.close(), cloud.close()])));
  const { settings } = cloud.services;
  const gateway = createMediaGateway(settings, createKeptKeys(settings, openVault(null)));
  expect((await gateway.current()).isPractice).toBe(true);
  // A new `models` object changes the JSON that the gateway compares, so the next `current()`
  // searches again without `lookAgain()` and long before the minute is over.
  settings.models = { ...settings.models, url: server.url };
  expect((await gateway.current()).server.images).toEqual([
    { id: "gpt-image-1", edits: true },
    { id: "dall-e-3", edits: false },
  ]);
});

test("a chat server that doesn't answer for a moment isn't replaced by practice pictures", async () => {
  // Started and closed at once, to get a well-formed address at which nothing answers any more.
  const server = await startImageServer();
  await server.close();
  const cloud = await startTestControlPlane({ models: { url: server.url } });
  onTestFinished(() => cloud.close());
  const ada = await cloud.signUp("Ada");
  const { tools } = await ada.json<{ tools: { id: string }[] }>("/v1/design/studio");
  expect(tools.map(({ id }) => id)).toEqual(expect.arrayContaining(["generate", "crop"]));
  const run = await ada.request("/v1/design/studio/run", { tool: "generate", text: "a fox" });
  expect([run.status, await run.text()]).toEqual([503, expect.stringContaining("doesn't answer")]);
});

const drawing = { model: "painter", prompt: "a fox", size: { width: 9, height: 9 }, n: 1 };
/**
 * Naming an image model matters here: `connectMediaServer` then puts up with a server whose model
 * list fails, so the handlers below needn't offer one.
 */
const connect = (url: string) =>
  connectMediaServer({ url, key: "k", imageModel: drawing.model, voiceModel: "" });

test("a picture may come from an address that the server names, by a detour as well", async () => {
  // The handler may use `url` although it is assigned from this very call: it runs only when a
  // request comes in, after the assignment.
  const { url } = await startServer((path, reply) => {
    if (path === "/picture") reply.end("a picture");
    else if (path === "/short") reply.writeHead(302, { location: "/picture" }).end();
    else reply.end(JSON.stringify({ data: [{ url: `${url}/short` }] }));
  });
  const [picture] = await (await connect(url)).draw(drawing, AbortSignal.timeout(9000));
  expect(String(picture)).toBe("a picture");
});

test("pictures that came before a failure are kept", async () => {
  // Counts requests for pictures only; the model list and the probe for edits get a 404 and leave
  // it alone.
  let asked = 0;
  const { url } = await startServer((path, reply) => {
    if (!path.endsWith("/generations")) reply.writeHead(404).end();
    else if (++asked > 1) reply.writeHead(500).end("<html><h1>Out of order</h1></html>");
    else reply.end(JSON.stringify({ data: [{ b64_json: btoa("a picture") }] }));
  });
  const server = await connect(url);
  // The first call gets one picture, asks for the two left, meets the 500 and keeps the one. The
  // second call meets the 500 with nothing in hand, so it throws.
  const draw = () => server.draw({ ...drawing, n: 3 }, AbortSignal.timeout(9000));
  expect((await draw()).map(String)).toEqual(["a picture"]);
  await expect(draw()).rejects.toThrow(/ answered with an error \(500\)\. Try again in a moment\.$/);
});

test("a server's answer can't lead to what only this computer reaches", async () => {
  const inside: string[] = [];
  const [secret, outside] = await Promise.all([
    startServer((path, reply) => {
      inside.push(path);
      reply.end("secret");
    }),
    startServer((_path, reply) => reply.writeHead(307, { location: `${secret.url}/v1/images` }).end()),
  ]);
  const server = await connect(outside.url.replace("127.0.0.1", "localhost"));
  await expect(server.draw(drawing, AbortSignal.timeout(9000))).rejects.toThrow("sends on to");

  // As if the first one stood on the open internet.
  const read = (isAllowed: (address: string) => boolean) =>
    readAddress(new URL(outside.url), {
      isAllowed,
      refusal: "private",
      maxBytes: 3,
      signal: AbortSignal.timeout(9000),
      redirects: 1,
    });
  // Only the first address asked about is allowed, so the refusal must come from checking the
  // redirect's target as well.
  let asked = 0;
  await expect(read(() => ++asked === 1)).rejects.toThrow("private");
  expect(inside).toEqual([]);
  // With everything allowed the redirect is followed, and the six bytes of "secret" exceed the
  // limit of three. So it was the address check that stopped the read before.
  await expect(read(() => true)).rejects.toThrow("too large");
});

/**
 * Call it inside a running test, since `onTestFinished` needs one.
 */
async function startServer(answer: (path: string, reply: ServerResponse) => void) {
  const server = createServer(({ url = "" }, reply) => answer(url, reply));
  const { url, close } = await listen(server);
  onTestFinished(close);
  return { url };
}
