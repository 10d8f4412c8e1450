/** What a workspace lets its work in the cloud cost in a month. */
import { cloudSettingsOf } from "../org/cloudSettings.ts";
import type { Database } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";

export const LIMIT_REACHED = "The monthly limit for cloud runs is reached.";

const month = () => new Date().toISOString().slice(0, 7);

/** In US dollars; infinite without a limit. */
export function spendingLeft(db: Database, tenantId: string): number {
  const { cloud_spend_limit_usd: limit } = cloudSettingsOf.read(db, tenantId);
  if (limit === null) return Number.POSITIVE_INFINITY;
  const spent = db.get<{ used_usd: number }>(
    "SELECT used_usd FROM agent_run_spending WHERE tenant_id = ? AND month = ?",
    tenantId,
    month(),
  );
  return limit - (spent?.used_usd ?? 0);
}

/** For work that isn't a run. */
export function requireSpendingLeft(db: Database, tenantId: string): void {
  if (spendingLeft(db, tenantId) <= 0) throw failure(402, LIMIT_REACHED);
}

export const bookSpending = (db: Database, tenantId: string, usd: number) =>
  db.run(
    `INSERT INTO agent_run_spending VALUES (?, ?, ?)
     ON CONFLICT DO UPDATE SET used_usd = used_usd + excluded.used_usd`,
    tenantId,
    month(),
    usd,
  );
