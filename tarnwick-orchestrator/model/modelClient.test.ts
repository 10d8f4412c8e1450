/*
 * Checks how long the client waits for a silent model, with a local server in the model's place
 * and a limit of one second. `ask` starts a server, lets the test write the answer, and hands back
 * the outcome with the number of chat requests.
 */
import { createServer, type ServerResponse } from "node:http";
import { setInterval } from "node:timers/promises";
import { beforeAll, expect, onTestFinished, test } from "vitest";
import { listen } from "../../system/testing/listen.ts";
import { patientFetch } from "../../system/wayOut.ts";
import { userMessage } from "./conversation.ts";
import { ModelClient } from "./modelClient.ts";

// What it loads at its first use would count as the model's silence.
beforeAll(() => patientFetch("data:,", {}));

async function ask(answer: (response: ServerResponse) => void) {
  let requests = 0;
  const server = createServer((request, response) => {
    // The client's catalog asks this server for `/v1/models` as well; that mustn't count as a chat
    // request.
    if (request.url !== "/v1/chat/completions") return response.writeHead(404).end();
    requests += 1;
    response.writeHead(200, { "content-type": "text/event-stream" });
    answer(response);
  });
  const { url, close } = await listen(server);
  onTestFinished(close);
  const request = {
    choice: { model_class: "slow" },
    messages: [userMessage("Hello")],
    tools: [],
    signal: new AbortController().signal,
  };
  // A failure becomes the reply, so that a test can match either outcome.
  const reply = await new ModelClient(url, "", 1000).complete(request).catch((error: unknown) => error);
  return { reply, requests };
}

test("a slow model is waited for while its server shows signs of life, and no longer", async () => {
  const slow = await ask(async (response) => {
    // Ten signs of life, 200 ms apart, take two seconds: twice the limit, though no single pause
    // comes near it.
    let left = 10;
    for await (const _ of setInterval(200)) {
      response.write(": wait\n\n");
      if (--left === 0) break;
    }
    const choices = [{ delta: { content: "At last." }, finish_reason: "stop" }];
    response.end(`data: ${JSON.stringify({ choices })}\n\n`);
  });
  expect(slow.reply).toMatchObject({ message: { content: "At last." } });

  // One sign of life, then an open connection without an end.
  const silent = await ask((response) => void response.write(": wait\n\n"));
  expect(silent.reply).toMatchObject({ message: expect.stringContaining("said nothing"), temporary: false });
  expect(silent.requests).toBe(1);
});
