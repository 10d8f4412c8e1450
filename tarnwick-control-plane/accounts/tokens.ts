import type { Database, Migrations } from "../shared/database.ts";
import { hashSecret, newSecret } from "../shared/ids.ts";
import { type Account, findAccount } from "./accounts.ts";

/**
 * "access" and "api" authorise the API, for one signed-in computer; "web" is a browser's session on the pages.
 * A browser's cookie must not open the API, nor a computer's token the pages.
 */
type TokenKind = "access" | "api" | "web";

export const tokenMigrations: Migrations = {
  group: "tokens",
  steps: [
    `CREATE TABLE tokens (
     hash TEXT PRIMARY KEY,
     account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
     kind TEXT NOT NULL,
     grant_id TEXT NOT NULL,
     label TEXT NOT NULL,
     created_at TEXT NOT NULL,
     used_at TEXT NOT NULL,
     expires_at INTEGER
   );
   CREATE INDEX tokens_by_grant ON tokens (account_id, grant_id);`,
  ],
};

export interface Grant {
  id: string;
  label: string;
  kind: TokenKind;
  created_at: string;
  used_at: string;
}

/** Tokens of one sign-in share a grant and are revoked together. */
export function issueToken(
  db: Database,
  token: { accountId: string; kind: TokenKind; grantId: string; label: string; lifetimeMs?: number },
): string {
  const secret = newSecret(`tw${token.kind}`);
  const now = new Date();
  db.run(
    "INSERT INTO tokens VALUES (?, ?, ?, ?, ?, ?, ?, ?)",
    hashSecret(secret),
    token.accountId,
    token.kind,
    token.grantId,
    token.label,
    now.toISOString(),
    now.toISOString(),
    token.lifetimeMs === undefined ? null : now.getTime() + token.lifetimeMs,
  );
  return secret;
}

const USED_STEP_MS = 60_000;

/** Who is signed in, and in which sign-in. */
export interface SignIn {
  account: Account;
  grantId: string;
}

export function findSignIn(db: Database, secret: string, kinds: readonly TokenKind[]): SignIn | null {
  const hash = hashSecret(secret);
  const row = db.get<{
    account_id: string;
    grant_id: string;
    kind: TokenKind;
    used_at: string;
    expires_at: number | null;
  }>("SELECT account_id, grant_id, kind, used_at, expires_at FROM tokens WHERE hash = ?", hash);
  if (!row || !kinds.includes(row.kind)) return null;
  if (row.expires_at !== null && row.expires_at < Date.now()) return null;
  if (Date.now() - Date.parse(row.used_at) > USED_STEP_MS) {
    db.run("UPDATE tokens SET used_at = ? WHERE hash = ?", new Date().toISOString(), hash);
  }
  const account = findAccount(db, row.account_id);
  return account ? { account, grantId: row.grant_id } : null;
}

export const isSignedIn = (db: Database, accountId: string, grantId: string): boolean =>
  db.get(
    "SELECT 1 FROM tokens WHERE account_id = ? AND grant_id = ? AND (expires_at IS NULL OR expires_at > ?)",
    accountId,
    grantId,
    Date.now(),
  ) !== undefined;

export const listGrants = (db: Database, accountId: string) =>
  db.all<Grant>(
    `SELECT grant_id AS id, label, min(kind) AS kind, min(created_at) AS created_at, max(used_at) AS used_at
     FROM tokens WHERE account_id = ? AND (expires_at IS NULL OR expires_at > ?)
     GROUP BY grant_id ORDER BY created_at DESC`,
    accountId,
    Date.now(),
  );

/** Ends the sign-in, and what a computer that has just signed in could fetch its tokens with once more. */
export const revokeGrant = (db: Database, accountId: string, grantId: string): void =>
  db.transaction(() => {
    db.run("DELETE FROM device_tickets WHERE account_id = ? AND id = ?", accountId, grantId);
    db.run("DELETE FROM tokens WHERE account_id = ? AND grant_id = ?", accountId, grantId);
  });

export const revokeToken = (db: Database, secret: string) =>
  db.run("DELETE FROM tokens WHERE hash = ?", hashSecret(secret));
