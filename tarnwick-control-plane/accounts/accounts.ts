import { randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from "node:crypto";
import { promisify } from "node:util";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";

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
  ],
};

const ACCOUNT = `SELECT a.id, a.tenant_id AS tenantId, t.name AS tenantName, a.email, a.name, a.role
  FROM accounts a JOIN tenants t ON t.id = a.tenant_id`;

export const findAccount = (db: Database, id: string) => db.get<Account>(`${ACCOUNT} WHERE a.id = ?`, id);

export const listMembers = (db: Database, tenantId: string) =>
  db.all<Account>(`${ACCOUNT} WHERE a.tenant_id = ? ORDER BY a.created_at, a.rowid`, tenantId);

export const findMember = (db: Database, tenantId: string, email: string) =>
  db.get<Account>(`${ACCOUNT} WHERE a.tenant_id = ? AND a.email = ?`, tenantId, email);

export const hasAccounts = (db: Database): boolean => db.get("SELECT 1 FROM accounts LIMIT 1") !== undefined;

/** What concerns everybody on this control plane is up to who has set it up: the first account. */
export function requireHost(db: Database, account: Account): void {
  const first = db.get<{ id: string }>("SELECT id FROM accounts ORDER BY created_at, rowid LIMIT 1");
  if (first?.id !== account.id)
    throw failure(403, "Only the person who has set up this control plane can do this.");
}

/** Without a tenant to join, the account founds one and owns it. */
export async function createAccount(
  db: Database,
  { email, name, password }: NewAccount,
  joinTenantId?: string,
  stillAllowed: () => boolean = () => true,
): Promise<Account> {
  const stored = await hashPassword(password);
  return db.transaction(() => {
    // Hashing took a while: another sign-up may have come first.
    if (!stillAllowed()) throw failure(403, "Signing up isn't possible any more. Sign in instead.");
    if (db.get("SELECT 1 FROM accounts WHERE email = ?", email)) {
      throw failure(409, "There is already an account with this e-mail address.");
    }
    const now = new Date().toISOString();
    const tenantId = joinTenantId ?? newId("ws");
    if (!joinTenantId) {
      const workspace = `${name.split(/\s+/)[0] || email.split("@")[0]}'s workspace`;
      db.run("INSERT INTO tenants VALUES (?, ?, ?)", tenantId, workspace, now);
    }
    const id = newId("acc");
    const role = joinTenantId ? "member" : "owner";
    db.run("INSERT INTO accounts VALUES (?, ?, ?, ?, ?, ?, ?)", id, tenantId, email, name, role, stored, now);
    return findAccount(db, id) as Account;
  });
}

/** The account when the password is right. Takes equally long for an address that nobody has. */
export async function checkPassword(db: Database, email: string, password: string): Promise<Account | null> {
  const row = db.get<{ id: string; password: string }>(
    "SELECT id, password FROM accounts WHERE email = ?",
    email,
  );
  const right = await verifyPassword(password, row?.password ?? (await decoyHash()));
  return row && right ? (findAccount(db, row.id) ?? null) : null;
}

const SCRYPT = { N: 2 ** 15, r: 8, p: 3, maxmem: 128 * 1024 * 1024 };
const KEY_LENGTH = 32;

/** A password takes a third of a second of a core: hundreds at once would keep everybody waiting. */
const MAX_DERIVING = 12;
let deriving = 0;

async function derive(password: string, salt: Buffer, options: ScryptOptions): Promise<Buffer> {
  if (deriving >= MAX_DERIVING) {
    throw failure(429, "Many people are signing in at the moment. Try again in a few seconds.");
  }
  deriving += 1;
  try {
    return await promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt)(
      password.normalize("NFKC"),
      salt,
      KEY_LENGTH,
      options,
    );
  } finally {
    deriving -= 1;
  }
}

/** "scrypt:N:r:p:salt:key", so that stored passwords survive a change of the cost. */
async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16);
  const key = await derive(password, salt, SCRYPT);
  return ["scrypt", SCRYPT.N, SCRYPT.r, SCRYPT.p, salt.toString("hex"), key.toString("hex")].join(":");
}

async function verifyPassword(password: string, stored: string): Promise<boolean> {
  const [, N, r, p, salt = "", key = ""] = stored.split(":");
  const options = { N: Number(N), r: Number(r), p: Number(p), maxmem: SCRYPT.maxmem };
  return timingSafeEqual(await derive(password, Buffer.from(salt, "hex"), options), Buffer.from(key, "hex"));
}

let decoy: Promise<string> | undefined;
const decoyHash = () => {
  decoy ??= hashPassword(randomBytes(16).toString("hex")).catch((error) => {
    decoy = undefined;
    throw error;
  });
  return decoy;
};
