/** The searches themselves. They run beside the server's own work, and know what the reader may open by a query. */
import type { SQLInputValue } from "node:sqlite";
import { withoutAccents } from "../../src/lib/withoutAccents.ts";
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
  /** The searched words in the form that the word index takes. */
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

/** Nearly always, the reader may open enough of so many. */
const FIRST_RANKED = 2000;

/**
 * The best of all that hold any of the words, however old: the one text with all of them may be from last year.
 * `findOpen` answers at most so many of these ids that the reader may open, in their order.
 */
function findRanked(
  db: Reading,
  { index, rank, words, most }: { index: string; rank: string; words: readonly string[]; most: number },
  findOpen: (ids: string) => FoundRow[],
): FoundRow[] {
  const find = (ranked: number) => {
    const rows = db.all<{ id: number }>(
      `SELECT rowid AS id FROM ${index} WHERE ${index} MATCH ? ORDER BY ${rank} LIMIT ?`,
      words.map((word) => `"${word}"`).join(" OR "),
      ranked,
    );
    return findOpen(JSON.stringify(rows.map(({ id }) => id)));
  };
  const first = find(FIRST_RANKED);
  return first.length < most ? find(-1) : first;
}

/** Of these passages the first that the reader may open. */
const openPassages = (db: Reading, { readable }: Wanted, ids: string): FoundRow[] =>
  db.all<FoundRow>(
    `SELECT 'p' || p.id AS id, t.title, p.text, t.source, t.key AS source_id
     FROM json_each(?) w JOIN varo_passages p ON p.id = w.value JOIN varo_texts t ON t.id = p.text_id
     WHERE ${readable.sql} ORDER BY w.key LIMIT ${MOST_IN_LIST}`,
    ids,
    ...readable.values,
  );

const findByWords = (db: Reading, wanted: Wanted): FoundRow[] =>
  findRanked(
    db,
    {
      index: "varo_words",
      rank: "bm25(varo_words, 2.0, 1.0)",
      words: wanted.words,
      most: MOST_IN_LIST,
    },
    (ids) => openPassages(db, wanted, ids),
  );

/** All vectors of a large company are gigabytes. */
const VECTORS_AT_ONCE = 500;

function findByMeaning(
  db: Reading,
  wanted: Wanted,
  { model, vector: asked }: NonNullable<Wanted["meaning"]>,
): FoundRow[] {
  const alike: { id: number; likeness: number }[] = [];
  for (let last: number | undefined = 0; last !== undefined; ) {
    const rows: { id: number; vector: Uint8Array }[] = db.all(
      `SELECT p.id, p.vector FROM varo_passages p CROSS JOIN varo_texts t ON t.id = p.text_id
       WHERE p.id > ? AND p.model = ? AND t.tenant_id = ? ORDER BY p.id LIMIT ${VECTORS_AT_ONCE}`,
      last,
      model,
      wanted.tenantId,
    );
    for (const { id, vector } of rows) {
      const likeness = likenessOf(asked, vector);
      if (likeness >= LEAST_LIKENESS) alike.push({ id, likeness });
    }
    last = rows.at(-1)?.id;
  }
  alike.sort((a, b) => b.likeness - a.likeness);
  return openPassages(db, wanted, JSON.stringify(alike.map(({ id }) => id)));
}

function likenessOf(asked: Float32Array, stored: Uint8Array): number {
  if (stored.byteLength !== asked.byteLength) return 0;
  const vector = new Float32Array(stored.buffer, stored.byteOffset, asked.length);
  let sum = 0;
  for (let at = 0; at < asked.length; at++) sum += (asked[at] ?? 0) * (vector[at] ?? 0);
  return sum;
}

/** What people said to each other. Questions to VARO and its answers would only find themselves. */
function findMessages(db: Reading, { tenantId, accountId, words }: Wanted): FoundRow[] {
  const most = MOST_IN_LIST / 2;
  const folded = words.map(withoutAccents);
  return findRanked(db, { index: "spaces_words", rank: "bm25(spaces_words)", words: folded, most }, (ids) =>
    db.all<FoundRow>(
      `SELECT 'm' || m.id AS id, m.body AS text, 'messages' AS source, m.id || '' AS source_id,
         coalesce(a.name, m.author_name) || CASE c.name WHEN '' THEN ' in a direct message' ELSE ' in #' || c.name END AS title
       FROM json_each(?3) w JOIN spaces_messages m ON m.id = w.value JOIN spaces_channels c ON c.id = m.channel_id
       LEFT JOIN accounts a ON a.id = m.author_id
       WHERE m.channel_id IN ${READABLE_CHANNELS}
         AND m.deleted = 0 AND m.author_kind = 'user' AND m.body NOT LIKE '%@varo%'
       ORDER BY w.key LIMIT ${most}`,
      tenantId,
      accountId,
      ids,
    ),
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
