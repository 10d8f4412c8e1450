/*
 * Counts what each tenant spends on models per month and pool, and decides whether more may be
 * spent. requireBudget is the gate, which throws a 402 when the included amount, the credits and
 * on-demand usage are all exhausted. recordUsage books a cost and settles the part beyond the
 * included amount, first from credits and then in a pool named "on-demand". Both work on the usage
 * and billing tables, from which usagePools builds the summary for display.
 */
import { listMembers } from "../accounts/accounts.ts";
import type { Settings } from "../settings.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";

export const billingMigrations: Migrations = {
  group: "billing",
  steps: [
    `CREATE TABLE usage (
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       month TEXT NOT NULL,
       pool TEXT NOT NULL,
       used_usd REAL NOT NULL,
       PRIMARY KEY (tenant_id, month, pool)
     );
     CREATE TABLE billing (
       tenant_id TEXT PRIMARY KEY REFERENCES tenants (id) ON DELETE CASCADE,
       on_demand INTEGER NOT NULL DEFAULT 0,
       limit_usd REAL,
       credits_usd REAL NOT NULL DEFAULT 0,
       topup INTEGER NOT NULL DEFAULT 0,
       topup_threshold_usd REAL NOT NULL DEFAULT 5,
       topup_amount_usd REAL NOT NULL DEFAULT 25
     );
     CREATE TABLE checkouts (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       amount_usd REAL NOT NULL,
       expires_at INTEGER NOT NULL
     );`,
  ],
};

/** Automatic routing and the choice of a certain model are counted apart. */
export type PoolId = "auto" | "api";
/**
 * Sets the order in the reply. The "on-demand" rows in the usage table are not among these, so
 * usagePools doesn't list them.
 */
const POOLS: readonly PoolId[] = ["auto", "api"];

interface BillingRow {
  on_demand: number;
  /**
   * Null means on-demand usage without a limit.
   */
  limit_usd: number | null;
  credits_usd: number;
  topup: number;
  topup_threshold_usd: number;
  topup_amount_usd: number;
}

/**
 * The month in UTC, such as "2025-03". Nothing has to be reset: a new month has no rows yet, and
 * usedIn reads that as 0.
 */
const month = () => new Date().toISOString().slice(0, 7);

/**
 * Creates the row with the defaults of the table on first need and leaves an existing one alone,
 * which is why the result can be cast to a row that exists.
 */
export function billingOf(db: Database, tenantId: string): BillingRow {
  db.run("INSERT INTO billing (tenant_id) VALUES (?) ON CONFLICT DO NOTHING", tenantId);
  return db.get<BillingRow>("SELECT * FROM billing WHERE tenant_id = ?", tenantId) as BillingRow;
}

const usedIn = (db: Database, tenantId: string, pool: string) =>
  db.get<{ used_usd: number }>(
    "SELECT used_usd FROM usage WHERE tenant_id = ? AND month = ? AND pool = ?",
    tenantId,
    month(),
    pool,
  )?.used_usd ?? 0;

/**
 * The first cost of a month creates the row, later ones are added to it; "excluded" is the row
 * that could not be inserted.
 */
const addUsage = (db: Database, tenantId: string, pool: string, usd: number) =>
  db.run(
    "INSERT INTO usage VALUES (?, ?, ?, ?) ON CONFLICT DO UPDATE SET used_usd = used_usd + excluded.used_usd",
    tenantId,
    month(),
    pool,
    usd,
  );

/** What the application's usage menu shows. */
export function usagePools(db: Database, { included_usd }: Settings, tenantId: string) {
  const billing = billingOf(db, tenantId);
  return {
    seats: listMembers(db, tenantId).length,
    pools: POOLS.map((pool) => {
      const used_usd = usedIn(db, tenantId, pool);
      // Usage beyond the included amount shows as 0 remaining, not as a negative number. Without
      // an included amount it is 0 as well, although requireBudget then sets no bound, so readers
      // have to look at included_usd first.
      return { pool, included_usd, used_usd, remaining_usd: Math.max(0, (included_usd ?? 0) - used_usd) };
    }),
    on_demand_enabled: billing.on_demand === 1,
    credit_balance_usd: billing.credits_usd,
    credit_packs_usd: [10, 25, 50],
    auto_topup_enabled: billing.topup === 1,
    auto_topup_threshold_usd: billing.topup_threshold_usd,
    auto_topup_amount_usd: billing.topup_amount_usd,
  };
}

/** Beyond what is included, usage takes credits and then goes on demand, when that is allowed. */
export function requireBudget(
  db: Database,
  { included_usd }: Settings,
  tenantId: string,
  pool: PoolId,
): void {
  // Only what is already booked counts: at 19.99 of 20 a request still passes, whatever it will
  // cost, and at exactly 20 it goes on to the credits.
  if (included_usd === null || usedIn(db, tenantId, pool) < included_usd) return;
  const { credits_usd, on_demand, limit_usd } = billingOf(db, tenantId);
  if (credits_usd > 0) return;
  // Both pools share the one on-demand counter, and so the one limit.
  if (on_demand && (limit_usd === null || usedIn(db, tenantId, "on-demand") < limit_usd)) return;
  throw failure(402, "You're out of usage for this model.");
}

export function recordUsage(
  db: Database,
  { included_usd }: Settings,
  tenantId: string,
  pool: PoolId,
  usd: number,
) {
  if (usd <= 0) return;
  db.transaction(() => {
    const before = usedIn(db, tenantId, pool);
    addUsage(db, tenantId, pool, usd);
    if (included_usd === null) return;
    // Only the part that this cost adds beyond the included amount. With 20 included and 18 used,
    // a cost of 5 gives 3 - 0 = 3; a following cost of 4 gives 7 - 3 = 4.
    const beyond = Math.max(0, before + usd - included_usd) - Math.max(0, before - included_usd);
    if (beyond === 0) return;
    const billing = billingOf(db, tenantId);
    const fromCredits = Math.min(billing.credits_usd, beyond);
    let left = billing.credits_usd - fromCredits;
    // With 6 in credits, 3 beyond and the default top-up, 3 is left, which is below 5, so the
    // balance becomes 28. It is refilled once per cost, and the refill serves later costs, since
    // fromCredits is already fixed.
    if (billing.topup && left < billing.topup_threshold_usd) left += billing.topup_amount_usd;
    db.run("UPDATE billing SET credits_usd = ? WHERE tenant_id = ?", left, tenantId);
    // The pool's own row already holds the whole cost; this counts the unpaid rest a second time,
    // for the limit.
    if (beyond > fromCredits) addUsage(db, tenantId, "on-demand", beyond - fromCredits);
  });
}
