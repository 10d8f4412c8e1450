/*
 * Checks how model answers are paid for and booked, against a control plane whose models are
 * played by a local server. The first and the last test share Ada's workspace, and the first
 * counts on it being unused, so its steps and its place before other spending matter. The tests in
 * between sign up people of their own, and those on single prices even start a control plane for
 * each case.
 */
import type { ServerResponse } from "node:http";
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from "vitest";
import { chunk, startModelServer, streamText } from "../testing/modelServer.ts";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../testing/testControlPlane.ts";

let cloud: TestControlPlane;
let upstream: Awaited<ReturnType<typeof startModelServer>>;
let ada: TestAccount;
beforeAll(async () => {
  upstream = await startModelServer((_request, reply) => streamText(reply, "hi"));
  cloud = await startTestControlPlane({
    // One answer of the server above costs $1 + $1.
    models: { url: upstream.url, prices: { "big-model": { input_per_m: 1, output_per_m: 2 } } },
    included_usd: 3,
  });
  ada = await cloud.signUp("Ada");
});
afterAll(() => Promise.all([cloud.close(), upstream.close()]));

/**
 * Reads the answer to its end before it returns the status, so that the next question isn't sent
 * while this one still runs.
 */
const ask = async () => {
  const reply = await ada.request("/v1/chat", { messages: [{ role: "user", content: "hi" }] });
  await reply.text();
  return reply.status;
};
const usage = () => ada.json<Record<string, unknown> & { pools: object[] }>("/v1/billing/pools");

test("usage takes what is included, then credits, then goes on demand or stops", async () => {
  expect(await ask()).toBe(200);
  expect((await usage()).pools[0]).toEqual({ pool: "auto", included_usd: 3, used_usd: 2, remaining_usd: 1 });
  // With $1 left the second answer may still begin, though it costs $2. Only the third finds
  // nothing left and gets 402.
  expect(await ask()).toBe(200);
  expect(await ask()).toBe(402);

  const { url } = await ada.json<{ url: string }>("/v1/billing/credits/checkout", { amount_usd: 10 });
  const path = new URL(url).pathname;
  expect(await (await ada.page(path)).text()).toContain("$10.00");
  const eve = await cloud.signUp("Eve");
  // Eve belongs to another workspace, so Ada's checkout doesn't exist for her and the balance
  // stays at 0.
  expect((await eve.page(path, {})).status).toBe(404);
  expect((await usage()).credit_balance_usd).toBe(0);
  expect((await ada.page(path, {})).status).toBe(200);
  expect((await ada.page(path, {})).status, "a checkout counts once").toBe(404);
  expect((await usage()).credit_balance_usd).toBe(10);

  // Five answers at $2 use up exactly the $10. The $1 by which the second answer went over what
  // was included isn't taken from the credits.
  for (let times = 0; times < 5; times++) expect(await ask()).toBe(200);
  expect((await usage()).credit_balance_usd).toBe(0);
  expect(await ask()).toBe(402);
  // A limit of $2 leaves room for one more answer. The request with null must not lift it, or the
  // second question below would pass.
  await ada.json("/v1/billing/on-demand", { enabled: true, limit_usd: 2 });
  await ada.json("/v1/billing/on-demand", { enabled: true, limit_usd: null });
  expect(await ask()).toBe(200);
  expect(await ask(), "no limit in a request keeps the one that was set").toBe(402);
});

test("answers are counted by person and model, also those that cost nothing", async () => {
  const bob = await cloud.signUp("Bob");
  // Carol joins Bob's workspace, where he is the owner: he sees her use beside his own, and she
  // sees only hers.
  const carol = await cloud.signUp("Carol", bob);
  const askFor = async (who: TestAccount, model: string, stream: boolean) => {
    const body = { model, stream, messages: [{ role: "user", content: "hi" }] };
    await (await who.request("/v1/chat/completions", body)).text();
  };
  await askFor(carol, "small-model", true);
  await askFor(carol, "small-model", true);
  await askFor(bob, "big-model", true);
  // Takes the figures from the page up to the next tag, so a price is included where one is shown.
  const seen = async (who: TestAccount) =>
    [
      ...(await (await who.page("/dashboard")).text()).matchAll(/([\d,]+ answers?, [\d,]+ tokens[^<]*)</g),
    ].map(([, text]) => text);
  const free = "2 answers, 3,000,000 tokens";
  expect(await seen(bob)).toEqual(["1 answer, 1,500,000 tokens, $2.00", free]);
  expect(await seen(carol)).toEqual([free]);
});

