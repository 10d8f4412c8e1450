import type { Services } from "../group.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";
import { hashPassword } from "../shared/passwordHash.ts";

/** A person. Everything else in the database belongs to an account or to its tenant, the workspace. */
export interface Account {
  id: string;
  tenantId: string;
  tenantName: string;
  email: string;
  name: string;
  role: "owner" | "member";
}

export interface NewAccount {
  email: string;
  name: string;
  password: string;
}

export interface Invited {
  tenantId: string;
  /** Null in older invitations, which were for whoever had them. */
  email: string | null;
}

export const accountMigrations: Migrations = {
  group: "accounts",
  steps: [
    `CREATE TABLE tenants (id TEXT PRIMARY KEY, name TEXT NOT NULL, created_at TEXT NOT NULL);
   CREATE TABLE accounts (
     id TEXT PRIMARY KEY,
     tenant_id TEXT NOT NULL REFERENCES tenants (id),
     email TEXT NOT NULL UNIQUE COLLATE NOCASE,
     name TEXT NOT NULL,
     role TEXT NOT NULL,
     password TEXT NOT NULL,
     created_at TEXT NOT NULL
   );
   CREATE INDEX accounts_by_tenant ON accounts (tenant_id);
   CREATE TABLE invitations (hash TEXT PRIMARY KEY, tenant_id TEXT NOT NULL, expires_at INTEGER NOT NULL);`,
    `-- Whoever has left stays as the author of what they made
     ALTER TABLE accounts ADD COLUMN ended_at TEXT;
     CREATE TABLE password_links (
       hash TEXT PRIMARY KEY,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       expires_at INTEGER NOT NULL
     );`,
    `-- The owner says whose address it is: by an invitation to it, or later
     ALTER TABLE accounts ADD COLUMN email_confirmed INTEGER NOT NULL DEFAULT 0;
     ALTER TABLE invitations ADD COLUMN email TEXT;`,
  ],
};

const ACCOUNT = `SELECT a.id, a.tenant_id AS tenantId, t.name AS tenantName, a.email, a.name, a.role
  FROM accounts a JOIN tenants t ON t.id = a.tenant_id`;
const MEMBER = `${ACCOUNT} WHERE a.ended_at IS NULL`;

/** Undefined also for somebody whose access has ended: nothing is done in their name any more. */
export const findAccount = (db: Database, id: string) => db.get<Account>(`${MEMBER} AND a.id = ?`, id);

export const listMembers = (db: Database, tenantId: string) =>
  db.all<Account>(`${MEMBER} AND a.tenant_id = ? ORDER BY a.created_at, a.rowid`, tenantId);

const CONFIRMED = "a.tenant_id = ? AND (a.role = 'owner' OR a.email_confirmed = 1) ORDER BY a.rowid";

/** Accounts whose address is surely theirs: only they get what was meant for it before they came. */
export const listConfirmed = (db: Database, tenantId: string) =>
  db.all<Account>(`${MEMBER} AND ${CONFIRMED}`, tenantId);
/** People who have left, and whose address was surely theirs. */
export const listFormerConfirmed = (db: Database, tenantId: string) =>
  db.all<Account>(`${ACCOUNT} WHERE a.ended_at IS NOT NULL AND ${CONFIRMED}`, tenantId);

export const confirmEmail = (db: Database, id: string) =>
  db.run("UPDATE accounts SET email_confirmed = 1 WHERE id = ?", id);

export const findOwner = (db: Database, tenantId: string) =>
  listMembers(db, tenantId).find(({ role }) => role === "owner");

export const listFormerMembers = (db: Database, tenantId: string) =>
  db.all<Account>(`${ACCOUNT} WHERE a.ended_at IS NOT NULL AND a.tenant_id = ? ORDER BY a.name`, tenantId);

export const findMember = (db: Database, tenantId: string, email: string) =>
  db.get<Account>(`${MEMBER} AND a.tenant_id = ? AND a.email = ?`, tenantId, email);

export const hasAccounts = (db: Database): boolean => db.get("SELECT 1 FROM accounts LIMIT 1") !== undefined;

export const isHost = (db: Database, { id }: Account): boolean =>
  db.get<{ id: string }>("SELECT id FROM accounts ORDER BY created_at, rowid LIMIT 1")?.id === id;

/** What concerns everybody on this control plane is up to who has set it up: the first account. */
export function requireHost(db: Database, account: Account): void {
  if (!isHost(db, account))
    throw failure(403, "Only the person who has set up this control plane can do this.");
}

export function requireFreeEmail(db: Database, email: string): void {
  if (db.get("SELECT 1 FROM accounts WHERE email = ?", email))
    throw failure(409, "There is already an account with this e-mail address.");
}

/** Without an invitation, the account founds a workspace and owns it. */
export async function createAccount(
  { db, settings }: Pick<Services, "db" | "settings">,
  { email, name, password }: NewAccount,
  invited?: Invited,
  stillAllowed: () => boolean = () => true,
): Promise<Account> {
  const stored = await hashPassword(password, settings.passwordCost);
  return db.transaction(() => {
    // Hashing took a while: another sign-up may have come first.
    if (!stillAllowed()) throw failure(403, "Signing up isn't possible any more. Sign in instead.");
    requireFreeEmail(db, email);
    const now = new Date().toISOString();
    const tenantId = invited?.tenantId ?? newId("ws");
    if (!invited) {
      const workspace = `${name.split(/\s+/)[0] || email.split("@")[0]}'s workspace`;
      db.run("INSERT INTO tenants VALUES (?, ?, ?)", tenantId, workspace, now);
    }
    const id = newId("acc");
    const role = invited ? "member" : "owner";
    db.run(
      `INSERT INTO accounts (id, tenant_id, email, name, role, password, created_at, email_confirmed)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      id,
      tenantId,
      email,
      name,
      role,
      stored,
      now,
      Number(invited?.email === email),
    );
    return findAccount(db, id) as Account;
  });
}
