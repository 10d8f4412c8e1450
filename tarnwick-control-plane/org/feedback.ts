/*
 * Keeps feedback in a table and tells the owners of the sender's workspace about it. A row names
 * only the account that wrote it, so the workspace is found by joining accounts, and entries go
 * when their account is deleted.
 */
import type { Account } from "../accounts/accounts.ts";
import { notifyOwners } from "../notifications/notifications.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { newId } from "../shared/ids.ts";

export const feedbackMigrations: Migrations = {
  group: "feedback",
  steps: [
    `CREATE TABLE feedback (
       id TEXT PRIMARY KEY,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       message TEXT NOT NULL,
       context TEXT NOT NULL,
       created_at TEXT NOT NULL
     );`,
  ],
};

/** Goes to whoever runs this control plane: the workspace's owner reads it on the dashboard. */
export function storeFeedback(db: Database, account: Account, message: string, context: object): void {
  const now = new Date().toISOString();
  db.run(
    "INSERT INTO feedback VALUES (?, ?, ?, ?, ?)",
    newId("fb"),
    account.id,
    message,
    JSON.stringify(context),
    now,
  );
  // Comes after the insert, which holds the whole text: of a message of 500 characters the notice
  // shows the first 200.
  notifyOwners(db, account.tenantId, { title: `Feedback from ${account.name}`, body: message.slice(0, 200) });
}

/**
 * Newest first, and no more than 20.
 */
export const listFeedback = (db: Database, tenantId: string) =>
  db.all<{ name: string; message: string; created_at: string }>(
    `SELECT a.name, f.message, f.created_at FROM feedback f JOIN accounts a ON a.id = f.account_id
     WHERE a.tenant_id = ? ORDER BY f.created_at DESC LIMIT 20`,
    tenantId,
  );