describe("what an answer costs", () => {
  // Set by each test before it asks; the server calls whichever function is here when a request
  // comes in.
  let answer: (reply: ServerResponse) => void;
  const server = startModelServer((_request, reply) => {
    reply.writeHead(200, { "content-type": "text/event-stream" });
    answer(reply);
  });
  afterAll(async () => (await server).close());
  // Prices per million tokens that make one input token cost $1, one output token $2 and one
  // cached token $0.10, so costs can be worked out by hand.
  const prices = { "big-model": { input_per_m: 1_000_000, output_per_m: 2_000_000, cached_per_m: 100_000 } };
  const question = { model: "auto", stream: true, messages: [{ role: "user", content: "Hello" }] };
  const booked = async (ask: (who: TestAccount) => Promise<unknown>) => {
    const { url } = await server;
    const own = await startTestControlPlane({ models: { url, prices } });
    onTestFinished(own.close);
    await ask(await own.signUp("Ada"));
    // The booking may come only after the client has its answer, or has left. Until there is a
    // row, the failure makes waitFor try again.
    return vi.waitFor(() => {
      const row = own.services.db.get<{ input_tokens: number; output_tokens: number; used_usd: number }>(
        "SELECT input_tokens, output_tokens, used_usd FROM model_use",
      );
      return row ?? expect.fail("Nothing is booked.");
    });
  };
  const usage = (more: object) =>
    `data: ${JSON.stringify({ choices: [], usage: { prompt_tokens: 10, completion_tokens: 5, ...more } })}\n\n`;
  const text = chunk({ content: "Twelve chars" });

  // In the first case 6 of 10 input tokens are cached: 4 × $1 + 6 × $0.10 + 5 × $2 = $14.60. In
  // the second the server's own cost wins over the prices.
  test.each<[string, string, number]>([
    [
      "with the price of what was cached",
      usage({ prompt_tokens_details: { cached_tokens: 6 } }),
      4 + 0.6 + 10,
    ],
    ["as the server says", usage({ cost: 0.25 }), 0.25],
    // About 7 tokens of the question with its frame, 3 of the answer.
    ["by its length when nobody counts", "", 7 + 6],
  ])("is booked %s", async (_, end, usd) => {
    answer = (reply) => reply.end(`${text}${end}data: [DONE]\n\n`);
    const row = await booked(async (ada) => (await ada.request("/v1/chat/completions", question)).text());
    expect(row.used_usd).toBeCloseTo(usd);
  });

  test.each(["/v1/chat/completions", "/v1/chat"])("is booked for stopped ones of %s", async (path) => {
    // Never ends the reply, so only the reader's cancel can finish it and cause the booking.
    answer = (reply) => void reply.write(text);
    const row = await booked(async (ada) => {
      const reader = (await ada.request(path, question)).body?.getReader();
      await reader?.read();
      await reader?.cancel();
    });
    // The twelve characters count as 3 tokens, as no usage was sent before the stop.
    expect(row.output_tokens).toBe(3);
    expect(row.used_usd).toBe(row.input_tokens + 2 * row.output_tokens);
  });
});

test("automatic top-up refuses odd amounts and keeps its figures when switched off", async () => {
  const set = (body: object) => ada.request("/v1/billing/credits/auto-topup", body, "PUT");
  expect((await set({ enabled: true, threshold_usd: 0, amount_usd: 20 })).status).toBe(422);
  expect((await set({ enabled: true, threshold_usd: 4, amount_usd: 20 })).status).toBe(200);
  // The nulls sent along with the switch must not wipe the stored 4 and 20.
  const off = await (await set({ enabled: false, threshold_usd: null, amount_usd: null })).json();
  expect(off).toMatchObject({
    auto_topup_enabled: false,
    auto_topup_threshold_usd: 4,
    auto_topup_amount_usd: 20,
  });
});
