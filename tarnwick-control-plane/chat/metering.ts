import type { Account } from "../accounts/accounts.ts";
import { type PoolId, recordUsage, requireBudget } from "../billing/usage.ts";
import type { ModelRoute } from "../models/gateway.ts";
import type { Services } from "../shared/group.ts";
import type { Usage } from "./modelEvents.ts";

export interface Meter {
  /** The model costs something, so its usage has to be asked for and read. */
  isPriced: boolean;
  record(usage: Usage): void;
}

/** Fails when the workspace has used up its budget. */
export function openMeter(
  { db, settings }: Services,
  account: Account,
  route: ModelRoute,
  asked: string,
): Meter {
  const pool: PoolId = asked.startsWith("auto") ? "auto" : "api";
  const price = settings.models.prices[route.model];
  if (!price) return { isPriced: false, record: () => {} };
  requireBudget(db, settings, account.tenantId, pool);
  return {
    isPriced: true,
    record({ input_tokens, output_tokens }) {
      const usd = (input_tokens * price.input_per_m + output_tokens * price.output_per_m) / 1e6;
      recordUsage(db, settings, account.tenantId, pool, usd);
    },
  };
}

const TAIL = 4096;
const lastNumber = (text: string, name: string) => {
  const found = [...text.matchAll(new RegExp(`"${name}"\\s*:\\s*(\\d+)`, "g"))].at(-1);
  return Number(found?.[1] ?? 0);
};

/** Hands the bytes on first and looks for the token counts in what came last. */
export function readUsageFromTail(onUsage: (usage: Usage) => void): TransformStream<Uint8Array, Uint8Array> {
  const decoder = new TextDecoder();
  let tail = "";
  return new TransformStream({
    transform(bytes, controller) {
      controller.enqueue(bytes);
      tail = (tail + decoder.decode(bytes, { stream: true })).slice(-TAIL);
    },
    flush() {
      const counts = {
        input: lastNumber(tail, "prompt_tokens"),
        output: lastNumber(tail, "completion_tokens"),
      };
      onUsage({ input_tokens: counts.input, output_tokens: counts.output });
    },
  });
}
