/** Finds the passages that may answer a question, only in what the reader may open at this moment. */
import { setTimeout } from "node:timers/promises";
import type { Target } from "../../src/lib/target.ts";
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { READABLE_CHANNELS } from "../rights/channels.ts";
import type { Reader } from "../rights/items.ts";
import type { Database } from "../shared/database.ts";
import { tellingWords, withSpaces } from "../shared/searchWords.ts";
import type { FoundRow } from "./queries.ts";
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

export interface Found {
  passages: Passage[];
  /** There are texts that haven't been read yet. */
  isPart: boolean;
}

/** After large uploads the newest texts are still being read; the others can be searched. */
const MOST_WAIT_MS = 8000;
const EMBEDDING_MS = 5000;
const MOST_WORDS = 64;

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
): Promise<Found> {
  const { db, models } = services;
  const isPart = await Promise.race([
    refreshIndex(services).then(() => false),
    setTimeout(MOST_WAIT_MS, true, { ref: false }),
  ]);
  const { server } = await models.current();
  const meaning = (await server.embed?.([question], AbortSignal.timeout(EMBEDDING_MS))) ?? null;
  if (meaning) void embedPassages(services, reader.tenantId, meaning.model).catch(() => {});

  const [vector] = meaning?.vectors ?? [];
  const lists = await services.search.find({
    tenantId: reader.tenantId,
    accountId: reader.id,
    readable: readableTexts(reader),
    words: topicOf(question).slice(0, MOST_WORDS),
    meaning: meaning && vector ? { model: meaning.model, vector } : null,
  });
  // Something may have been closed to the reader while the search went on.
  const open = mergeRanked(lists).filter((passage) => !isClosed(db, reader, passage));
  // A file that was uploaded twice says everything once.
  const passages = [...Map.groupBy(open, ({ text }) => text).values()].flatMap(([first]) => first ?? []);
  return { passages: passages.slice(0, most), isPart };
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
  const owner = db.get<{ tenant_id: string }>(kind.tenant, id)?.tenant_id;
  return owner === tenantId && !kind.mayRead(db, reader, id);
}

/** The reader as an account, to ask about single things. `account`: in whose name the search was made. */
export const accountOf = (account: Account, reader: Reader): Account =>
  reader === account ? account : { ...account, ...reader, role: "member" };

const toPassage = ({ id: _id, ...row }: FoundRow): Passage => ({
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

/** What stands high in several lists comes first. */
function mergeRanked(lists: FoundRow[][]): Passage[] {
  const scores = new Map<string, { row: FoundRow; score: number }>();
  for (const list of lists) {
    for (const [place, row] of list.entries()) {
      const score = (scores.get(row.id)?.score ?? 0) + 1 / (60 + place);
      scores.set(row.id, { row, score });
    }
  }
  return [...scores.values()].sort((a, b) => b.score - a.score).map(({ row }) => toPassage(row));
}
