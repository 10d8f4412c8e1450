/** What a workspace lets its cloud runs cost in a month, held for each answer of a model. */
import type { ChatRequest } from "../models/modelServer.ts";
import { cloudSettingsOf } from "../org/routes.ts";
import type { Settings } from "../settings.ts";
import type { Database } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import type { Run } from "./records.ts";

const CHARACTERS_PER_TOKEN = 3;
const EXPECTED_OUTPUT_TOKENS = 4096;

/** A program inside may ask for anything: less than one would make an answer look free. */
const countOf = (value: unknown, otherwise: number): number =>
  typeof value === "number" && value >= 1 ? value : otherwise;

const LIMIT_REACHED = "The monthly limit for cloud runs is reached.";
export class LimitReached extends Error {}

export interface Spending {
  /**
   * Waits while what other answers may still cost decides, and fails with `LimitReached` when there isn't enough
   * left. The answer's price is to be told in every case.
   */
  reserve(run: Run, model: string, request: ChatRequest): Promise<(usd: number | null) => void>;
}

const month = () => new Date().toISOString().slice(0, 7);

const spentBy = (db: Database, tenantId: string) =>
  db.get<{ used_usd: number }>(
    "SELECT used_usd FROM agent_run_spending WHERE tenant_id = ? AND month = ?",
    tenantId,
    month(),
  )?.used_usd ?? 0;

/** For work in the cloud that isn't a run. */
export function requireSpendingLeft(db: Database, tenantId: string): void {
  const { cloud_spend_limit_usd: limit } = cloudSettingsOf.read(db, tenantId);
  if (limit !== null && spentBy(db, tenantId) >= limit) throw failure(402, LIMIT_REACHED);
}

export const bookSpending = (db: Database, tenantId: string, usd: number) =>
  db.run(
    `INSERT INTO agent_run_spending VALUES (?, ?, ?)
     ON CONFLICT DO UPDATE SET used_usd = used_usd + excluded.used_usd`,
    tenantId,
    month(),
    usd,
  );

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
        const { cloud_spend_limit_usd: limit } = cloudSettingsOf.read(db, tenantId);
        const left = (limit ?? Number.POSITIVE_INFINITY) - spentBy(db, tenantId);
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
