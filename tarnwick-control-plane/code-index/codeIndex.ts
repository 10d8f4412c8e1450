import type { Database, Migrations } from "../shared/database.ts";
import { anyOfWords } from "../shared/searchWords.ts";

export const codeIndexMigrations: Migrations = {
  group: "code-index",
  steps: [
    `CREATE TABLE code_chunks (
       id INTEGER PRIMARY KEY,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       repo_id TEXT NOT NULL,
       path TEXT NOT NULL,
       chunk_idx INTEGER NOT NULL,
       content TEXT NOT NULL,
       content_hash TEXT NOT NULL,
       UNIQUE (account_id, repo_id, path, chunk_idx)
     );
     CREATE VIRTUAL TABLE code_words USING fts5 (path, words, content = '', contentless_delete = 1, tokenize = 'porter unicode61');`,
  ],
};

export interface CodeChunk {
  path: string;
  chunk_idx: number;
  content: string;
  content_hash: string;
}

/** "parseUserName" is found by "user" and by "name". */
const splitNames = (text: string) =>
  text
    .replace(/([a-z\d])([A-Z])/g, "$1 $2")
    .replace(/([A-Z]+)([A-Z][a-z])/g, "$1 $2")
    .replaceAll("_", " ");

export function storeChunks(
  db: Database,
  accountId: string,
  repoId: string,
  chunks: readonly CodeChunk[],
): void {
  db.transaction(() => {
    for (const { path, chunk_idx, content, content_hash } of chunks) {
      const row = db.get<{ id: number }>(
        `INSERT INTO code_chunks (account_id, repo_id, path, chunk_idx, content, content_hash)
         VALUES (?, ?, ?, ?, ?, ?)
         ON CONFLICT DO UPDATE SET content = excluded.content, content_hash = excluded.content_hash
         RETURNING id`,
        accountId,
        repoId,
        path,
        chunk_idx,
        content,
        content_hash,
      );
      db.run("DELETE FROM code_words WHERE rowid = ?", row?.id ?? 0);
      const words = `${content}\n${splitNames(content)}`;
      db.run(
        "INSERT INTO code_words (rowid, path, words) VALUES (?, ?, ?)",
        row?.id ?? 0,
        splitNames(path),
        words,
      );
    }
  });
}

export interface IndexedFile {
  path: string;
  /** By chunk. */
  hashes: string[];
}

/** What is in the index, so that whoever keeps it up to date sends only the rest. */
export function listFiles(db: Database, accountId: string, repoId: string): IndexedFile[] {
  const rows = db.all<{ path: string; hashes: string }>(
    `SELECT path, json_group_array(content_hash ORDER BY chunk_idx) AS hashes FROM code_chunks
     WHERE account_id = ? AND repo_id = ? GROUP BY path`,
    accountId,
    repoId,
  );
  return rows.map(({ path, hashes }) => ({ path, hashes: JSON.parse(hashes) as string[] }));
}

export interface FileEnd {
  path: string;
  /** 0 for a file that is gone. */
  chunks: number;
}

/** Forgets what lay beyond the present ends of files. */
export function cutFiles(db: Database, accountId: string, repoId: string, ends: readonly FileEnd[]): void {
  db.transaction(() => {
    for (const { path, chunks } of ends) {
      const gone = db.all<{ id: number }>(
        `DELETE FROM code_chunks WHERE account_id = ? AND repo_id = ? AND path = ? AND chunk_idx >= ? RETURNING id`,
        accountId,
        repoId,
        path,
        chunks,
      );
      for (const { id } of gone) db.run("DELETE FROM code_words WHERE rowid = ?", id);
    }
  });
}

/** The chunks that hold most of the query's words, rare words counting more. */
export function searchChunks(db: Database, accountId: string, repoId: string, query: string, limit: number) {
  const words = anyOfWords(`${query} ${splitNames(query)}`);
  if (!words) return [];
  return db.all<Pick<CodeChunk, "path" | "chunk_idx" | "content">>(
    `SELECT c.path, c.chunk_idx, c.content FROM code_words w JOIN code_chunks c ON c.id = w.rowid
     WHERE code_words MATCH ? AND c.account_id = ? AND c.repo_id = ?
     ORDER BY bm25(code_words, 3.0, 1.0) LIMIT ?`,
    words,
    accountId,
    repoId,
    limit,
  );
}
