import type { SQLInputValue } from "node:sqlite";
import { ACCESS_LEVELS, type Access } from "../../src/lib/documents/records.ts";
import type { Account } from "../accounts/accounts.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";

/**
 * Who may open what: one row for each folder, document, file or board, whichever module keeps its contents.
 * Whoever may open a folder may open everything in it, as the folder's owner owns everything in it. What lies in a
 * folder belongs to the folder: having made it counts only for those who may still open that.
 */
export const itemMigrations: Migrations = {
  group: "items",
  steps: [
    `CREATE TABLE items (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       owner_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       parent_id TEXT REFERENCES items (id) ON DELETE CASCADE
     );
     CREATE INDEX items_by_parent ON items (parent_id);
     CREATE INDEX items_by_owner ON items (owner_id);
     CREATE TABLE item_shares (
       item_id TEXT NOT NULL REFERENCES items (id) ON DELETE CASCADE,
       account_id TEXT NOT NULL,
       level INTEGER NOT NULL,
       PRIMARY KEY (item_id, account_id)
     );
     CREATE INDEX item_shares_by_account ON item_shares (account_id, item_id);`,
  ],
};

/** The levels are stored as 1 to 3. */
export type Level = Access;

export const reaches = (level: Level | null, needed: Level): boolean =>
  level !== null && ACCESS_LEVELS.indexOf(level) >= ACCESS_LEVELS.indexOf(needed);

/** An account, or everybody in the item's workspace. */
export type SharedWith = string | "workspace";

export interface NewItem {
  id: string;
  owner: Pick<Account, "id" | "tenantId">;
  /** The folder it lies in; null: none. */
  parentId?: string | null;
}

export function addItem(db: Database, { id, owner, parentId = null }: NewItem): void {
  db.run("INSERT INTO items VALUES (?, ?, ?, ?)", id, owner.tenantId, owner.id, parentId);
}

/** The item itself and everything inside it, however deep. */
export const itemsInside = (db: Database, id: string): string[] =>
  db
    .all<{ id: string }>(
      `WITH RECURSIVE inside (id) AS (
         SELECT id FROM items WHERE id = ? UNION ALL SELECT i.id FROM items i JOIN inside f ON i.parent_id = f.id
       ) SELECT id FROM inside`,
      id,
    )
    .map((item) => item.id);

/** Takes everything inside along; answers the ids, so that the modules can remove what belongs to them. */
export function removeItem(db: Database, id: string): string[] {
  return db.transaction(() => {
    const removed = itemsInside(db, id);
    db.run("DELETE FROM items WHERE id = ?", id);
    return removed;
  });
}

/** The item and the folders around it, from the inside out. */
export const foldersUpFrom = (db: Database, id: string): string[] =>
  db
    .all<{ id: string }>(
      `WITH RECURSIVE up (id, parent_id) AS (
         SELECT id, parent_id FROM items WHERE id = ?
         UNION ALL SELECT i.id, i.parent_id FROM items i JOIN up ON i.id = up.parent_id
       ) SELECT id FROM up`,
      id,
    )
    .map((item) => item.id);

/** What an account has of one item itself, whatever it may do with the folder around it. */
export interface OwnRight {
  isOwn: boolean;
  shared: Level | null;
}

/** `around`: what the account may do with the folder that the item lies in; undefined without one. */
export function levelInside(around: Level | null | undefined, { isOwn, shared }: OwnRight): Level | null {
  if (around === "owner" || (isOwn && around !== null)) return "owner";
  return around && (shared === null || reaches(around, shared)) ? around : shared;
}

const toLevel = (stored: number | null): Level | null => ACCESS_LEVELS[(stored ?? 0) - 1] ?? null;

