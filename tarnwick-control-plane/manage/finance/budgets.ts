/** What may be spent in a month, and what was. */
import type { Budget, BudgetUse, FinanceSummary, SpendRequest } from "../../../src/lib/manage/finance.ts";
import type { Account } from "../../accounts/accounts.ts";
import type { Database } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import { joinChanges } from "../../shared/joinChanges.ts";
import { toCents } from "./money.ts";
import { listForSummary, type Spend } from "./spend.ts";

/**
 * The month in UTC, such as "2026-12", in the same form as the month column it is compared with.
 */
const thisMonth = (): string => new Date().toISOString().slice(0, 7);

/** In cents: what was approved counts as spent, paid or not. */
interface Use {
  spent: number;
  pending: number;
}

/**
 * An aggregate without GROUP BY returns one row even when no request matches, which is why the
 * cast holds. The sum of nothing is null in SQL, hence the coalesce to 0.
 */
const readUse = (db: Database, budgetId: string, month: string): Use =>
  db.get<Use>(
    `SELECT coalesce(sum(cents) FILTER (WHERE status IN ('approved', 'paid')), 0) AS spent,
       coalesce(sum(cents) FILTER (WHERE status = 'pending'), 0) AS pending
     FROM finance_requests WHERE budget_id = ? AND month = ?`,
    budgetId,
    month,
  ) as Use;

interface Row {
  id: string;
  name: string;
  cents: number;
}

/**
 * The one read of a tenant's budgets that both lists and requireBudget share, so the limit to the
 * tenant sits here.
 */
const listRows = (db: Database, { tenantId }: Account) =>
  db.all<Row>("SELECT id, name, cents FROM finance_budgets WHERE tenant_id = ? ORDER BY name", tenantId);

/** For whoever may only choose one. */
export const listBudgetNames = (db: Database, account: Account): Budget[] =>
  listRows(db, account).map(({ id, name }) => ({ id, name }));

export const listBudgets = (db: Database, account: Account): BudgetUse[] =>
  listRows(db, account).map(({ id, name, cents }) => {
    // Runs one query for each budget, and only for the current month. Requests of other months
    // leave these numbers alone.
    const { spent, pending } = readUse(db, id, thisMonth());
    // Calculated in cents and divided last. With 10000 cents and 7030 spent, 29.7 remain and 70
    // percent are used. Pending requests don't lower what remains, and overspending makes it
    // negative. The route accepts no budget under one cent, so the percentage doesn't divide by 0.
    return {
      id,
      name,
      amount: cents / 100,
      period: "monthly",
      currency: "USD",
      spent: spent / 100,
      pending: pending / 100,
      remaining: (cents - spent) / 100,
      used_pct: Math.round((spent / cents) * 100),
    };
  });

/** There is no other way to change a budget: one of the same name gets the new amount. */
export function saveBudget(
  db: Database,
  { tenantId }: Account,
  name: string,
  amount: number,
  read?: { amount: number | null },
): void {
  // The name column ignores case, so "travel" finds "Travel" here, just as the conflict in the
  // insert does.
  const now = db.get<{ cents: number }>(
    "SELECT cents FROM finance_budgets WHERE tenant_id = ? AND name = ?",
    tenantId,
    name,
  );
  // Has to run before the write, as it compares what the writer had read with what is stored now,
  // null standing for no budget. A writer who saw none where there is one gets a 409. After that,
  // the upsert changes only the cents: the old id and spelling stay, and so do the requests that
  // point to them.
  joinChanges(read, { amount: now ? now.cents / 100 : null }, { amount });
  db.run(
    `INSERT INTO finance_budgets (id, tenant_id, name, cents) VALUES (?, ?, ?, ?)
     ON CONFLICT (tenant_id, name) DO UPDATE SET cents = excluded.cents`,
    newId("budget"),
    tenantId,
    name,
    toCents(amount),
  );
}

/**
 * Looks only among the tenant's own budgets, so the id of another workspace's budget is refused
 * like an unknown one.
 */
export function requireBudget(db: Database, account: Account, id: string): void {
  if (listRows(db, account).some((budget) => budget.id === id)) return;
  throw failure(404, "This budget doesn't exist any more. Choose another one.");
}

/**
 * Only a pending request can be over budget; once it is decided the flag is false. Against 100 a
 * month, 70.1 and 0.2 fit, and a later 30 makes 100.3 and doesn't. A request without a budget
 * matches no row and so isn't over.
 */
export const describeSpend = (db: Database, account: Account, spend: Spend): Spend & SpendRequest => ({
  ...spend,
  over_budget: spend.status === "pending" && isOverBudget(db, account, spend),
});

/** Whether its month's budget is too small for this request beside what is spent and what has waited for longer. */
const isOverBudget = (db: Database, { tenantId }: Account, { id, budget_id, month }: Spend): boolean =>
  db.get(
    `SELECT 1 FROM finance_budgets b WHERE b.tenant_id = ? AND b.id = ? AND b.cents < (
       SELECT sum(cents) FROM finance_requests WHERE budget_id = b.id AND month = ? AND (
         status IN ('approved', 'paid')
         OR status = 'pending' AND rowid <= (SELECT rowid FROM finance_requests WHERE id = ?)))`,
    tenantId,
    budget_id,
    month,
    id,
  ) !== undefined;

export function summarize(db: Database, account: Account): FinanceSummary {
  // Contains open requests of any month beside those of this one, so each figure below has to
  // filter for itself. An approved bill from an earlier month is still to pay but isn't spent this
  // month.
  const requests = listForSummary(db, account, thisMonth());
  const now = new Date();
  // Dates in this form compare as texts. What is due today isn't overdue yet.
  const today = now.toISOString().slice(0, 10);
  const spent = requests.filter(
    ({ status, month }) => (status === "approved" || status === "paid") && month === thisMonth(),
  );
  // Goes back to whole cents before adding: 70.1 and 0.2 are summed as 7010 and 20 and give 70.3.
  const sumOf = (list: Spend[]) => list.reduce((sum, { amount }) => sum + toCents(amount), 0) / 100;
  const byCategory = Map.groupBy(spent, ({ category }) => category ?? "No budget");
  return {
    month: now.toLocaleDateString("en-US", { month: "long", year: "numeric", timeZone: "UTC" }),
    spent_this_month: sumOf(spent),
    pending_approvals: requests.filter(({ status }) => status === "pending").length,
    to_pay: requests
      .filter(({ status }) => status === "approved")
      .map(({ due_on }) => ({ overdue: due_on !== null && due_on < today })),
    by_category: [...byCategory]
      .map(([category, list]) => ({ category, amount: sumOf(list) }))
      .sort((a, b) => b.amount - a.amount),
  };
}
