/** The searches themselves. They run beside the server's own work, and know what the reader may open by a query. */
import type { SQLInputValue } from "node:sqlite";
import { READABLE_CHANNELS } from "../rights/channels.ts";
import type { Database } from "../shared/database.ts";

export interface Wanted {
  tenantId: string;
  accountId: string;
  /** A condition for texts that the reader may open. */
  readable: { sql: string; values: SQLInputValue[] };
  /** As the word index takes them; null for none. */
  words: string | null;
  /** What the question means, and by which model. */
  meaning: { model: string; vector: Float32Array } | null;
}

export interface FoundRow {
  id: string;
  source: string;
  source_id: string;
  title: string;
  text: string;
}

const MOST_IN_LIST = 12;
/** What has nothing to do with the question is never quite unlike it. */
const LEAST_LIKENESS = 0.45;

type Reading = Pick<Database, "all">;

/** One list for each way of searching, the best first. */
export const findLists = (db: Reading, wanted: Wanted): FoundRow[][] => {
  const { words, meaning } = wanted;
  return [
    words ? findByWords(db, wanted, words) : [],
    words ? findMessages(db, wanted, words) : [],
    meaning ? findByMeaning(db, wanted, meaning) : [],
  ];
};

const FOUND = "'p' || p.id AS id, t.title, p.text, t.source, t.key AS source_id";

function findByWords(db: Reading, { readable }: Wanted, words: string): FoundRow[] {
  return db.all<FoundRow>(
    `SELECT ${FOUND} FROM varo_words w JOIN varo_passages p ON p.id = w.rowid JOIN varo_texts t ON t.id = p.text_id
     WHERE varo_words MATCH ? AND ${readable.sql} ORDER BY bm25(varo_words, 2.0, 1.0) LIMIT ${MOST_IN_LIST}`,
    words,
    ...readable.values,
  );
}

function findByMeaning(
  db: Reading,
  { readable }: Wanted,
  { model, vector: asked }: NonNullable<Wanted["meaning"]>,
): FoundRow[] {
  const rows = db.all<FoundRow & { vector: Uint8Array }>(
    `SELECT ${FOUND}, p.vector FROM varo_passages p JOIN varo_texts t ON t.id = p.text_id
     WHERE p.model = ? AND ${readable.sql}`,
    model,
    ...readable.values,
  );
  return rows
    .map(({ vector, ...row }) => ({ row, likeness: likenessOf(asked, vector) }))
    .filter(({ likeness }) => likeness >= LEAST_LIKENESS)
    .sort((a, b) => b.likeness - a.likeness)
    .slice(0, MOST_IN_LIST)
    .map(({ row }) => row);
}

function likenessOf(asked: Float32Array, stored: Uint8Array): number {
  const vector = new Float32Array(stored.slice().buffer);
  return vector.length === asked.length
    ? asked.reduce((sum, value, index) => sum + value * (vector[index] ?? 0), 0)
    : 0;
}

/** What people said to each other. Questions to VARO and its answers would only find themselves. */
const findMessages = (db: Reading, { tenantId, accountId }: Wanted, words: string): FoundRow[] =>
  db.all<FoundRow>(
    `SELECT 'm' || m.id AS id, m.body AS text, 'messages' AS source, m.id || '' AS source_id,
       coalesce(a.name, m.author_name) || CASE c.name WHEN '' THEN ' in a direct message' ELSE ' in #' || c.name END AS title
     FROM spaces_words w JOIN spaces_messages m ON m.id = w.rowid JOIN spaces_channels c ON c.id = m.channel_id
     LEFT JOIN accounts a ON a.id = m.author_id
     WHERE spaces_words MATCH ?3 AND m.channel_id IN ${READABLE_CHANNELS}
       AND m.deleted = 0 AND m.author_kind = 'user' AND m.body NOT LIKE '%@varo%'
     ORDER BY bm25(spaces_words) LIMIT ${MOST_IN_LIST / 2}`,
    tenantId,
    accountId,
    words,
  );
