/** Texts that several people write together: their names and comments. What they say lies in sharedText.ts. */
import type { Account } from "../accounts/accounts.ts";
import { addItem, type Level, levelOf, removeItem, requireLevel, shareItem } from "../rights/items.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { newId } from "../shared/ids.ts";
import { removeVersions } from "../shared/versions.ts";

/**
 * A document has the id of its item, and the cascades take its updates and comments along when the
 * item goes. `state` holds the updates up to `state_seq`; those from there to `seq` have to be
 * applied on top. Comments outlast their author's account, with a null `account_id`.
 */
export const documentMigrations: Migrations = {
  group: "documents",
  steps: [
    `CREATE TABLE documents (
       id TEXT PRIMARY KEY REFERENCES items (id) ON DELETE CASCADE,
       title TEXT NOT NULL,
       updated_at TEXT NOT NULL,
       -- The number of the latest update, and of the last one that is part of \`state\`.
       seq INTEGER NOT NULL DEFAULT 0,
       state_seq INTEGER NOT NULL DEFAULT 0,
       state BLOB
     );
     CREATE TABLE document_updates (
       document_id TEXT NOT NULL REFERENCES documents (id) ON DELETE CASCADE,
       seq INTEGER NOT NULL,
       data BLOB NOT NULL,
       PRIMARY KEY (document_id, seq)
     ) WITHOUT ROWID;
     CREATE TABLE document_comments (
       id TEXT PRIMARY KEY,
       document_id TEXT NOT NULL REFERENCES documents (id) ON DELETE CASCADE,
       parent_id TEXT REFERENCES document_comments (id) ON DELETE CASCADE,
       account_id TEXT REFERENCES accounts (id) ON DELETE SET NULL,
       body TEXT NOT NULL,
       quote TEXT NOT NULL,
       created_at TEXT NOT NULL,
       resolved INTEGER NOT NULL DEFAULT 0
     );
     CREATE INDEX document_comments_by_document ON document_comments (document_id, created_at);
     CREATE INDEX document_comments_by_parent ON document_comments (parent_id);`,
  ],
};

/** Of the saved versions in the shared table. */
export const DOCUMENT = "document";

export interface NewDocument {
  title: string;
  folderId: string | null;
  /** Counts outside folders: what lies in one is open to whoever may open the folder. */
  visibility: "private" | "workspace";
}

/**
 * Doesn't check whether the account may write to `folderId`; the caller does that first, as the
 * route does with `requireFolder`.
 */
export function createDocument(db: Database, account: Account, document: NewDocument) {
  const { title, folderId, visibility } = document;
  const id = newId("doc");
  // The item comes first because `documents.id` refers to it. The transaction keeps a failure from
  // leaving an item without its document.
  db.transaction(() => {
    addItem(db, { id, owner: account, parentId: folderId });
    // Inside a folder `visibility` has no effect, even if it is "workspace".
    if (!folderId && visibility === "workspace") shareItem(db, id, "workspace", "editor");
    // `seq` and `state_seq` start at 0 and `state` at null, which reads as an empty text.
    db.run(
      "INSERT INTO documents (id, title, updated_at) VALUES (?, ?, ?)",
      id,
      title,
      new Date().toISOString(),
    );
  });
  return describeDocument(db, account, id);
}

/** Fails as if there were no such document when the account may not even read it. */
export function requireDocument(db: Database, account: Account, id: string, needed: Level = "viewer"): void {
  // Folders, files and boards have levels, too.
  requireLevel(db, account, findTitle(db, id) === undefined ? "" : id, needed);
}

/**
 * Undefined means that the id belongs to no document. Compare with `undefined`, as an empty title
 * would be falsy, too.
 */
export const findTitle = (db: Database, id: string): string | undefined =>
  db.get<{ title: string }>("SELECT title FROM documents WHERE id = ?", id)?.title;

/**
 * Doesn't refuse anybody: without a level it says "viewer". Call `requireDocument` first.
 */
export const describeDocument = (db: Database, account: Account, id: string) => ({
  id,
  title: findTitle(db, id) ?? "",
  access: levelOf(db, account, id) ?? "viewer",
});

/**
 * Leaves `seq` alone, since a title is no part of the merged text. Clients get the new title
 * beside the updates they ask for.
 */
export const renameDocument = (db: Database, id: string, title: string) =>
  db.run("UPDATE documents SET title = ?, updated_at = ? WHERE id = ?", title, new Date().toISOString(), id);

/**
 * Saved versions lie in a table shared with other kinds, so they are removed by kind and id, in
 * the same transaction as the item.
 */
export const deleteDocument = (db: Database, id: string) =>
  db.transaction(() => {
    removeItem(db, id);
    removeVersions(db, DOCUMENT, id);
  });
