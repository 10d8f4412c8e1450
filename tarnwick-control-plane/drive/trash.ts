/**
 * Deleted files stay for thirty days. Meanwhile they are no items: nobody can open them, whatever was shared. What
 * the item was is kept for its return.
 */
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import {
  addItem,
  foldersUpFrom,
  type Level,
  levelInside,
  levelOf,
  listShares,
  ownerOf,
  type Reader,
  reaches,
  removeItem,
  type Share,
  shareItem,
} from "../rights/items.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { CURRENT_VERSION, removeFile } from "./files.ts";

/** What the versions of the item `item` take. */
const bytesOf = (item: string) => `(SELECT coalesce(sum(f.size_bytes), 0)
  FROM drive_versions v JOIN files f ON f.id = v.file_id
  WHERE v.item_id = ${item} AND f.status NOT IN ('infected', 'failed'))`;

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
    `-- Everybody who looks at Drive asks how much it is together
     ALTER TABLE drive_trash ADD COLUMN total_bytes INTEGER NOT NULL DEFAULT 0;
     UPDATE drive_trash SET total_bytes = ${bytesOf("drive_trash.id")};`,
  ],
};

const DAY_MS = 24 * 3600_000;
const KEPT_MS = 30 * DAY_MS;

export function moveToTrash(db: Database, account: Account, itemId: string): void {
  db.transaction(() => {
    db.run(
      `INSERT INTO drive_trash SELECT id, owner_id, parent_id, ?, ?, ?, ${bytesOf("items.id")} FROM items WHERE id = ?`,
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
    for (const folder of folders) {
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

/**
 * What the account could do with something deleted if it still were where it lay: so the trash belongs to those who own
 * the folder.
 */
function levelBefore(
  db: Database,
  account: Reader,
  { owner_id, parent_id, shares, deleted_by }: TrashedItem,
): Level | null {
  const around = levelAround(db, account, parent_id);
  const shared = (JSON.parse(shares) as Share[])
    .filter(({ sharedWith }) => [account.id, "workspace"].includes(sharedWith))
    .reduce<Level | null>((most, { level }) => (reaches(most, level) ? most : level), null);
  // Of a folder that isn't known any more, whoever deleted the file was an owner.
  const isUnknown = parent_id !== null && around === undefined;
  const isOwn = owner_id === account.id || (isUnknown && deleted_by === account.id);
  return levelInside(around, { isOwn, shared });
}

function levelAround(db: Database, account: Reader, folderId: string | null): Level | null | undefined {
  if (!folderId) return undefined;
  if (db.get("SELECT 1 FROM items WHERE id = ?", folderId)) return levelOf(db, account, folderId);
  const folder = findFolder(db, folderId);
  return folder && levelBefore(db, account, folder);
}

const findFolder = (db: Database, id: string) =>
  db.get<TrashedFolder>("SELECT * FROM drive_trashed_folders WHERE id = ?", id);

/** Everything goes back to where it lay; a deleted folder is made anew, as it was. Null: none is known. */
function placeFor(db: Database, account: Account, folderId: string | null): string | null {
  if (!folderId || db.get("SELECT 1 FROM items WHERE id = ?", folderId)) return folderId;
  const folder = findFolder(db, folderId);
  if (!folder) return null;
  bringBack(db, account, folder.id, folder);
  db.run("INSERT INTO drive_folders VALUES (?, ?)", folder.id, folder.name);
  db.run("DELETE FROM drive_trashed_folders WHERE id = ?", folder.id);
  return folder.id;
}

/** Makes an item of it again, with its owner and all whom it was shared with. */
function bringBack(db: Database, account: Account, id: string, { owner_id, parent_id, shares }: TrashedItem) {
  // The owner may have left the workspace since.
  const owner = { id: owner_id, tenantId: account.tenantId };
  addItem(db, { id, owner, parentId: placeFor(db, account, parent_id) });
  for (const { sharedWith, level, givenBy } of JSON.parse(shares) as Share[])
    shareItem(db, id, sharedWith, level, givenBy);
}

/** Of the whole workspace: nobody else ever had a right to it. */
const TRASHED = `SELECT i.*, f.name, f.size_bytes FROM drive_trash i JOIN accounts a ON a.id = i.owner_id
  JOIN files f ON f.id = ${CURRENT_VERSION} WHERE a.tenant_id = ?`;

interface TrashedFile extends TrashedItem {
  id: string;
  name: string;
  size_bytes: number;
  deleted_at: number;
}

const mayRestore = (db: Database, account: Account, item: TrashedItem) =>
  levelBefore(db, account, item) === "owner";

export const listTrash = (db: Database, account: Account) =>
  db
    .all<TrashedFile>(`${TRASHED} ORDER BY i.deleted_at DESC`, account.tenantId)
    .filter((item) => mayRestore(db, account, item))
    .map(({ id, name, size_bytes, deleted_at }) => ({
      id,
      name,
      size_bytes,
      days_left: Math.max(0, Math.ceil((deleted_at + KEPT_MS - Date.now()) / DAY_MS)),
    }));

interface TrashedItem {
  owner_id: string;
  parent_id: string | null;
  shares: string;
  deleted_by: string;
}

export function requireTrashed(db: Database, account: Account, id: string): TrashedItem {
  const item = db.get<TrashedFile>(`${TRASHED} AND i.id = ?`, account.tenantId, id);
  if (!item || !mayRestore(db, account, item)) throw failure(404, "This file isn't in the trash any more.");
  return item;
}

export function restoreFromTrash(db: Database, account: Account, id: string): void {
  db.transaction(() => {
    bringBack(db, account, id, requireTrashed(db, account, id));
    db.run("DELETE FROM drive_trash WHERE id = ?", id);
  });
}

/** Of the outermost folder around it, deleted or not; undefined for what lay in none. */
function ownerAround(db: Database, folderId: string | null): string | undefined {
  if (!folderId) return undefined;
  const top = foldersUpFrom(db, folderId).at(-1);
  if (top) return ownerOf(db, top);
  const folder = findFolder(db, folderId);
  return folder && (ownerAround(db, folder.parent_id) ?? folder.owner_id);
}

/** Folders first: what lay in them belongs to their owner. */
const TABLES = ["drive_trashed_folders", "drive_trash"];

/** Looks at all that people have given others of what is in the trash. Answers whether anything changed. */
function changeGiven(
  db: Database,
  tenantId: string,
  change: (share: Share, givenBy: string, item: TrashedItem) => Share | null,
): boolean {
  const items = TABLES.flatMap((table) =>
    db
      .all<TrashedItem & { id: string }>(
        `SELECT t.* FROM ${table} t JOIN accounts a ON a.id = t.owner_id
         WHERE a.tenant_id = ? AND EXISTS (SELECT 1 FROM json_each(t.shares) WHERE value ->> 'givenBy' IS NOT NULL)`,
        tenantId,
      )
      .map((item) => ({ table, item })),
  );
  let isChanged = false;
  for (const { table, item } of items) {
    const shares = (JSON.parse(item.shares) as Share[]).flatMap(
      (share) => (share.givenBy ? change(share, share.givenBy, item) : share) ?? [],
    );
    const stored = JSON.stringify(shares);
    if (stored === item.shares) continue;
    db.run(`UPDATE ${table} SET shares = ? WHERE id = ?`, stored, item.id);
    isChanged = true;
  }
  return isChanged;
}

/** As for what isn't deleted: it doesn't come back with the item either. */
export const endGivenInTrash = (db: Database, tenantId: string): boolean =>
  changeGiven(db, tenantId, (share, givenBy, item) =>
    levelBefore(db, { id: givenBy, tenantId }, item) === "owner" ? share : null,
  );

/** What somebody who leaves had deleted is inherited as if it still were where it lay. */
export function inheritTrash(db: Database, personId: string, heir: Account): void {
  changeGiven(db, heir.tenantId, (share, givenBy) =>
    givenBy === personId ? { ...share, givenBy: null } : share,
  );
  // From the outside in.
  for (const table of TABLES) {
    const owned = db.all<TrashedItem & { id: string }>(
      `SELECT * FROM ${table} WHERE owner_id = ? ORDER BY parent_id IS NOT NULL`,
      personId,
    );
    for (const item of owned) {
      const level = levelBefore(db, heir, item);
      if (level === null || level === "owner") continue;
      const shares = (JSON.parse(item.shares) as Share[]).filter(({ sharedWith }) => sharedWith !== heir.id);
      const give = (ownerId: string, sharedWith: string, level: Level) =>
        db.run(
          `UPDATE ${table} SET owner_id = ?, shares = ? WHERE id = ?`,
          ownerId,
          JSON.stringify([
            ...shares,
            { sharedWith, level, name: null, email: null, givenBy: null } satisfies Share,
          ]),
          item.id,
        );
      const around = ownerAround(db, item.parent_id);
      if (around === undefined) give(heir.id, personId, "editor");
      else if (around === personId) give(personId, heir.id, "owner");
    }
  }
}

export function emptyExpired(services: Services): void {
  const { db } = services;
  const oldest = Date.now() - KEPT_MS;
  for (const { id } of db.all<{ id: string }>("SELECT id FROM drive_trash WHERE deleted_at <= ?", oldest))
    removeFile(services, id);
  db.run("DELETE FROM drive_trashed_folders WHERE deleted_at <= ?", oldest);
}
