/** The model gateway as a run sees it: at an address of its own, without a token, and only as long as it may spend. */
import type { RequestListener } from "node:http";
import { Readable } from "node:stream";
import { getRequestListener } from "@hono/node-server";
import { Hono } from "hono";
import type { Account } from "../accounts/accounts.ts";
import { completeChat, completionBody } from "../chat/completions.ts";
import type { Services } from "../group.ts";
import { answerError, failure } from "../shared/errors.ts";
import { receiveBody, valid } from "../shared/validation.ts";
import type { Run } from "./records.ts";
import { LimitReached, type Spending } from "./spending.ts";

export function createModelDoor(
  services: Pick<Services, "db" | "settings" | "models">,
  account: Account,
  run: Run,
  spending: Spending,
  onLimit: (error: LimitReached) => void,
): RequestListener {
  const app = new Hono();
  app.onError(answerError);
  app.use(receiveBody());
  app.get("/v1/models", async (c) => c.json(await services.models.catalog()));
  app.post("/v1/chat/completions", valid("json", completionBody), async (c) => {
    let pay: (usd: number | null) => void = () => {};
    const purse = {
      async open(...asked: [string, Parameters<Spending["reserve"]>[2]]) {
        pay = await spending.reserve(run, ...asked);
        return pay;
      },
    };
    try {
      const reply = await completeChat(services, account, c.req.valid("json"), c.req.raw.signal, purse);
      const body =
        reply.body &&
        Readable.from(
          paidFor(reply.body, () => pay(null)),
          { objectMode: false },
        );
      return new Response(body && (Readable.toWeb(body) as ReadableStream), reply);
    } catch (error) {
      if (!(error instanceof LimitReached)) throw error;
      onLimit(error);
      throw failure(402, error.message);
    }
  });
  return getRequestListener(app.fetch) as RequestListener;
}

/** An answer that is broken off before it has told its price costs what was expected. */
async function* paidFor(body: ReadableStream<Uint8Array>, settle: () => void): AsyncGenerator<Uint8Array> {
  try {
    yield* body as unknown as AsyncIterable<Uint8Array>;
  } finally {
    settle();
  }
}