/** What the account may do with the item; null also when there is no such item. */
export function levelOf(db: Database, account: Reader, itemId: string): Level | null {
  return (
    db
      .all<{ isOwn: number; shared: number | null }>(
        `WITH RECURSIVE up (id, parent_id, owner_id, depth) AS (
         SELECT id, parent_id, owner_id, 0 FROM items WHERE id = ? AND tenant_id = ?
         UNION ALL SELECT i.id, i.parent_id, i.owner_id, depth + 1 FROM items i JOIN up ON i.id = up.parent_id
       )
       SELECT owner_id = ? AS isOwn,
         (SELECT max(level) FROM item_shares WHERE item_id = up.id AND account_id IN (?, 'workspace')) AS shared
       FROM up ORDER BY depth DESC`,
        itemId,
        account.tenantId,
        account.id,
        account.id,
      )
      .reduce<Level | null | undefined>(
        (around, { isOwn, shared }) => levelInside(around, { isOwn: isOwn === 1, shared: toLevel(shared) }),
        undefined,
      ) ?? null
  );
}

/** Fails as if there were no such item when the account may not even see it. */
export function requireLevel(db: Database, account: Account, itemId: string, needed: Level): void {
  const level = levelOf(db, account, itemId);
  if (level === null) throw failure(404, "This doesn't exist, or it isn't shared with you.");
  if (!reaches(level, needed)) throw failure(403, "You may look at this, but not change it.");
}

/** Whoever reads; with the id "workspace", everybody in it together. */
export type Reader = Pick<Account, "id" | "tenantId">;
export const everybodyIn = (tenantId: string): Reader => ({ id: "workspace", tenantId });

/** What the account may open by a right of its own, whatever it may do with the folder around. */
const OWN_AND_SHARED = `SELECT id FROM items WHERE owner_id = ? AND parent_id IS NULL
      UNION SELECT s.item_id FROM item_shares s JOIN items i ON i.id = s.item_id
        WHERE s.account_id IN (?, 'workspace') AND i.tenant_id = ?`;

/** The ids of all that the account may open, for a query: `WHERE item_id IN (${sql})` with `values` in its place. */
export const READABLE_ITEMS = (account: Reader): { sql: string; values: SQLInputValue[] } => ({
  sql: `WITH RECURSIVE readable (id) AS (
      ${OWN_AND_SHARED}
      UNION SELECT i.id FROM items i JOIN readable f ON i.parent_id = f.id
    ) SELECT id FROM readable`,
  values: [account.id, account.id, account.tenantId],
});

export interface ListedItem {
  id: string;
  level: Level;
  /** The account made it, and may still open the folder that it lies in. */
  isOwn: boolean;
  /** Everybody in the workspace may open it. */
  isForAll: boolean;
}

/**
 * What lies directly in a folder that the account may open; with null, everything that it may open and that lies in
 * no such folder.
 */
export function listItems(db: Database, account: Account, folderId: string | null): ListedItem[] {
  const place =
    folderId === null
      ? { sql: `i.id IN (${OWN_AND_SHARED})`, values: [account.id, account.id, account.tenantId] }
      : { sql: "i.parent_id = ?", values: [folderId] };
  const around = folderId === null ? null : levelOf(db, account, folderId);
  const isFolderForAll = folderId !== null && isForAll(db, folderId);
  return db
    .all<{ id: string; parent_id: string | null; shared: number | null; made: number; forAll: number }>(
      `SELECT i.id, i.parent_id, i.owner_id = ? AS made,
         EXISTS (SELECT 1 FROM item_shares WHERE item_id = i.id AND account_id = 'workspace') AS forAll,
         (SELECT max(level) FROM item_shares WHERE item_id = i.id AND account_id IN (?, 'workspace')) AS shared
       FROM items i WHERE ${place.sql}`,
      account.id,
      account.id,
      ...place.values,
    )
    .filter(({ parent_id }) => folderId !== null || !parent_id || levelOf(db, account, parent_id) === null)
    .map(({ id, parent_id, shared, made, forAll }) => {
      const lies = parent_id !== null;
      const right = { isOwn: made === 1, shared: toLevel(shared) };
      return {
        id,
        level: levelInside(lies ? around : undefined, right) ?? "viewer",
        isOwn: right.isOwn && (!lies || around !== null),
        isForAll: isFolderForAll || forAll === 1,
      };
    });
}

const isForAll = (db: Database, id: string): boolean =>
  foldersUpFrom(db, id).some((up) =>
    db.get("SELECT 1 FROM item_shares WHERE item_id = ? AND account_id = 'workspace'", up),
  );

