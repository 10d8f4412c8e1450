/*
 * Runs the catalog against a local server that fails once and then gives a price, and counts the
 * requests to tell a fresh answer from a kept one.
 */
import { createServer } from "node:http";
import { expect, onTestFinished, test } from "vitest";
import { listen } from "../../system/testing/listen.ts";
import { ModelCatalog } from "./modelCatalog.ts";

test("prices are asked for again after the gateway couldn't tell them, and then kept", async () => {
  let requests = 0;
  const server = createServer((_, response) => {
    requests += 1;
    if (requests === 1) response.writeHead(503).end("{}");
    else response.end(JSON.stringify({ models: [{ id: "big", input_per_m: 3 }] }));
  });
  const { url, close } = await listen(server);
  onTestFinished(close);
  const catalog = new ModelCatalog(url, "");

  expect((await catalog.facts(["big"])).price.input_per_m).toBe(0);
  expect((await catalog.facts(["big"])).price.input_per_m).toBe(3);
  await catalog.facts(["big"]);
  // Three lookups, two requests: the 503 wasn't kept, the list with the price was.
  expect(requests).toBe(2);
});
