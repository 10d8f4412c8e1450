/** What people of the workspace want to spend, from the request to the payment. */
import { formatUsd } from "../../../src/lib/format/money.ts";
import type { SpendKind, SpendRequest } from "../../../src/lib/manage/finance.ts";
import type { Target } from "../../../src/lib/target.ts";
import type { Account } from "../../accounts/accounts.ts";
import { notify } from "../../notifications/notifications.ts";
import { can, mayDecide, membersWith } from "../../rights/roles.ts";
import { audit } from "../../shared/audit.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import { toCents } from "./money.ts";

/**
 * Budgets come first because requests refer to them, and the indexes of the second step need both
 * steps in this order. Deleting a budget keeps its requests and clears their budget_id. The
 * requester has no foreign key, so a request can outlast the account. Names of budgets ignore
 * case, also for their uniqueness within a tenant.
 */
export const spendMigrations: Migrations = {
  group: "finance",
  steps: [
    `CREATE TABLE finance_budgets (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       name TEXT NOT NULL COLLATE NOCASE,
       -- For each month
       cents INTEGER NOT NULL,
       UNIQUE (tenant_id, name)
     );
     CREATE TABLE finance_requests (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       requester_id TEXT NOT NULL,
       budget_id TEXT REFERENCES finance_budgets (id) ON DELETE SET NULL,
       kind TEXT NOT NULL,
       title TEXT NOT NULL,
       vendor TEXT NOT NULL,
       cents INTEGER NOT NULL,
       spent_on TEXT,
       due_on TEXT,
       -- Whose numbers it counts in: "2026-12"
       month TEXT NOT NULL,
       status TEXT NOT NULL,
       decision_note TEXT NOT NULL DEFAULT '',
       created_at TEXT NOT NULL
     );
     CREATE INDEX finance_requests_by_month ON finance_requests (tenant_id, month);`,
    `CREATE INDEX finance_requests_by_budget ON finance_requests (budget_id, month, status, cents);
     CREATE INDEX finance_requests_by_time ON finance_requests (tenant_id, created_at);
     CREATE INDEX finance_requests_by_requester ON finance_requests (requester_id, created_at);
     CREATE INDEX finance_requests_by_status ON finance_requests (tenant_id, status);`,
  ],
};

type Status = SpendRequest["status"];

/**
 * What a requester fills in. The amount is in dollars here and becomes cents only when it is
 * stored.
 */
export interface NewSpend {
  kind: SpendKind;
  title: string;
  vendor: string;
  amount: number;
  budget_id: string | null;
  spent_on: string | null;
  due_on: string | null;
}

/**
 * A request as SPEND reads it. The requester is null when the account is gone, the category when
 * there is no budget.
 */
export interface Spend extends NewSpend {
  id: string;
  requester_id: string;
  requester: string | null;
  currency: "USD";
  month: string;
  status: Status;
  /** The name of its budget. */
  category: string | null;
  decision_note: string;
}

/**
 * Dividing by 100.0 keeps the cents, where dividing the integer 7010 by 100 would give 70. The
 * left join keeps requests without a budget. The text ends in its WHERE clause with the tenant as
 * first parameter, so that each query can append its own conditions.
 */
const SPEND = `SELECT r.id, r.requester_id, r.budget_id, r.kind, r.title, r.vendor, r.cents / 100.0 AS amount,
    'USD' AS currency, r.spent_on, r.due_on, r.month, r.status, b.name AS category, r.decision_note,
    (SELECT name FROM accounts WHERE id = r.requester_id) AS requester
  FROM finance_requests r LEFT JOIN finance_budgets b ON b.id = r.budget_id WHERE r.tenant_id = ?`;

/** Somebody still has to do something about them. */
const OPEN = "status IN ('pending', 'approved')";

