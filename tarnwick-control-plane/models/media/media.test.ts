import { expect, onTestFinished, test } from "vitest";
import { startImageServer } from "../../testing/imageServer.ts";
import { startTestControlPlane } from "../../testing/testControlPlane.ts";
import { createMediaGateway } from "./mediaGateway.ts";

test("whoever runs the control plane connects a server for pictures; its key is never told", async () => {
  const [server, cloud] = await Promise.all([startImageServer(), startTestControlPlane()]);
  onTestFinished(async () => void (await Promise.all([server.close(), cloud.close()])));
  const ada = await cloud.signUp("Ada");
  const eve = await cloud.signUp("Eve");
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
  expect(JSON.stringify(saved)).not.toContain("very-secret");
  expect((await eve.request("/v1/models/media")).status).toBe(403);
  expect((await eve.request("/v1/models/media", choice, "PUT")).status).toBe(403);
  expect((await ada.request("/v1/models/media", { url: "127.0.0.1:1" }, "PUT")).status).toBe(503);
});

test("the chat models' server makes pictures too, where it can", async () => {
  const [server, cloud] = await Promise.all([startImageServer(), startTestControlPlane()]);
  onTestFinished(async () => void (await Promise.all([server.close(), cloud.close()])));
  const { settings } = cloud.services;
  const gateway = createMediaGateway(settings);
  expect((await gateway.current()).isPractice).toBe(true);
  settings.models = { ...settings.models, url: server.url };
  expect((await gateway.current()).server.images).toEqual([
    { id: "gpt-image-1", edits: true },
    { id: "dall-e-3", edits: false },
  ]);
});
