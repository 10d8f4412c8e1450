/** What was said and done about a deal. */
import type { DealActivity } from "../../../src/lib/manage/sales.ts";
import type { Account } from "../../accounts/accounts.ts";
import type { Database } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import type { Deal } from "./deals.ts";

/** Newest first, with the mail that was logged on its company and contact. */
export const listActivities = (db: Database, { id, account_id, contact_id }: Deal): DealActivity[] =>
  db
    .all<Omit<DealActivity, "done"> & { done: number }>(
      `SELECT id, kind, body, done, agent_id, created_at FROM sales_activities
       WHERE deal_id = ? OR (deal_id IS NULL AND (account_id = ? OR contact_id = ?))
       ORDER BY created_at DESC, rowid DESC`,
      id,
      account_id,
      contact_id,
    )
    .map((activity) => ({ ...activity, done: activity.done === 1 }));

export interface NewActivity {
  kind: DealActivity["kind"];
  body: string;
  userId?: string;
  agentId?: string;
}

export function addActivity(db: Database, tenantId: string, deal: Deal, activity: NewActivity): void {
  db.run(
    `INSERT INTO sales_activities (id, tenant_id, deal_id, kind, body, user_id, agent_id, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
    newId("act"),
    tenantId,
    deal.id,
    activity.kind,
    activity.body,
    activity.userId ?? null,
    activity.agentId ?? null,
    new Date().toISOString(),
  );
}

export function completeTask(db: Database, { tenantId }: Account, id: string): void {
  const changed = db.run(
    "UPDATE sales_activities SET done = 1 WHERE id = ? AND tenant_id = ? AND kind = 'task'",
    id,
    tenantId,
  );
  if (changed === 0) throw failure(404, "This task doesn't exist any more.");
}
