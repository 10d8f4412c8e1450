/**
 * Deleted files stay for thirty days. Meanwhile they are no items: nobody can open them, whatever was shared. What
 * the item was is kept for its return.
 */
import { type Account, findAccount } from "../accounts/accounts.ts";
import { addItem, listShares, removeItem, type Share, shareItem } from "../rights/items.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import type { Services } from "../shared/group.ts";
import { CURRENT_VERSION, removeFile } from "./files.ts";

export const trashMigrations: Migrations = {
  group: "drive-trash",
  steps: [
    `CREATE TABLE drive_trash (
       id TEXT PRIMARY KEY,
       owner_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       parent_id TEXT,
       shares TEXT NOT NULL,
       deleted_by TEXT NOT NULL,
       deleted_at INTEGER NOT NULL
     );`,
  ],
};

const DAY_MS = 24 * 3600_000;
const KEPT_MS = 30 * DAY_MS;

export function moveToTrash(db: Database, account: Account, itemId: string): void {
  db.transaction(() => {
    db.run(
      "INSERT INTO drive_trash SELECT id, owner_id, parent_id, ?, ?, ? FROM items WHERE id = ?",
      JSON.stringify(listShares(db, itemId)),
      account.id,
      Date.now(),
      itemId,
    );
    removeItem(db, itemId);
  });
}

/** Of those who own it: whoever made the file, and whoever deleted it from a folder of their own. */
const OWN = "(t.owner_id = ?1 OR t.deleted_by = ?1)";

export const listTrash = (db: Database, account: Account) =>
  db
    .all<{ id: string; name: string; size_bytes: number; deleted_at: number }>(
      `SELECT i.id, f.name, f.size_bytes, i.deleted_at
       FROM drive_trash i JOIN files f ON f.id = ${CURRENT_VERSION} WHERE ${OWN.replaceAll("t.", "i.")}
       ORDER BY i.deleted_at DESC`,
      account.id,
    )
    .map(({ deleted_at, ...file }) => ({
      ...file,
      days_left: Math.max(0, Math.ceil((deleted_at + KEPT_MS - Date.now()) / DAY_MS)),
    }));

interface TrashedItem {
  owner_id: string;
  parent_id: string | null;
  shares: string;
}

export function requireTrashed(db: Database, account: Account, id: string): TrashedItem {
  const item = db.get<TrashedItem>(`SELECT * FROM drive_trash t WHERE ${OWN} AND t.id = ?2`, account.id, id);
  if (!item) throw failure(404, "This file isn't in the trash any more.");
  return item;
}

export function restoreFromTrash(db: Database, account: Account, id: string): void {
  const { owner_id, parent_id, shares } = requireTrashed(db, account, id);
  const owner = findAccount(db, owner_id);
  if (!owner) throw failure(404, "Whose file this was is gone.");
  db.transaction(() => {
    const parent = db.get<{ id: string }>("SELECT id FROM drive_folders WHERE id = ?", parent_id);
    addItem(db, { id, owner, parentId: parent?.id });
    for (const { sharedWith, level } of JSON.parse(shares) as Share[]) shareItem(db, id, sharedWith, level);
    db.run("DELETE FROM drive_trash WHERE id = ?", id);
  });
}

export function emptyExpired(services: Services): void {
  const expired = services.db.all<{ id: string }>(
    "SELECT id FROM drive_trash WHERE deleted_at <= ?",
    Date.now() - KEPT_MS,
  );
  for (const { id } of expired) removeFile(services, id);
}
