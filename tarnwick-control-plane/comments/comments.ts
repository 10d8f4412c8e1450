/** What people say about documents, boards and flows, in threads. */
import type { ItemComment } from "../../src/lib/comments.ts";
import type { Account } from "../accounts/accounts.ts";
import { levelOf, reaches } from "../rights/items.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";

/**
 * The second step needs document_comments to exist already. It copies in the order of rowid, which
 * listComments falls back on when two comments have the same time.
 */
export const commentMigrations: Migrations = {
  group: "design-comments",
  steps: [
    `CREATE TABLE design_comments (
       id TEXT PRIMARY KEY,
       -- The document, board or flow.
       item_id TEXT NOT NULL REFERENCES items (id) ON DELETE CASCADE,
       parent_id TEXT REFERENCES design_comments (id) ON DELETE CASCADE,
       account_id TEXT REFERENCES accounts (id) ON DELETE SET NULL,
       body TEXT NOT NULL,
       anchor TEXT,
       x REAL,
       y REAL,
       created_at TEXT NOT NULL,
       resolved INTEGER NOT NULL DEFAULT 0
     );
     CREATE INDEX design_comments_by_item ON design_comments (item_id, created_at);
     CREATE INDEX design_comments_by_parent ON design_comments (parent_id);`,
    // Comments on documents had a table of their own.
    `ALTER TABLE design_comments ADD COLUMN quote TEXT NOT NULL DEFAULT '';
     INSERT INTO design_comments (id, item_id, parent_id, account_id, body, created_at, resolved, quote)
       SELECT id, document_id, parent_id, account_id, body, created_at, resolved, quote
       FROM document_comments ORDER BY rowid;
     DROP TABLE document_comments;`,
  ],
};

/**
 * Stored as the body, and a comment counts as deleted when its account_id is null as well. Neither
 * is enough alone: a closed account also leaves null, and somebody may type these words. With
 * another wording here, rows already stored would no longer be recognised.
 */
const DELETED = "This comment was deleted.";

export type NewComment = Pick<ItemComment, "parent_id" | "body" | "quote" | "anchor" | "x" | "y">;

/** Oldest first: the numbers of the threads follow this order. */
export const listComments = (db: Database, itemId: string): ItemComment[] =>
  db
    .all<Omit<ItemComment, "resolved" | "is_deleted"> & { resolved: number; is_deleted: number }>(
      `SELECT c.id, c.parent_id, c.body, a.name AS author, c.quote, c.anchor, c.x, c.y, c.created_at, c.resolved,
         c.account_id IS NULL AND c.body = ? AS is_deleted
       FROM design_comments c LEFT JOIN accounts a ON a.id = c.account_id
       WHERE c.item_id = ? ORDER BY c.created_at, c.rowid`,
      DELETED,
      itemId,
    )
    .map((comment) => ({
      ...comment,
      resolved: comment.resolved === 1,
      is_deleted: comment.is_deleted === 1,
    }));

export function addComment(db: Database, account: Account, itemId: string, comment: NewComment): string {
  const { body, parent_id, quote, anchor, x, y } = comment;
  // A parent that has a parent is itself an answer, so threads stay one level deep. The lookup
  // also refuses a parent that belongs to another item.
  if (parent_id && requireComment(db, itemId, parent_id).parentId) {
    throw failure(422, "Answer the first comment of the thread.");
  }
  const id = newId("comment");
  db.run(
    `INSERT INTO design_comments (id, item_id, parent_id, account_id, body, quote, anchor, x, y, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    id,
    itemId,
    parent_id,
    account.id,
    body,
    quote,
    anchor,
    x,
    y,
    new Date().toISOString(),
  );
  return id;
}

/**
 * Looks for the id within the item, so a comment of another item counts as missing. Callers rely
 * on that: their later statements go by the id alone. Access to the item is not checked here.
 */
function requireComment(db: Database, itemId: string, id: string) {
  const comment = db.get<{ parentId: string | null; authorId: string | null }>(
    "SELECT parent_id AS parentId, account_id AS authorId FROM design_comments WHERE item_id = ? AND id = ?",
    itemId,
    id,
  );
  if (!comment) throw failure(404, "This comment was deleted.");
  return comment;
}

/**
 * Can be repeated without harm, as it sets the given state instead of switching it.
 */
export function resolveComment(db: Database, itemId: string, id: string, resolved: boolean): void {
  requireComment(db, itemId, id);
  db.run("UPDATE design_comments SET resolved = ? WHERE id = ?", Number(resolved), id);
}

/**
 * What others have answered stays, below a comment without words. Whoever owns the item can delete that too, but has to
 * ask for it: "Delete" may be pressed twice.
 */
export function deleteComment(
  db: Database,
  account: Account,
  itemId: string,
  id: string,
  withAnswers: boolean,
): void {
  const { authorId, parentId } = requireComment(db, itemId, id);
  // Authors may delete their own comment, but taking others' answers along needs an owner, even if
  // the author asks. A comment already deleted has no author, so a second “Delete” by its writer
  // ends here with 403, unless they own the item.
  if ((withAnswers || authorId !== account.id) && !reaches(levelOf(db, account, itemId), "owner")) {
    throw failure(403, "Only who wrote a comment, or owns what it is about, can delete it.");
  }
  db.transaction(() => {
    // IS NOT also counts answers whose author is null, which <> would pass over. The author's own
    // answers don't count: with no others, the comment is deleted and they go with it by the
    // cascade.
    const isAnswered = db.get(
      "SELECT 1 FROM design_comments WHERE parent_id = ? AND account_id IS NOT ?",
      id,
      account.id,
    );
    if (isAnswered && !withAnswers)
      db.run("UPDATE design_comments SET body = ?, account_id = NULL WHERE id = ?", DELETED, id);
    else db.run("DELETE FROM design_comments WHERE id = ?", id);
    // Clears away an emptied comment once its last answer is gone. Ada asks, Ben answers, Ada
    // deletes: her row stays without words. When Ben deletes his answer, hers goes too. For a
    // first comment parentId is null, which matches no row.
    db.run(
      `DELETE FROM design_comments WHERE id = ? AND body = ? AND account_id IS NULL
       AND NOT EXISTS (SELECT 1 FROM design_comments r WHERE r.parent_id = design_comments.id)`,
      parentId,
      DELETED,
    );
  });
}
