/*
 * Makes, lists, revokes and restores the keys by which telemetry senders are matched to their
 * workspace. Only a hash of each key and its first characters are stored, so requireKey hashes
 * what a sender presents and looks that up. The revoked column carries both the state and the time
 * of revoking, on which restoring depends.
 */
import type { Account } from "../../accounts/accounts.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { hashSecret, newId, newSecret } from "../../shared/ids.ts";

export const keyMigrations: Migrations = {
  group: "observability-keys",
  steps: [
    `CREATE TABLE obs_keys (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       name TEXT NOT NULL,
       prefix TEXT NOT NULL,
       hash TEXT NOT NULL UNIQUE,
       created_at TEXT NOT NULL,
       last_used_at TEXT,
       revoked INTEGER NOT NULL DEFAULT 0
     );
     CREATE INDEX obs_keys_by_tenant ON obs_keys (tenant_id);`,
  ],
};

export const listKeys = (db: Database, { tenantId }: Account) =>
  db
    .all<{ id: string; name: string; prefix: string; last_used_at: string | null; revoked: number }>(
      "SELECT id, name, prefix, last_used_at, revoked FROM obs_keys WHERE tenant_id = ? ORDER BY created_at, rowid",
      tenantId,
    )
    .map((key) => ({ ...key, revoked: key.revoked !== 0 }));

/** Answers the whole key, which is stored nowhere. */
export function createKey(db: Database, { tenantId }: Account, name: string): string {
  // The first 12 characters stay readable so that people can tell their keys apart in the list.
  const key = newSecret("ingest");
  db.run(
    "INSERT INTO obs_keys (id, tenant_id, name, prefix, hash, created_at) VALUES (?, ?, ?, ?, ?, ?)",
    newId("key"),
    tenantId,
    name,
    key.slice(0, 12),
    hashSecret(key),
    new Date().toISOString(),
  );
  return key;
}

/** `revoked` says when, in milliseconds; earlier versions wrote 1. */
export function revokeKey(db: Database, { tenantId }: Account, id: string): void {
  // The tenant in the condition turns a foreign id into a 404. Revoking once more renews the time,
  // and with it the hour for restoring.
  const sql = "UPDATE obs_keys SET revoked = ? WHERE tenant_id = ? AND id = ?";
  if (db.run(sql, Date.now(), tenantId, id) === 0) throw failure(404, "This key doesn't exist any more.");
}

const HOUR = 60 * 60_000;

/** Only what was revoked by a slip just now. */
export function restoreKey(db: Database, { tenantId }: Account, id: string): void {
  // Neither 0 nor the older 1 is greater than the time an hour ago, so a key in use and one
  // revoked before times were kept both end in the 404.
  const sql = "UPDATE obs_keys SET revoked = 0 WHERE tenant_id = ? AND id = ? AND revoked > ?";
  if (db.run(sql, tenantId, id, Date.now() - HOUR) === 0)
    throw failure(404, "This key can't be brought back any more.");
}

const MINUTE = 60_000;

/** The workspace that a sender delivers to. */
export function requireKey(db: Database, authorization: string | undefined): string {
  const key = /^Bearer +(\S+)$/i.exec(authorization ?? "")?.[1] ?? "";
  const found = db.get<{ id: string; tenant_id: string; last_used_at: string | null }>(
    "SELECT id, tenant_id, last_used_at FROM obs_keys WHERE hash = ? AND revoked = 0",
    hashSecret(key),
  );
  if (!found) throw failure(401, "This ingest key isn't valid. Create one under Observability › Setup.");
  // Writes about once a minute per key at most, although mountIngest calls this before and after
  // reading a body. A key never used counts as last used in 1970 and is stamped at once.
  if (Date.now() - Date.parse(found.last_used_at ?? "1970-01-01") > MINUTE) {
    db.run("UPDATE obs_keys SET last_used_at = ? WHERE id = ?", new Date().toISOString(), found.id);
  }
  return found.tenant_id;
}
