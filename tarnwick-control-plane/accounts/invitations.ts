import type { Database } from "../shared/database.ts";
import { hashSecret, newSecret } from "../shared/ids.ts";
import type { Invited } from "./accounts.ts";

const LIFETIME_MS = 7 * 24 * 3600 * 1000;

/** Whoever opens the link within a week may create one account in the workspace, with this address. */
export function createInvitation(db: Database, tenantId: string, email: string): string {
  const secret = newSecret("twinv");
  db.run("DELETE FROM invitations WHERE expires_at < ?", Date.now());
  db.run(
    "INSERT INTO invitations VALUES (?, ?, ?, ?)",
    hashSecret(secret),
    tenantId,
    Date.now() + LIFETIME_MS,
    email,
  );
  return secret;
}

export const findInvitation = (db: Database, secret: string) =>
  db.get<Invited & { workspace: string }>(
    `SELECT i.tenant_id AS tenantId, i.email, t.name AS workspace FROM invitations i JOIN tenants t ON t.id = i.tenant_id
     WHERE i.hash = ? AND i.expires_at > ?`,
    hashSecret(secret),
    Date.now(),
  );

/** Links that nobody has used yet; the id opens nothing. */
export const listInvitations = (db: Database, tenantId: string) =>
  db.all<{ id: string; email: string | null; expires_at: number }>(
    "SELECT hash AS id, email, expires_at FROM invitations WHERE tenant_id = ? AND expires_at > ? ORDER BY expires_at",
    tenantId,
    Date.now(),
  );

export const withdrawInvitation = (db: Database, tenantId: string, id: string): boolean =>
  db.run("DELETE FROM invitations WHERE tenant_id = ? AND hash = ?", tenantId, id) === 1;

/** False when somebody else used it first. */
export const redeemInvitation = (db: Database, secret: string): boolean =>
  db.run("DELETE FROM invitations WHERE hash = ?", hashSecret(secret)) === 1;
