/*
 * Keeps Drive's folders as items that also have a row in drive_folders. The item carries owner,
 * parent and shares, the row only the name, and having that row is what tells a folder from a file
 * or document. So findName serves both to read a name and to test the kind. Renaming and deleting
 * ask for no right themselves; requireFolder is the check to make before them.
 */
import type { Account } from "../accounts/accounts.ts";
import {
  addItem,
  foldersUpFrom,
  itemsInside,
  type Level,
  levelOf,
  requireLevel,
  shareItem,
} from "../rights/items.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";
import { currentVersion } from "./files.ts";
import { trashFolder } from "./trash.ts";

/**
 * The last step climbs from each shared item through its parents. A share stays if its giver or
 * the workspace holds level 3 anywhere on that way or any level on a folder above the item, or if
 * the giver owns the outermost one. A lower level on the item itself doesn't count, and rows
 * without a giver stay untouched.
 */
export const folderMigrations: Migrations = {
  group: "drive-folders",
  steps: [
    `CREATE TABLE drive_folders (
       id TEXT PRIMARY KEY REFERENCES items (id) ON DELETE CASCADE,
       name TEXT NOT NULL
     );`,
    `-- Whoever inherited something in a folder that only somebody who has left could open still owns it there
     INSERT OR REPLACE INTO item_shares
       SELECT i.id, i.owner_id, 3 FROM items i JOIN items f ON f.id = i.parent_id AND f.owner_id <> i.owner_id
       JOIN item_shares s ON s.item_id = i.id AND s.account_id = f.owner_id
       JOIN accounts a ON a.id = f.owner_id AND a.ended_at IS NOT NULL;`,
    `-- Who gave it: here, since the step above writes rows without it
     ALTER TABLE item_shares ADD COLUMN given_by TEXT;
     UPDATE item_shares SET given_by = (
         SELECT i.owner_id FROM items i JOIN accounts a ON a.id = i.owner_id AND a.ended_at IS NULL
         WHERE i.id = item_id)
       WHERE level < 3 AND account_id <> 'workspace';`,
    `-- Of those, what was given by people whose own right had ended before: the folder around it was closed to them
     DELETE FROM item_shares WHERE given_by = (SELECT owner_id FROM items WHERE id = item_id) AND NOT EXISTS (
       WITH RECURSIVE up (id, parent_id, owner_id) AS (
         SELECT id, parent_id, owner_id FROM items WHERE id = item_shares.item_id
         UNION ALL SELECT i.id, i.parent_id, i.owner_id FROM items i JOIN up ON i.id = up.parent_id
       )
       SELECT 1 FROM up LEFT JOIN item_shares s
         ON s.item_id = up.id AND s.account_id IN (item_shares.given_by, 'workspace')
       WHERE s.level = 3 OR (s.level IS NOT NULL AND up.id <> item_shares.item_id)
         OR (up.parent_id IS NULL AND up.owner_id = item_shares.given_by));`,
  ],
};

export interface NewFolder {
  name: string;
  parentId: string | null;
  visibility: "private" | "workspace";
}

export function createFolder(db: Database, account: Account, { name, parentId, visibility }: NewFolder) {
  const id = newId("folder");
  // All or nothing: an item left without its name row would pass for a document and block
  // deleteFolder.
  db.transaction(() => {
    addItem(db, { id, owner: account, parentId });
    // Inside another folder the wish for "workspace" adds no share.
    if (!parentId && visibility === "workspace") shareItem(db, id, "workspace", "editor");
    db.run("INSERT INTO drive_folders VALUES (?, ?)", id, name);
  });
  return { id, name };
}

export const findName = (db: Database, id: string): string | undefined =>
  db.get<{ name: string }>("SELECT name FROM drive_folders WHERE id = ?", id)?.name;

/** Fails as if there were no such folder when the account may not even look into it. */
export function requireFolder(db: Database, account: Account, id: string, needed: Level = "viewer"): void {
  // The id of a file has no folder row, so a right to that file can't pass for one to a folder.
  requireLevel(db, account, findName(db, id) === undefined ? "" : id, needed);
}

export const renameFolder = (db: Database, id: string, name: string) =>
  db.run("UPDATE drive_folders SET name = ? WHERE id = ?", name, id);

/** Puts the folder's files into the trash. Documents have none, so they have to be deleted one by one before. */
export function deleteFolder(db: Database, account: Account, id: string): void {
  const inside = itemsInside(db, id);
  // Compared with undefined, since an empty name still makes a folder.
  const folders = inside.filter((item) => findName(db, item) !== undefined);
  const files = inside.filter((item) => !folders.includes(item));
  // A file whose only upload is pending or failed still has a current version, so it doesn't
  // block. With two files and one document inside, the document alone stops everything before
  // anything is moved.
  if (files.some((item) => currentVersion(db, item) === undefined)) {
    throw failure(409, "This folder still holds documents. Delete them first.");
  }
  trashFolder(db, account, id, { folders, files });
}

/** From the outermost folder that the account may open down to this one. */
export const pathTo = (db: Database, account: Account, id: string) =>
  foldersUpFrom(db, id)
    .filter((folder) => levelOf(db, account, folder) !== null)
    .map((folder) => ({ id: folder, name: findName(db, folder) ?? "" }))
    .reverse();
