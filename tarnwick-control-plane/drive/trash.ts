/**
 * Deleted files stay for thirty days. Meanwhile they are no items: nobody can open them, whatever was shared. What
 * the item was is kept for its return.
 */
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { addItem, levelOf, listShares, reaches, removeItem, type Share, shareItem } from "../rights/items.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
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
    `-- Folders that were deleted with files in them, for those files' return
     CREATE TABLE drive_trashed_folders (
       id TEXT PRIMARY KEY,
       name TEXT NOT NULL,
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

/** Deletes a folder with all that it holds: its files go to the trash, which remembers where they lay. */
export function trashFolder(
  db: Database,
  account: Account,
  id: string,
  { folders, files }: { folders: readonly string[]; files: readonly string[] },
): void {
  db.transaction(() => {
    for (const file of files) moveToTrash(db, account, file);
    for (const folder of files.length > 0 ? folders : []) {
      db.run(
        `INSERT OR REPLACE INTO drive_trashed_folders
         SELECT i.id, f.name, i.owner_id, i.parent_id, ?, ?, ? FROM items i JOIN drive_folders f ON f.id = i.id
         WHERE i.id = ?`,
        JSON.stringify(listShares(db, folder)),
        account.id,
        Date.now(),
        folder,
      );
    }
    removeItem(db, id);
  });
}

interface TrashedFolder extends TrashedItem {
  id: string;
  name: string;
}

/** Where something goes back to; a folder that the account had deleted is made anew. Null: no place for this account. */
function placeFor(db: Database, account: Account, folderId: string | null): string | null {
  if (!folderId) return null;
  const level = levelOf(db, account, folderId);
  if (level) return reaches(level, "editor") ? folderId : null;
  const folder = db.get<TrashedFolder>(
    "SELECT * FROM drive_trashed_folders WHERE id = ? AND deleted_by = ?",
    folderId,
    account.id,
  );
  if (!folder) return null;
  bringBack(db, account, folder.id, folder);
  db.run("INSERT INTO drive_folders VALUES (?, ?)", folder.id, folder.name);
  db.run("DELETE FROM drive_trashed_folders WHERE id = ?", folder.id);
  return folder.id;
}

/** Makes an item of it again, with its owner and all whom it was shared with. */
function bringBack(db: Database, account: Account, id: string, { owner_id, parent_id, shares }: TrashedItem) {
  // Also of somebody who has left the workspace since.
  const owner = { id: owner_id, tenantId: account.tenantId };
  addItem(db, { id, owner, parentId: placeFor(db, account, parent_id) });
  for (const { sharedWith, level } of JSON.parse(shares) as Share[]) shareItem(db, id, sharedWith, level);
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
  db.transaction(() => {
    bringBack(db, account, id, requireTrashed(db, account, id));
    db.run("DELETE FROM drive_trash WHERE id = ?", id);
  });
}

export function emptyExpired(services: Services): void {
  const { db } = services;
  const oldest = Date.now() - KEPT_MS;
  for (const { id } of db.all<{ id: string }>("SELECT id FROM drive_trash WHERE deleted_at <= ?", oldest))
    removeFile(services, id);
  db.run("DELETE FROM drive_trashed_folders WHERE deleted_at <= ?", oldest);
}
