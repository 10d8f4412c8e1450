/*
 * Keeps the comments of a document in `document_comments` and reads them back in the order they
 * were written. Threads are one level deep: a reply points to a first comment, and a first comment
 * has a null `parent_id`. Changes to an existing comment look it up together with its document
 * first, so an id from another document ends in a 404. The account's right to the document isn't
 * looked at here; the caller has to settle it before.
 */
import type { Account } from "../accounts/accounts.ts";
import type { Database } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";

export interface NewComment {
  body: string;
  /** The passage that it is about. */
  quote: string;
  /** The first comment of the thread that it answers. */
  parent_id: string | null;
}

interface CommentRow extends NewComment {
  id: string;
  author: string | null;
  created_at: string;
  resolved: number;
}

/**
 * The outer join keeps comments without an account, with a null `author`. `rowid` settles the
 * order of comments from the same millisecond.
 */
export const listComments = (db: Database, documentId: string) =>
  db
    .all<CommentRow>(
      `SELECT c.id, c.parent_id, c.body, c.quote, a.name AS author, c.created_at, c.resolved
       FROM document_comments c LEFT JOIN accounts a ON a.id = c.account_id
       WHERE c.document_id = ? ORDER BY c.created_at, c.rowid`,
      documentId,
    )
    .map((comment) => ({ ...comment, resolved: comment.resolved === 1 }));

export function addComment(db: Database, account: Account, documentId: string, comment: NewComment): string {
  const { body, quote, parent_id } = comment;
  // If B answers A, a reply to B finds A as B's parent and is refused; a reply to A finds null and
  // passes.
  if (parent_id && requireComment(db, documentId, parent_id).parent_id) {
    throw failure(422, "Answer the first comment of the thread.");
  }
  const id = newId("comment");
  // The values go by position and have to follow the column order of the table; the final 0 is
  // `resolved`.
  db.run(
    "INSERT INTO document_comments VALUES (?, ?, ?, ?, ?, ?, ?, 0)",
    id,
    documentId,
    parent_id,
    account.id,
    body,
    quote,
    new Date().toISOString(),
  );
  return id;
}

function requireComment(db: Database, documentId: string, id: string): { parent_id: string | null } {
  const comment = db.get<{ parent_id: string | null }>(
    "SELECT parent_id FROM document_comments WHERE document_id = ? AND id = ?",
    documentId,
    id,
  );
  if (!comment) throw failure(404, "This comment was deleted.");
  return comment;
}

export function resolveComment(db: Database, documentId: string, id: string, resolved: boolean): void {
  requireComment(db, documentId, id);
  db.run("UPDATE document_comments SET resolved = ? WHERE id = ?", Number(resolved), id);
}

/** Of the first comment of a thread: with its replies. */
export function deleteComment(db: Database, documentId: string, id: string): void {
  requireComment(db, documentId, id);
  // Replies go through the ON DELETE CASCADE of `parent_id`.
  db.run("DELETE FROM document_comments WHERE id = ?", id);
}
