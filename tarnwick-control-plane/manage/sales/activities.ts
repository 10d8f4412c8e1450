/** What was said and done about a deal. */
import type { DealActivity } from "../../../src/lib/manage/sales.ts";
import type { Account } from "../../accounts/accounts.ts";
import { readCopy } from "../../agent-team/tasks/tasks.ts";
import type { Database } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import type { Deal } from "./deals.ts";

/** The activities that the account may read, newest first, with the mail that was logged on the company and contact. */
export const listActivities = (
  db: Database,
  account: Account,
  { id, account_id, contact_id }: Deal,
): DealActivity[] =>
  db
    .all<Omit<DealActivity, "done"> & { done: number; task_id: string | null }>(
      `SELECT id, kind, body, done, agent_id, created_at, task_id FROM sales_activities
       WHERE deal_id = ? OR (deal_id IS NULL AND (account_id = ? OR contact_id = ?))
       ORDER BY created_at DESC, rowid DESC`,
      id,
      account_id,
      contact_id,
    )
    .map(({ task_id, ...activity }) => ({
      ...activity,
      done: activity.done === 1,
      body: readCopy(db, account, activity.body, task_id),
    }));

/** The tasks whose results stand among the activities. */
export const tasksInActivities = (db: Database, { id }: Deal): string[] =>
  db
    .all<{ id: string }>(
      "SELECT task_id AS id FROM sales_activities WHERE deal_id = ? AND task_id IS NOT NULL",
      id,
    )
    .map((task) => task.id);

/**
 * `userId` is for what a person enters, `agentId` with `taskId` for an agent's answer. Whatever is
 * left out is stored as NULL.
 */
export interface NewActivity {
  kind: DealActivity["kind"];
  body: string;
  userId?: string;
  agentId?: string;
  /** The agent's task whose result it is. */
  taskId?: string;
}

/**
 * Doesn't check that the deal belongs to the tenant, so callers look it up there first. Contact
 * and company stay NULL, which keeps the entry on this one deal; a captured mail is the reverse,
 * without a deal and listed on those of its contact or company.
 */
export function addActivity(db: Database, tenantId: string, deal: Deal, activity: NewActivity): void {
  db.run(
    `INSERT INTO sales_activities (id, tenant_id, deal_id, kind, body, user_id, agent_id, task_id, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    newId("act"),
    tenantId,
    deal.id,
    activity.kind,
    activity.body,
    activity.userId ?? null,
    activity.agentId ?? null,
    activity.taskId ?? null,
    new Date().toISOString(),
  );
}

/**
 * Only entries of the kind 'task' can be ticked off. The id of a note, or of another tenant's
 * task, ends in the same 404 as one that is gone.
 */
export function completeTask(db: Database, { tenantId }: Account, id: string): void {
  const changed = db.run(
    "UPDATE sales_activities SET done = 1 WHERE id = ? AND tenant_id = ? AND kind = 'task'",
    id,
    tenantId,
  );
  // SQLite counts the rows that matched, also if their value stays the same, so ticking off a task
  // twice is no failure.
  if (changed === 0) throw failure(404, "This task doesn't exist any more.");
}
