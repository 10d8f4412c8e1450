import type { Account } from "../accounts/accounts.ts";
import type { Database, Migrations } from "./database.ts";

export const auditMigrations: Migrations = {
  group: "audit",
  steps: [
    `CREATE TABLE audit_log (
       id INTEGER PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       account_id TEXT NOT NULL,
       name TEXT NOT NULL,
       action TEXT NOT NULL,
       subject TEXT NOT NULL,
       detail TEXT NOT NULL,
       created_at TEXT NOT NULL
     );
     CREATE INDEX audit_log_by_tenant ON audit_log (tenant_id, id);`,
    `-- Messages of conversations that the owner may not read
     UPDATE audit_log SET subject = 'post a message' WHERE action = 'let VARO act:' AND subject LIKE 'Post %';`,
  ],
};

export interface AuditEntry {
  name: string;
  action: string;
  subject: string;
  detail: string;
  created_at: string;
}

/**
 * Who did what, for the owner to read on the dashboard: "Ada" "invited" "a teammate".
 * The name is kept as it was, and no secret belongs in here.
 */
export function audit(db: Database, account: Account, action: string, subject: string, detail = ""): void {
  db.run(
    `INSERT INTO audit_log (tenant_id, account_id, name, action, subject, detail, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
    account.tenantId,
    account.id,
    account.name,
    action,
    subject,
    detail,
    new Date().toISOString(),
  );
}

/** The owner can't open what others keep to themselves: it has no name in the log. */
export const nameInLog = (kind: string, name: string, isForAll: boolean): string =>
  isForAll ? `the ${kind} “${name}”` : `a private ${kind}`;

export const listAudit = (db: Database, tenantId: string, limit = 50) =>
  db.all<AuditEntry>(
    "SELECT name, action, subject, detail, created_at FROM audit_log WHERE tenant_id = ? ORDER BY id DESC LIMIT ?",
    tenantId,
    limit,
  );
