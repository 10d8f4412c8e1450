import { type Target, targetLink } from "../../src/lib/target.ts";
import { listMembers } from "../accounts/accounts.ts";
import { membersWith, type Role } from "../rights/roles.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { newId } from "../shared/ids.ts";

export const notificationMigrations: Migrations = {
  group: "notifications",
  steps: [
    `CREATE TABLE notifications (
       id TEXT PRIMARY KEY,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       title TEXT NOT NULL,
       body TEXT NOT NULL,
       created_at TEXT NOT NULL,
       read_at TEXT
     );
     CREATE INDEX notifications_by_account ON notifications (account_id, created_at);`,
    "ALTER TABLE notifications ADD COLUMN link TEXT",
  ],
};

interface Notice {
  title: string;
  body?: string;
  /** What a click on the notice opens. */
  target?: Target;
}

/** Shown by the bell of the application, on every computer of the account. */
export function notify(db: Database, accountId: string, { title, body = "", target }: Notice): void {
  const id = newId("ntf");
  db.run(
    "INSERT INTO notifications VALUES (?, ?, ?, ?, ?, NULL, ?)",
    id,
    accountId,
    title,
    body,
    new Date().toISOString(),
    target ? targetLink(target) : null,
  );
}

export function notifyOwners(db: Database, tenantId: string, notice: Notice): void {
  for (const { id, role } of listMembers(db, tenantId)) if (role === "owner") notify(db, id, notice);
}

export function notifyRole(db: Database, tenantId: string, role: Role, notice: Notice): void {
  for (const { id } of membersWith(db, tenantId, role)) notify(db, id, notice);
}

export function listNotifications(db: Database, accountId: string, limit: number) {
  const items = db.all(
    `SELECT id, title, body, created_at, read_at, link FROM notifications
     WHERE account_id = ? ORDER BY created_at DESC, rowid DESC LIMIT ?`,
    accountId,
    limit,
  );
  const unread = db.get<{ n: number }>(
    "SELECT count(*) AS n FROM notifications WHERE account_id = ? AND read_at IS NULL",
    accountId,
  );
  return { items, unread: unread?.n ?? 0 };
}

export function markRead(db: Database, accountId: string, which: string[] | { until: string }): void {
  const now = new Date().toISOString();
  db.run(
    `UPDATE notifications SET read_at = ? WHERE account_id = ? AND read_at IS NULL
     AND (created_at <= ? OR id IN (SELECT value FROM json_each(?)))`,
    now,
    accountId,
    "until" in which ? which.until : "",
    JSON.stringify("until" in which ? [] : which),
  );
}
