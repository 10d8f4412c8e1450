/** Holds the monthly limit for each answer of a model, also while several are being written. */
import type { ChatRequest } from "../models/modelServer.ts";
import type { Settings } from "../settings.ts";
import type { Database } from "../shared/database.ts";
import { bookSpending, LIMIT_REACHED, spendingLeft } from "../workplace/budget.ts";
import type { Run } from "./records.ts";

const CHARACTERS_PER_TOKEN = 3;
const EXPECTED_OUTPUT_TOKENS = 4096;

/** A program inside may ask for anything: less than one would make an answer look free. */
const countOf = (value: unknown, otherwise: number): number =>
  typeof value === "number" && value >= 1 ? value : otherwise;

export class LimitReached extends Error {}

export interface Spending {
  /**
   * Waits while what other answers may still cost decides, and fails with `LimitReached` when there isn't enough
   * left. The answer's price is to be told in every case.
   */
  reserve(run: Run, model: string, request: ChatRequest): Promise<(usd: number | null) => void>;
}

export function createSpending(db: Database, settings: Settings): Spending {
  /** By workspace: what answers that are being written may cost. */
  const reserved = new Map<string, number>();
  let settled = Promise.withResolvers<void>();

  const expectedCost = (model: string, { messages, max_tokens, max_completion_tokens, n }: ChatRequest) => {
    const price = settings.models.prices[model];
    if (!price) return 0;
    const input = JSON.stringify(messages).length / CHARACTERS_PER_TOKEN;
    const each = countOf(max_completion_tokens, countOf(max_tokens, EXPECTED_OUTPUT_TOKENS));
    const output = each * countOf(n, 1);
    return (input * price.input_per_m + output * price.output_per_m) / 1e6;
  };

  const book = (run: Run, usd: number) =>
    db.transaction(() => {
      db.run("UPDATE agent_runs SET cost_usd = cost_usd + ? WHERE id = ?", usd, run.id);
      bookSpending(db, run.tenantId, usd);
    });

  return {
    async reserve(run, model, request) {
      const { tenantId } = run;
      const expected = expectedCost(model, request);
      while (expected > 0) {
        const left = spendingLeft(db, tenantId);
        if (expected > left) throw new LimitReached(LIMIT_REACHED);
        if (expected + (reserved.get(tenantId) ?? 0) <= left) break;
        await settled.promise;
      }
      reserved.set(tenantId, (reserved.get(tenantId) ?? 0) + expected);
      let isOpen = true;
      return (usd) => {
        if (!isOpen) return;
        isOpen = false;
        reserved.set(tenantId, (reserved.get(tenantId) ?? 0) - expected);
        const cost = usd ?? expected;
        if (cost > 0) book(run, cost);
        settled.resolve();
        settled = Promise.withResolvers();
      };
    },
  };
}
