/** The searches themselves. They run beside the server's own work, and know what the reader may open by a query. */
import type { SQLInputValue } from "node:sqlite";
import { READABLE_CHANNELS } from "../rights/channels.ts";
import type { Database } from "../shared/database.ts";

export interface Wanted {
  tenantId: string;
  accountId: string;
  /** A condition for texts that the reader may open. */
  readable: { sql: string; values: SQLInputValue[] };
  words: string[];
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

export interface WantedMessages {
  tenantId: string;
  accountId: string;
  /** As the word index takes them. */
  words: string;
  most: number;
}

type Reading = Pick<Database, "all">;

/** One list for each way of searching, the best first. */
export const findLists = (db: Reading, wanted: Wanted): FoundRow[][] => {
  const { words, meaning } = wanted;
  return [
    words.length > 0 ? findByWords(db, wanted) : [],
    words.length > 0 ? findMessages(db, wanted) : [],
    meaning ? findByMeaning(db, wanted, meaning) : [],
  ];
};

const MOST_RANKED = 2000;

/**
 * What holds any of the words, with its rank. Of a word that stands everywhere, only the newest texts count: it says
 * little, and to rank a million takes seconds. `first`: the number of the query's first value for this.
 */
function rankByWords(index: string, rank: string, words: readonly string[], first: number) {
  const newest = words.map(
    (
      _,
      at,
    ) => `SELECT * FROM (SELECT rowid AS id, ${rank} AS rank FROM ${index} WHERE ${index} MATCH ?${first + at}
      ORDER BY rowid DESC LIMIT ${MOST_RANKED})`,
  );
  return {
    sql: `(SELECT id, sum(rank) AS rank FROM (${newest.join(" UNION ALL ")}) GROUP BY id)`,
    values: words.map((word) => `"${word}"`),
  };
}

const FOUND = "'p' || p.id AS id, t.title, p.text, t.source, t.key AS source_id";

function findByWords(db: Reading, { readable, words }: Wanted): FoundRow[] {
  const ranked = rankByWords("varo_words", "bm25(varo_words, 2.0, 1.0)", words, 1);
  return db.all<FoundRow>(
    `SELECT ${FOUND} FROM ${ranked.sql} w JOIN varo_passages p ON p.id = w.id JOIN varo_texts t ON t.id = p.text_id
     WHERE ${readable.sql} ORDER BY w.rank LIMIT ${MOST_IN_LIST}`,
    ...ranked.values,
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
function findMessages(db: Reading, { tenantId, accountId, words }: Wanted): FoundRow[] {
  const ranked = rankByWords("spaces_words", "bm25(spaces_words)", words, 3);
  return db.all<FoundRow>(
    `SELECT 'm' || m.id AS id, m.body AS text, 'messages' AS source, m.id || '' AS source_id,
       coalesce(a.name, m.author_name) || CASE c.name WHEN '' THEN ' in a direct message' ELSE ' in #' || c.name END AS title
     FROM ${ranked.sql} w JOIN spaces_messages m ON m.id = w.id JOIN spaces_channels c ON c.id = m.channel_id
     LEFT JOIN accounts a ON a.id = m.author_id
     WHERE m.channel_id IN ${READABLE_CHANNELS}
       AND m.deleted = 0 AND m.author_kind = 'user' AND m.body NOT LIKE '%@varo%'
     ORDER BY w.rank LIMIT ${MOST_IN_LIST / 2}`,
    tenantId,
    accountId,
    ...ranked.values,
  );
}

/** The ids of the newest messages with these words, in the conversations that the reader may open. */
export const findNewest = (db: Reading, { tenantId, accountId, words, most }: WantedMessages): number[] =>
  db
    .all<{ id: number }>(
      // The word index gives the newest first: it is read no further than needed.
      `SELECT w.rowid AS id FROM spaces_words w CROSS JOIN spaces_messages m ON m.id = w.rowid
       WHERE spaces_words MATCH ?3 AND m.channel_id IN ${READABLE_CHANNELS} ORDER BY w.rowid DESC LIMIT ?4`,
      tenantId,
      accountId,
      words,
      most,
    )
    .map(({ id }) => id);
