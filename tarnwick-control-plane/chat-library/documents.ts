/** The documents of knowledge stacks, stored in passages and found by their words. */
import { createHash } from "node:crypto";
import type { Account } from "../accounts/accounts.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { anyOfWords } from "../shared/searchWords.ts";
import { splitIntoPassages } from "./passages.ts";
import { removePersonalDetails } from "./personalDetails.ts";

/**
 * library_words keeps only the index, not the text; its rowid is the passage's id, which is how a
 * match leads back to the text. The triggers keep both in step, and the first reads the title from
 * library_documents, so a document must be inserted before its passages. Deletion runs from item
 * to document to passages to words, which needs foreign keys switched on for the connection.
 */
export const documentMigrations: Migrations = {
  group: "chat-library-documents",
  steps: [
    `CREATE TABLE library_documents (
       stack_id TEXT NOT NULL REFERENCES library_items (id) ON DELETE CASCADE,
       key TEXT NOT NULL,
       title TEXT NOT NULL,
       url TEXT NOT NULL,
       added_at TEXT NOT NULL,
       PRIMARY KEY (stack_id, key)
     );
     CREATE TABLE library_passages (
       id INTEGER PRIMARY KEY,
       stack_id TEXT NOT NULL,
       key TEXT NOT NULL,
       text TEXT NOT NULL,
       FOREIGN KEY (stack_id, key) REFERENCES library_documents ON DELETE CASCADE
     );
     CREATE INDEX library_passages_by_document ON library_passages (stack_id, key);
     CREATE VIRTUAL TABLE library_words USING fts5 (title, text, content = '', contentless_delete = 1, tokenize = 'porter unicode61');
     CREATE TRIGGER library_passage_added AFTER INSERT ON library_passages BEGIN
       INSERT INTO library_words (rowid, title, text)
         SELECT new.id, title, new.text FROM library_documents WHERE stack_id = new.stack_id AND key = new.key;
     END;
     CREATE TRIGGER library_passage_removed AFTER DELETE ON library_passages BEGIN
       DELETE FROM library_words WHERE rowid = old.id;
     END;`,
  ],
};

export interface NewDocument {
  /** Takes the place of the document with the same key. Without one the content is the key. */
  key?: string;
  title: string;
  /** Of a web page; else "". */
  url: string;
  text: string;
}

export function addDocument(db: Database, stackId: string, document: NewDocument, scrub: boolean) {
  const { text, removed } = scrub ? removePersonalDetails(document.text) : { ...document, removed: 0 };
  const passages = splitIntoPassages(text);
  // Checked before anything is deleted, so a replacement without text leaves the old document in
  // place.
  if (passages.length === 0) throw failure(422, `“${document.title}” has no readable text.`);
  const { title, url } = document;
  // Without a given key, a web page is named by its address, so it replaces itself even when its
  // text has changed. Other texts are named by title and text as they came in, before personal
  // details are taken out.
  const key = document.key ?? contentKey(url || `${title}\n${document.text}`);
  db.transaction(() => {
    // Takes the old passages and their index entries along; without it the insert would break the
    // primary key. The transaction keeps the old version if an insert fails.
    removeDocument(db, stackId, key);
    const now = new Date().toISOString();
    db.run("INSERT INTO library_documents VALUES (?, ?, ?, ?, ?)", stackId, key, title, url, now);
    for (const passage of passages) {
      db.run("INSERT INTO library_passages (stack_id, key, text) VALUES (?, ?, ?)", stackId, key, passage);
    }
  });
  return { key, title, url, chunks: passages.length, redacted: removed };
}

/** Names a text by its content, so that one that is added again replaces itself. */
const contentKey = (content: string) =>
  `d-${createHash("sha256").update(content).digest("hex").slice(0, 24)}`;

/**
 * False when the stack has no document with that key.
 */
export const removeDocument = (db: Database, stackId: string, key: string): boolean =>
  db.run("DELETE FROM library_documents WHERE stack_id = ? AND key = ?", stackId, key) > 0;

/**
 * An empty url is left out of the result, and chunks is counted from the passages on each call.
 */
export const listDocuments = (db: Database, stackId: string) =>
  db
    .all<{ key: string; title: string; url: string; chunks: number }>(
      `SELECT key, title, url,
         (SELECT count(*) FROM library_passages p WHERE p.stack_id = d.stack_id AND p.key = d.key) AS chunks
       FROM library_documents d WHERE stack_id = ? ORDER BY title COLLATE NOCASE, added_at`,
      stackId,
    )
    .map(({ url, ...document }) => (url ? { ...document, url } : document));

/** The passages that hold most of the query's words, rare words counting more. Stacks of others are left out. */
export function searchPassages(
  db: Database,
  account: Account,
  stacks: readonly string[],
  query: string,
  limit: number,
) {
  const words = anyOfWords(query);
  if (!words) return [];
  // bm25 gives lower numbers to better matches, so ascending order puts the best first; a word in
  // the title weighs twice as much as one in the text. The stack ids arrive as one JSON text, and
  // an id is skipped silently unless its stack is in the account's tenant and either its own or
  // shared.
  const hits = db.all<{ title: string; stack: string; url: string; text: string }>(
    `SELECT d.title, i.name AS stack, d.url, p.text
     FROM library_words w
     JOIN library_passages p ON p.id = w.rowid
     JOIN library_documents d ON d.stack_id = p.stack_id AND d.key = p.key
     JOIN library_items i ON i.id = d.stack_id
     WHERE library_words MATCH ?1 AND i.tenant_id = ?2 AND (i.account_id = ?3 OR i.shared = 1)
       AND i.id IN (SELECT value FROM json_each(?4))
     ORDER BY bm25(library_words, 2.0, 1.0) LIMIT ?5`,
    words,
    account.tenantId,
    account.id,
    JSON.stringify(stacks),
    limit,
  );
  return hits.map((hit, index) => ({ n: index + 1, ...hit }));
}
