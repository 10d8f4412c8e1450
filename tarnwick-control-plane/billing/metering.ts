import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { recordModelUse, type Usage } from "./modelUse.ts";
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
  if (price) requireBudget(db, settings, account.tenantId, pool);
  return (usage) => {
    const { input_per_m, output_per_m } = price ?? { input_per_m: 0, output_per_m: 0 };
    const usd = (usage.input_tokens * input_per_m + usage.output_tokens * output_per_m) / 1e6;
    db.transaction(() => {
      recordModelUse(db, account, model, usage, usd);
      recordUsage(db, settings, account.tenantId, pool, usd);
    });
    return usd;
  };
}

const TAIL = 4096;
const lastNumber = (text: string, name: string) => {
  const found = [...text.matchAll(new RegExp(`"${name}"\\s*:\\s*(\\d+)`, "g"))].at(-1);
  return Number(found?.[1] ?? 0);
};

/** Hands the bytes on first and looks for the token counts in what came last. */
export function readUsageFromTail(
  onUsage: (usage: Usage) => unknown,
): TransformStream<Uint8Array, Uint8Array> {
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