/** `level` null: no longer shared. `givenBy`: it lasts as long as this person's own right to give it. */
export function shareItem(
  db: Database,
  itemId: string,
  sharedWith: SharedWith,
  level: Level | null,
  givenBy: string | null = null,
): void {
  if (level === null) {
    db.run("DELETE FROM item_shares WHERE item_id = ? AND account_id = ?", itemId, sharedWith);
    return;
  }
  const added = db.run(
    `INSERT INTO item_shares (item_id, account_id, level, given_by) SELECT i.id, ?, ?, ? FROM items i
     WHERE i.id = ? AND (? = 'workspace' OR i.tenant_id = (SELECT tenant_id FROM accounts WHERE id = ?))
     ON CONFLICT DO UPDATE SET level = excluded.level, given_by = excluded.given_by`,
    sharedWith,
    ACCESS_LEVELS.indexOf(level) + 1,
    givenBy,
    itemId,
    sharedWith,
    sharedWith,
  );
  if (added === 0) throw failure(404, "This can be shared only with people of the same workspace.");
}

/**
 * Somebody has to be able to put in order what a person has shared and left behind: that is the heir's, as far as the
 * heir could open it. Whoever comes back may still change it. What lies in folders of others has its owner there.
 */
export function inheritItems(db: Database, personId: string, heir: Account): void {
  db.run("UPDATE item_shares SET given_by = NULL WHERE given_by = ?", personId);
  const owned = db.all<{ id: string; parentId: string | null }>(
    "SELECT id, parent_id AS parentId FROM items WHERE owner_id = ? ORDER BY parent_id IS NOT NULL",
    personId,
  );
  for (const { id, parentId } of owned) {
    const level = levelOf(db, heir, id);
    if (level === null || level === "owner") continue;
    if (parentId === null) {
      shareItem(db, id, heir.id, null);
      shareItem(db, id, personId, "editor");
      db.run("UPDATE items SET owner_id = ? WHERE id = ?", heir.id, id);
    } else if (ownerOf(db, foldersUpFrom(db, id).at(-1) ?? id) === personId) {
      // The item stays in a folder that the heir can't open.
      shareItem(db, id, heir.id, "owner");
    }
  }
}

export const ownerOf = (db: Database, id: string) =>
  db.get<{ id: string }>("SELECT owner_id AS id FROM items WHERE id = ?", id)?.id;

export interface Share {
  sharedWith: SharedWith;
  level: Level;
  /** Of the person; null for the workspace. */
  name: string | null;
  email: string | null;
  /** Null: whoever owns the item, as also for what somebody who has left had given. */
  givenBy: string | null;
}

/** Given for this very item; its folders may be shared with more people. */
export const listShares = (db: Database, itemId: string): Share[] =>
  db
    .all<Omit<Share, "level"> & { level: number }>(
      `SELECT s.account_id AS sharedWith, s.level, s.given_by AS givenBy, a.name, a.email
       FROM item_shares s LEFT JOIN accounts a ON a.id = s.account_id WHERE s.item_id = ? ORDER BY a.name`,
      itemId,
    )
    .map((share) => ({ ...share, level: toLevel(share.level) ?? "viewer" }));

/** What people have given others of the item and of all inside it. */
const listGiven = (db: Database, itemId: string) =>
  db.all<{ id: string; sharedWith: string; givenBy: string }>(
    `SELECT item_id AS id, account_id AS sharedWith, given_by AS givenBy FROM item_shares
     WHERE given_by IS NOT NULL AND item_id IN (SELECT value FROM json_each(?))`,
    JSON.stringify(itemsInside(db, itemId)),
  );

/** Ends what was given by people who may give it no more. Answers whether there was any. */
export const endGiven = (db: Database, tenantId: string, itemId: string): boolean =>
  listGiven(db, itemId)
    .filter(({ id, givenBy }) => levelOf(db, { id: givenBy, tenantId }, id) !== "owner")
    .map(({ id, sharedWith }) => shareItem(db, id, sharedWith, null)).length > 0;
