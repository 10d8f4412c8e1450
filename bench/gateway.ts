/** What the control plane adds to each piece of a streamed answer, against the model server read directly. */
import { setTimeout as pause } from "node:timers/promises";
import { chunk, startModelServer } from "../tarnwick-control-plane/testing/modelServer.ts";
import { startTestControlPlane } from "../tarnwick-control-plane/testing/testControlPlane.ts";

const DELTAS = 1000;
const ROUNDS = 3;

/** Each delta carries the time at which it was sent; all sides share this process's clock. */
const upstream = await startModelServer(async (_request, reply) => {
  reply.writeHead(200, { "content-type": "text/event-stream" });
  for (let sent = 0; sent < DELTAS; sent++) {
    reply.write(chunk({ content: `<${performance.now()}>` }));
    await pause(1);
  }
  reply.end("data: [DONE]\n\n");
});
const cloud = await startTestControlPlane({ models: { url: upstream.url } });
const { apiToken } = await cloud.signUp("Bench");

async function measure(url: string): Promise<number[]> {
  const reply = await fetch(url, {
    method: "POST",
    headers: { "content-type": "application/json", authorization: `Bearer ${apiToken}` },
    body: JSON.stringify({ model: "big-model", stream: true, messages: [{ role: "user", content: "go" }] }),
  });
  const delays: number[] = [];
  const decoder = new TextDecoder();
  for await (const bytes of reply.body ?? []) {
    const now = performance.now();
    for (const [, sent] of decoder.decode(bytes).matchAll(/<([\d.]+)>/g)) delays.push(now - Number(sent));
  }
  return delays;
}

const roads = {
  "model server, directly": `${upstream.url}/v1/chat/completions`,
  "/v1/chat/completions": `${cloud.url}/v1/chat/completions`,
  "/v1/chat": `${cloud.url}/v1/chat`,
};
const delays = new Map<string, number[]>(Object.keys(roads).map((name) => [name, []]));
// In turns, so that a busy moment of the machine hits all of them.
for (let round = 0; round <= ROUNDS; round++) {
  for (const [name, url] of Object.entries(roads)) {
    const measured = await measure(url);
    if (round > 0) delays.get(name)?.push(...measured);
  }
}
for (const [name, values] of delays) {
  values.sort((a, b) => a - b);
  const at = (share: number) => `${(values[Math.floor(values.length * share)] ?? 0).toFixed(2)} ms`;
  console.log(`${name.padEnd(24)} per delta: median ${at(0.5)}, 95th percentile ${at(0.95)}`);
}
await cloud.close();
await upstream.close();