/** Newest first: so many of the newest, and of the earlier ones those that are open. */
export const listSpend = (db: Database, { tenantId }: Account, newest: number): Spend[] =>
  db.all<Spend>(
    `${SPEND} AND r.rowid IN (
       SELECT rowid FROM finance_requests WHERE tenant_id = ?1 AND ${OPEN}
       UNION SELECT * FROM (SELECT rowid FROM finance_requests WHERE tenant_id = ?1
         ORDER BY created_at DESC, rowid DESC LIMIT ?2))
     ORDER BY r.created_at DESC, r.rowid DESC`,
    tenantId,
    newest,
  );

/**
 * Counts requests in every status, as the route subtracts the listed ones from it to find how many
 * earlier ones are hidden.
 */
export const countSpend = (db: Database, { tenantId }: Account): number =>
  db.get<{ n: number }>("SELECT count(*) AS n FROM finance_requests WHERE tenant_id = ?", tenantId)?.n ?? 0;

/** What the month's overview is made of: what was asked for in that month, and all that is open. */
export const listForSummary = (db: Database, { tenantId }: Account, month: string): Spend[] =>
  db.all<Spend>(
    `${SPEND} AND r.rowid IN (
       SELECT rowid FROM finance_requests WHERE tenant_id = ?1 AND ${OPEN}
       UNION SELECT rowid FROM finance_requests WHERE tenant_id = ?1 AND month = ?2)`,
    tenantId,
    month,
  );

/**
 * Has no limit: people get all of their own requests, newest first.
 */
export const listOwnSpend = (db: Database, { tenantId, id }: Account): Spend[] =>
  db.all<Spend>(`${SPEND} AND r.requester_id = ? ORDER BY r.created_at DESC, r.rowid DESC`, tenantId, id);

/**
 * Decides who may see the requests of others. It names the same two roles as listApprovers below,
 * and the two have to stay in step, or somebody could be told of a request that they can't open.
 */
const canApprove = (db: Database, account: Account) =>
  can(db, account, "manager") || can(db, account, "finance");
const listApprovers = (db: Database, tenantId: string) => membersWith(db, tenantId, "manager", "finance");

/**
 * Reads the approvers once and returns a test for single requests, so that filtering a long list
 * doesn't read them again for each entry. The whole list of approvers is needed because one's own
 * request may be decided only if nobody else can do it.
 */
function deciderOf(db: Database, account: Account): (spend: Spend) => boolean {
  const approvers = listApprovers(db, account.tenantId);
  return ({ requester_id }) => mayDecide(account, requester_id, approvers);
}

/**
 * Oldest first, so what has waited longest is on top. The role filter runs after the query, which
 * makes the list empty for somebody who may decide about nothing.
 */
export const listToDecide = (db: Database, account: Account): Spend[] =>
  db
    .all<Spend>(`${SPEND} AND r.status = 'pending' ORDER BY r.created_at, r.rowid`, account.tenantId)
    .filter(deciderOf(db, account));

/** Of others, only those who approve or pay may know. */
export function requireSpend(db: Database, account: Account, id: string): Spend {
  const spend = db.get<Spend>(`${SPEND} AND r.id = ?`, account.tenantId, id);
  // A request that the caller may not see gives the same 404 as a missing one, so the answer
  // doesn't reveal that it exists.
  if (spend && (spend.requester_id === account.id || canApprove(db, account))) return spend;
  throw failure(404, "This request doesn't exist any more.");
}

const targetOf = (id: string): Target => ({ module: "manage", kind: "spend-request", id });

/**
 * Stores the request as pending and tells the approvers, in one transaction so that neither
 * happens without the other. The caller has to have checked the budget, since only its existence
 * is enforced here, not its tenant.
 */
