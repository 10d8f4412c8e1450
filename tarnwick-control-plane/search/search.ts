/** Finds the passages that may answer a question, only in what the reader may open at this moment. */
import { setTimeout } from "node:timers/promises";
import type { Target } from "../../src/lib/target.ts";
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import type { Embeddings } from "../models/modelServer.ts";
import { READABLE_CHANNELS } from "../rights/channels.ts";
import type { Reader } from "../rights/items.ts";
import type { Database } from "../shared/database.ts";
import { anyOfWords, tellingWords, withSpaces } from "../shared/searchWords.ts";
import { SOURCES } from "./sources.ts";
import { embedPassages, refreshIndex } from "./textIndex.ts";

export interface FoundText {
  /** The kind of text: a key of `SOURCES`, or "messages". */
  source: string;
  source_id: string;
}

export interface Passage extends FoundText {
  title: string;
  text: string;
  module: string;
}

/** After large uploads the newest texts are still being read; the others can be searched. */
const MOST_WAIT_MS = 8000;
const EMBEDDING_MS = 5000;
const MOST_IN_LIST = 12;
/** What has nothing to do with the question is never quite unlike it. */
const LEAST_LIKENESS = 0.45;

/** Words of the asking, not of what is asked about. */
const ASKING =
  /\b(about|all|any|can|could|did|explain|find|give|have|latest|me|my|our|please|say|says|should|show|summari[sz]e|tell|there|us|was|were|will|would|you|your)\b/gi;

/** The words that say what a question is about. */
export const topicOf = (question: string): string[] =>
  tellingWords(withSpaces(question.replace(ASKING, " ")));

export async function findPassages(
  services: Services,
  reader: Reader,
  question: string,
  most: number,
): Promise<Passage[]> {
  const { db, models } = services;
  const refresh = refreshIndex(services, reader.tenantId);
  await Promise.race([refresh, setTimeout(MOST_WAIT_MS, undefined, { ref: false })]);
  const { server } = await models.current();
  const meaning = (await server.embed?.([question], AbortSignal.timeout(EMBEDDING_MS))) ?? null;
  if (meaning) void embedPassages(services, reader.tenantId, meaning.model).catch(() => {});

  // Nothing is waited for from here on: what was unshared just now isn't found.
  const words = anyOfWords(topicOf(question).join(" "));
  const lists = [
    words ? findByWords(db, reader, words) : [],
    words ? findMessages(db, reader, words) : [],
    meaning ? findByMeaning(db, reader, meaning) : [],
  ];
  return mergeRanked(lists).slice(0, most);
}

/** What to open to read it all. */
export const targetOf = (db: Database, { source, source_id: id }: FoundText): Target =>
  SOURCES[source]?.target(db, id) ?? { module: "spaces", kind: "message", id };

/** Whether the text was closed to the reader since it was found. What was deleted is nobody's secret. */
export function isClosed(db: Database, reader: Reader, { source, source_id: id }: FoundText): boolean {
  const { tenantId } = reader;
  const kind = SOURCES[source];
  if (!kind) {
    const sql = `SELECT 1 FROM spaces_messages WHERE id = ?3 AND deleted = 0 AND channel_id NOT IN ${READABLE_CHANNELS}`;
    return db.get(sql, tenantId, reader.id, Number(id)) !== undefined;
  }
  const { sql, values } = kind.readable(reader);
  return (
    db.get(`SELECT 1 FROM (${kind.list}) WHERE key = ?2`, tenantId, id) !== undefined &&
    db.get(`SELECT 1 WHERE ? IN (${sql})`, id, ...values) === undefined
  );
}

/** The reader as an account, to ask about single things. `account`: in whose name the search was made. */
export const accountOf = (account: Account, reader: Reader): Account =>
  reader === account ? account : { ...account, ...reader, role: "member" };

interface Row extends Omit<Passage, "module"> {
  id: string;
}
const toPassage = ({ id: _id, ...row }: Row): Passage => ({
  ...row,
  module: SOURCES[row.source]?.module ?? "spaces",
});

function readableTexts(reader: Reader) {
  const parts = Object.entries(SOURCES).map(([source, { readable }]) => ({ source, ...readable(reader) }));
  return {
    sql: `t.tenant_id = ? AND (${parts.map(({ sql }) => `(t.source = ? AND t.key IN (${sql}))`).join(" OR ")})`,
    values: [reader.tenantId, ...parts.flatMap(({ source, values }) => [source, ...values])],
  };
}
const FOUND = "'p' || p.id AS id, t.title, p.text, t.source, t.key AS source_id";

function findByWords(db: Database, reader: Reader, words: string): Row[] {
  const { sql, values } = readableTexts(reader);
  return db.all<Row>(
    `SELECT ${FOUND} FROM varo_words w JOIN varo_passages p ON p.id = w.rowid JOIN varo_texts t ON t.id = p.text_id
     WHERE varo_words MATCH ? AND ${sql} ORDER BY bm25(varo_words, 2.0, 1.0) LIMIT ${MOST_IN_LIST}`,
    words,
    ...values,
  );
}

function findByMeaning(db: Database, reader: Reader, { model, vectors: [asked] }: Embeddings): Row[] {
  if (!asked) return [];
  const { sql, values } = readableTexts(reader);
  const rows = db.all<Row & { vector: Uint8Array }>(
    `SELECT ${FOUND}, p.vector FROM varo_passages p JOIN varo_texts t ON t.id = p.text_id WHERE p.model = ? AND ${sql}`,
    model,
    ...values,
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
const findMessages = (db: Database, { tenantId, id }: Reader, words: string): Row[] =>
  db.all<Row>(
    `SELECT 'm' || m.id AS id, m.body AS text, 'messages' AS source, m.id || '' AS source_id,
       coalesce(a.name, m.author_name) || CASE c.name WHEN '' THEN ' in a direct message' ELSE ' in #' || c.name END AS title
     FROM spaces_words w JOIN spaces_messages m ON m.id = w.rowid JOIN spaces_channels c ON c.id = m.channel_id
     LEFT JOIN accounts a ON a.id = m.author_id
     WHERE spaces_words MATCH ?3 AND m.channel_id IN ${READABLE_CHANNELS}
       AND m.deleted = 0 AND m.author_kind = 'user' AND m.body NOT LIKE '%@varo%'
     ORDER BY bm25(spaces_words) LIMIT ${MOST_IN_LIST / 2}`,
    tenantId,
    id,
    words,
  );

/** What stands high in several lists comes first. */
function mergeRanked(lists: Row[][]): Passage[] {
  const scores = new Map<string, { row: Row; score: number }>();
  for (const list of lists) {
    for (const [place, row] of list.entries()) {
      const score = (scores.get(row.id)?.score ?? 0) + 1 / (60 + place);
      scores.set(row.id, { row, score });
    }
  }
  return [...scores.values()].sort((a, b) => b.score - a.score).map(({ row }) => toPassage(row));
}
