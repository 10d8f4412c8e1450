import type { Database, Migrations } from "./database.ts";

/** Earlier states of boards, documents, dashboards and the like. To restore one, a module takes over its data and saves that as a new version. */
export const versionMigrations: Migrations = {
  group: "versions",
  steps: [
    `CREATE TABLE versions (
       kind TEXT NOT NULL,
       item_id TEXT NOT NULL,
       version INTEGER NOT NULL,
       account_id TEXT REFERENCES accounts (id) ON DELETE SET NULL,
       note TEXT NOT NULL,
       created_at TEXT NOT NULL,
       data TEXT NOT NULL,
       PRIMARY KEY (kind, item_id, version)
     );`,
  ],
};

export interface Version {
  version: number;
  /** Name of the person; null: the control plane itself, or somebody who is gone. */
  author: string | null;
  note: string;
  created_at: string;
}

export interface NewVersion {
  kind: string;
  itemId: string;
  accountId: string | null;
  data: unknown;
  note?: string;
  /** When it came to be, for a state that is kept later. Default: now. */
  at?: string;
}

/** Answers the new version's number, from 1 on, or null when nothing changed since the last one. */
export function saveVersion(
  db: Database,
  { kind, itemId, accountId, data, note = "", at = new Date().toISOString() }: NewVersion,
): number | null {
  const text = JSON.stringify(data);
  return db.transaction(() => {
    const last = db.get<{ version: number; same: number }>(
      `SELECT version, data = ? AS same FROM versions WHERE kind = ? AND item_id = ?
       ORDER BY version DESC LIMIT 1`,
      text,
      kind,
      itemId,
    );
    if (last?.same) return null;
    const version = (last?.version ?? 0) + 1;
    db.run(
      "INSERT INTO versions VALUES (?, ?, ?, ?, ?, ?, ?)",
      kind,
      itemId,
      version,
      accountId,
      note,
      at,
      text,
    );
    return version;
  });
}

/** Newest first. */
export const listVersions = (db: Database, kind: string, itemId: string) =>
  db.all<Version>(
    `SELECT v.version, a.name AS author, v.note, v.created_at
     FROM versions v LEFT JOIN accounts a ON a.id = v.account_id
     WHERE v.kind = ? AND v.item_id = ? ORDER BY v.version DESC`,
    kind,
    itemId,
  );

export function readVersion<T>(db: Database, kind: string, itemId: string, version: number): T | undefined {
  const row = db.get<{ data: string }>(
    "SELECT data FROM versions WHERE kind = ? AND item_id = ? AND version = ?",
    kind,
    itemId,
    version,
  );
  return row && (JSON.parse(row.data) as T);
}

/** For items that change all day long. */
export const forgetOldVersions = (db: Database, kind: string, itemId: string, kept: number) =>
  db.run(
    `DELETE FROM versions WHERE kind = ?1 AND item_id = ?2
     AND version <= (SELECT max(version) FROM versions WHERE kind = ?1 AND item_id = ?2) - ?3`,
    kind,
    itemId,
    kept,
  );

/** For an item that is deleted for good. */
export const removeVersions = (db: Database, kind: string, itemId: string) =>
  db.run("DELETE FROM versions WHERE kind = ? AND item_id = ?", kind, itemId);
