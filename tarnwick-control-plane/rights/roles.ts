import { type Account, listMembers } from "../accounts/accounts.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";

export const roleMigrations: Migrations = {
  group: "roles",
  steps: [
    `CREATE TABLE account_roles (
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       role TEXT NOT NULL,
       PRIMARY KEY (account_id, role)
     );`,
  ],
};

/** What the owner hands on to members, with its name on the dashboard. */
export const ROLES = { manager: "Manager", hr: "HR", finance: "Finance" } as const;
export type Role = keyof typeof ROLES;

/** The owner of a workspace may do what any role may. */
export const can = (db: Database, account: Account, role: Role): boolean =>
  account.role === "owner" || rolesOf(db, account.id).includes(role);

/** Everybody who may do what any of the roles may, the owner among them. */
export function membersWith(db: Database, tenantId: string, ...roles: Role[]): Account[] {
  const holders = db.all<{ id: string }>(
    `SELECT r.account_id AS id FROM account_roles r JOIN accounts a ON a.id = r.account_id
     WHERE a.tenant_id = ? AND r.role IN (SELECT value FROM json_each(?))`,
    tenantId,
    JSON.stringify(roles),
  );
  const ids = new Set(holders.map(({ id }) => id));
  return listMembers(db, tenantId).filter(({ id, role }) => role === "owner" || ids.has(id));
}

export function requireOwner(account: Account): void {
  if (account.role !== "owner") throw failure(403, "Only the owner of the workspace can do this.");
}

export function requireRole(db: Database, account: Account, role: Role): void {
  if (can(db, account, role)) return;
  throw failure(403, `This needs the role “${ROLES[role]}”, which the owner of the workspace gives.`);
}

/** Nobody decides about their own request, unless there is nobody else to do it. */
export const mayDecide = (
  account: Account,
  requesterId: string,
  deciders: readonly Pick<Account, "id">[],
): boolean =>
  deciders.some(({ id }) => id === account.id) && (requesterId !== account.id || deciders.length === 1);

export const rolesOf = (db: Database, accountId: string): Role[] =>
  db
    .all<{ role: Role }>("SELECT role FROM account_roles WHERE account_id = ?", accountId)
    .map(({ role }) => role);

export function setRoles(db: Database, accountId: string, roles: readonly Role[]): void {
  db.transaction(() => {
    db.run("DELETE FROM account_roles WHERE account_id = ?", accountId);
    for (const role of roles) db.run("INSERT INTO account_roles VALUES (?, ?)", accountId, role);
  });
}
