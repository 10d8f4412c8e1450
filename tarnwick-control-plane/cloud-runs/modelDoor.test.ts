/*
 * Opens a model door for one run on a free loopback port and sends it real HTTP requests. A chat
 * has to be answered, an oversized body refused, and paths beyond the models not found. The run is
 * launched and stopped at once, as the door needs just its record, and the server closes after the
 * last answer.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, test } from "vitest";
import { startTeam } from "../testing/team.ts";
import { createModelDoor } from "./modelDoor.ts";
import { findRun, type Run } from "./records.ts";
import { createSpending } from "./spending.ts";

const { cloud, ada } = await startTeam("Ada");

test("a run's door leads to the models only, and takes no endless request", async () => {
  const { db, settings, runs } = cloud.services;
  const id = runs.launch(ada.account, { prompt: "Work", repoUrl: "https://example.com/a/b", source: "web" });
  runs.stop(ada.account, id);
  const spending = createSpending(db, settings);
  const door = createServer(
    createModelDoor(cloud.services, ada.account, findRun(db, id) as Run, spending, () => {}),
  );
  await new Promise<void>((resolve) => door.listen(0, "127.0.0.1", resolve));
  const ask = (path: string, content?: string) =>
    fetch(`http://127.0.0.1:${(door.address() as AddressInfo).port}${path}`, {
      headers: { "content-type": "application/json", authorization: `Bearer ${ada.apiToken}` },
      ...(content && {
        method: "POST",
        body: JSON.stringify({ messages: [{ role: "user", content }] }),
      }),
    });
  const chat = "/v1/chat/completions";
  expect((await ask(chat, "hello")).status).toBe(200);
  // 25 MiB is 26,214,400 characters, more than the door takes in one body.
  expect((await ask(chat, "a".repeat(25 * 1024 * 1024))).status).toBe(413);
  // fetch resolves the dots before sending, so the second path arrives as /v1/auth/me.
  for (const path of ["/v1/agent/sessions", "/v1/models/../auth/me", "/dashboard"])
    expect((await ask(path)).status).toBe(404);
  door.close();
});
