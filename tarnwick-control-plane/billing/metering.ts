import { ReplyReader } from "../../src/lib/modelChat/replyReader.ts";
import { costOf, type Usage, usageOf } from "../../src/lib/modelChat/usage.ts";
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { isDatabaseFull } from "../shared/disk.ts";
import { hasCost, recordModelUse } from "./modelUse.ts";
import { type PoolId, recordUsage, requireBudget } from "./usage.ts";

/** Books one answer and tells what it costs, in US dollars. */
export type Meter = (usage: Usage) => number;

/** Fails when the workspace has used up its budget. `asked`: the name by which the model was asked for. */
export function openMeter(
  { db, settings }: Pick<Services, "db" | "settings">,
  account: Account,
  { model }: { model: string },
  asked: string,
): Meter {
  const pool: PoolId = asked.startsWith("auto") ? "auto" : "api";
  const price = settings.models.prices[model];
  // Some servers tell the price with each answer.
  if (price || hasCost(db, account, model)) requireBudget(db, settings, account.tenantId, pool);
  return (usage) => {
    const usd = costOf(usage, price);
    try {
      db.transaction(() => {
        recordModelUse(db, account, model, usage, usd);
        recordUsage(db, settings, account.tenantId, pool, usd);
      });
    } catch (error) {
      // The answer is there, and would be paid for again if it broke off for want of room to book it.
      if (!isDatabaseFull(error)) throw error;
    }
    return usd;
  };
}

/** Hands the bytes on as they are, and books what the answer used when it ends, also when somebody stops it. */
export async function* metered(
  body: ReadableStream<Uint8Array>,
  request: Parameters<typeof usageOf>[0],
  signal: AbortSignal,
  book: (usage: Usage | null, isCutOff: boolean) => void,
): AsyncGenerator<Uint8Array> {
  const reader = new ReplyReader();
  const decoder = new TextDecoder();
  let isReadable = true;
  let hasEnded = false;
  // Whoever gets the answer is told what is wrong with it.
  const look = (read: () => unknown) => {
    try {
      if (isReadable) read();
    } catch {
      isReadable = false;
    }
  };
  try {
    for await (const bytes of body as unknown as AsyncIterable<Uint8Array>) {
      look(() => reader.push(decoder.decode(bytes, { stream: true })));
      yield bytes;
    }
    look(() => reader.end());
    hasEnded = true;
  } catch (error) {
    hasEnded = !signal.aborted;
    throw error;
  } finally {
    // Whoever stops a model that thinks unheard has let it read the request.
    book(reader.hasSpoken || !hasEnded ? usageOf(request, reader) : null, reader.isCutOff);
  }
}