export function createSpend(db: Database, account: Account, spend: NewSpend): Spend {
  const id = newId("spend");
  const now = new Date().toISOString();
  db.transaction(() => {
    // The month comes from the due date, else from the day of spending, else from now in UTC. A
    // bill due on 2026-12-31 for something bought on 2026-11-02 counts in "2026-12".
    db.run(
      `INSERT INTO finance_requests (id, tenant_id, requester_id, budget_id, kind, title, vendor, cents, spent_on,
         due_on, month, status, created_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 'pending', ?)`,
      id,
      account.tenantId,
      account.id,
      spend.budget_id,
      spend.kind,
      spend.title,
      spend.vendor,
      toCents(spend.amount),
      spend.spent_on,
      spend.due_on,
      (spend.due_on ?? spend.spent_on ?? now).slice(0, 7),
      now,
    );
    const title = `${account.name} asks for ${formatUsd(spend.amount)}`;
    // Approvers who ask for something themselves get no message about their own request.
    for (const approver of listApprovers(db, account.tenantId)) {
      if (approver.id !== account.id)
        notify(db, approver.id, { title, body: spend.title, target: targetOf(id) });
    }
  });
  // Read back to get the names of budget and requester, which the insert doesn't have. Requesters
  // may always see their own, so this passes for any role.
  return requireSpend(db, account, id);
}

/**
 * The one place where a status changes. It compares with the status read earlier, so the caller
 * has to read and move within the same transaction. An empty note keeps the stored one, which is
 * how the note of an approval survives the payment.
 */
function move(db: Database, spend: Spend, from: Status, to: Status, note = ""): void {
  if (spend.status !== from) throw failure(409, `This request is ${spend.status} already.`);
  db.run(
    "UPDATE finance_requests SET status = ?, decision_note = CASE ? WHEN '' THEN decision_note ELSE ? END WHERE id = ?",
    to,
    note,
    note,
    spend.id,
  );
}

/**
 * The audit gets an entry in any case, but people who act on their own request aren't notified of
 * it.
 */
function tellRequester(db: Database, account: Account, spend: Spend, outcome: string, note = ""): void {
  audit(db, account, outcome, `the request “${spend.title}”`, formatUsd(spend.amount));
  if (spend.requester_id === account.id) return;
  const title = `${account.name} ${outcome} “${spend.title}”`;
  notify(db, spend.requester_id, { title, body: note, target: targetOf(spend.id) });
}

/**
 * Checks in a fixed order: 404 if the caller may not see the request, 403 if somebody else has to
 * decide, 409 if it is no longer pending.
 */
export const decideSpend = (
  db: Database,
  account: Account,
  id: string,
  decision: "approve" | "reject",
  note: string,
): void =>
  db.transaction(() => {
    const spend = requireSpend(db, account, id);
    // Reached by requesters too, since they may see their own request without being approvers.
    if (!deciderOf(db, account)(spend)) {
      throw failure(403, "Somebody else has to decide about your own request.");
    }
    const outcome = decision === "approve" ? "approved" : "rejected";
    // Moves before telling, so a request that was decided already causes neither an audit entry
    // nor a message. The object read above keeps its old status, which tellRequester doesn't use.
    move(db, spend, "pending", outcome, note);
    tellRequester(db, account, spend, outcome, note);
  });

/**
 * Doesn't check the finance role, which its caller has to do first.
 */
export const paySpend = (db: Database, account: Account, id: string): void =>
  db.transaction(() => {
    const spend = requireSpend(db, account, id);
    // Handled apart because move would answer that the request "is pending already", which
    // wouldn't tell the payer what to do.
    if (spend.status === "pending") throw failure(409, "This request has to be approved first.");
    move(db, spend, "approved", "paid");
    tellRequester(db, account, spend, "paid");
  });

export const cancelSpend = (db: Database, account: Account, id: string): void =>
  db.transaction(() => {
    const spend = requireSpend(db, account, id);
    // Approvers can see the requests of others, so this needs its own check after requireSpend.
    if (spend.requester_id !== account.id) throw failure(403, "Only who made a request can cancel it.");
    // Works only while nobody has decided: an approved request can't be cancelled any more and
    // gives a 409.
    move(db, spend, "pending", "cancelled");
  });
