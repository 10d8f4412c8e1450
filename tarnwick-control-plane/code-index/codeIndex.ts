import { classifyChangedFile } from "../../src/lib/changeCategory.ts";
import { extractSymbols } from "../../src/lib/codeSymbols.ts";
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
    // Whoever fills the index asks first what it holds, and sends everything again.
    `DELETE FROM code_chunks;
     DROP TABLE code_words;
     CREATE VIRTUAL TABLE code_words USING fts5 (path, definitions, words, content = '', contentless_delete = 1, tokenize = 'porter unicode61');`,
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

const COMMENT = /^\s*(?:\/\/|\/?\*|#)/;

/** The names that a chunk defines, with what is said above them. */
function definitionsIn(path: string, content: string): string {
  const lines = content.split("\n");
  const texts = extractSymbols({ path, content }).map(({ name, lineNo }) => {
    let first = lineNo - 1;
    while (COMMENT.test(lines[first - 1] ?? "")) first--;
    return [name, ...lines.slice(first, lineNo - 1)].join("\n");
  });
  return splitNames(texts.join("\n"));
}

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
        "INSERT INTO code_words (rowid, path, definitions, words) VALUES (?, ?, ?, ?)",
        row?.id ?? 0,
        splitNames(path),
        definitionsIn(path, content),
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

type Hit = Pick<CodeChunk, "path" | "chunk_idx" | "content">;

const CANDIDATES = 60;
/** Tests use what the question is about. */
const TEST_WEIGHT = 0.6;
/** Where a word stands says how much it tells: in a name or the comment above it, or anywhere. */
const SEARCHES = [
  { columns: "{path definitions} : ", weight: 1 },
  { columns: "", weight: 0.5 },
];

/** The chunks that define what the question asks for, then those that hold most of its words; rare words count more. */
export function searchChunks(
  db: Database,
  accountId: string,
  repoId: string,
  query: string,
  limit: number,
): Hit[] {
  const words = anyOfWords(`${query} ${splitNames(query)}`);
  if (!words) return [];
  const scores = new Map<number, number>();
  for (const { columns, weight } of SEARCHES) {
    const found = db.all<{ id: number; path: string; score: number }>(
      `SELECT c.id, c.path, -bm25(code_words) AS score FROM code_words w JOIN code_chunks c ON c.id = w.rowid
       WHERE code_words MATCH ? AND c.account_id = ? AND c.repo_id = ?
       ORDER BY score DESC LIMIT ?`,
      `${columns}(${words})`,
      accountId,
      repoId,
      Math.max(CANDIDATES, limit),
    );
    for (const { id, path, score } of found) {
      const share = classifyChangedFile(path) === "tests" ? TEST_WEIGHT : 1;
      scores.set(id, (scores.get(id) ?? 0) + score * weight * share);
    }
  }
  const best = [...scores].sort(([, a], [, b]) => b - a).slice(0, limit);
  return best.flatMap(([id]) =>
    db.all<Hit>("SELECT path, chunk_idx, content FROM code_chunks WHERE id = ?", id),
  );
}
