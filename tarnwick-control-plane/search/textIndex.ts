/** The texts of the workspaces in passages, with their words and, where a model gives them, their meanings. */
import { setImmediate } from "node:timers/promises";
import { splitIntoPassages } from "../chat-library/passages.ts";
import type { Services } from "../group.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { withSpaces } from "../shared/searchWords.ts";
import { SOURCES } from "./sources.ts";

export const indexMigrations: Migrations = {
  group: "varo-index",
  steps: [
    `CREATE TABLE varo_texts (
       id INTEGER PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       source TEXT NOT NULL,
       key TEXT NOT NULL,
       title TEXT NOT NULL,
       stamp TEXT NOT NULL,
       UNIQUE (tenant_id, source, key)
     );
     CREATE TABLE varo_passages (
       id INTEGER PRIMARY KEY,
       text_id INTEGER NOT NULL REFERENCES varo_texts (id) ON DELETE CASCADE,
       text TEXT NOT NULL,
       vector BLOB,
       -- That made the vector
       model TEXT
     );
     CREATE INDEX varo_passages_by_text ON varo_passages (text_id);
     CREATE VIRTUAL TABLE varo_words USING fts5 (title, text, content = '', contentless_delete = 1, tokenize = 'porter unicode61');
     CREATE TRIGGER varo_passage_removed AFTER DELETE ON varo_passages BEGIN
       DELETE FROM varo_words WHERE rowid = old.id;
     END;`,
    // What was written since it was read. A text that changes while it is read gets a new number, and is read again.
    `CREATE TABLE varo_stale (
       id INTEGER PRIMARY KEY AUTOINCREMENT,
       source TEXT NOT NULL,
       key TEXT NOT NULL,
       UNIQUE (source, key)
     );
     INSERT INTO varo_stale (source, key) SELECT source, key FROM varo_texts
       UNION SELECT 'drive', id FROM items
       UNION SELECT 'issues', id FROM it_issues
       UNION SELECT 'articles', id FROM it_articles;
     ALTER TABLE varo_texts DROP COLUMN stamp;
     CREATE INDEX varo_texts_by_key ON varo_texts (source, key);`,
  ],
};

/**
 * Notes each change of a text in the transaction that makes it, whoever does. At each start: a table that was made
 * anew has lost its triggers.
 */
export function followTexts(db: Database): void {
  for (const [source, { changes }] of Object.entries(SOURCES))
    for (const { of: table, when, keys } of changes) {
      const name = `varo_stale_${table}_${when.split(" ")[0]}`.toLowerCase();
      const trigger = `CREATE TRIGGER ${name} AFTER ${when} ON ${table} BEGIN
        DELETE FROM varo_stale WHERE source = '${source}' AND key IN (${keys});
        INSERT INTO varo_stale (source, key) SELECT '${source}', * FROM (${keys});
      END`;
      // Most starts find all as it was, and write nothing.
      if (db.get("SELECT 1 FROM sqlite_master WHERE type = 'trigger' AND sql = ?", trigger)) continue;
      db.run(`DROP TRIGGER IF EXISTS ${name}`);
      db.run(trigger);
    }
}

const refreshes = new WeakMap<Services, Promise<void>>();

/** Reads what was written since the last time. What is written later waits for what is read now. */
export function refreshIndex(services: Services): Promise<void> {
  const next = (refreshes.get(services) ?? Promise.resolve())
    .then(() => readStale(services))
    .catch((error: unknown) => console.warn("The search index could not be brought up to date:", error));
  refreshes.set(services, next);
  return next;
}

interface Stale {
  id: number;
  source: string;
  key: string;
}
interface Read extends Stale {
  /** Null: it is gone, or there is nothing to read in it. */
  content: { tenantId: string; title: string; text: string } | null;
}

const TEXTS_AT_ONCE = 20;
/** All others wait while something is kept; and each time has its price. */
const KEEPING_MS = 10;

async function readStale(services: Services): Promise<void> {
  const { db } = services;
  for (;;) {
    const stale = db.all<Stale>(`SELECT id, source, key FROM varo_stale ORDER BY id LIMIT ${TEXTS_AT_ONCE}`);
    if (stale.length === 0) return;
    const read: Read[] = [];
    for (const one of stale) {
      const content = await readOne(services, one).catch((error: unknown) => {
        // It must not keep all others from being found.
        console.warn(`The text ${one.source} ${one.key} can't be searched:`, error);
        return null;
      });
      read.push({ ...one, content });
      // Thousands may come at once, and other requests wait.
      await setImmediate();
    }
    const steps = read.values().flatMap((one) => keep(db, one));
    for (let isDone = false; !isDone; await setImmediate())
      isDone = db.transaction(() => {
        const end = performance.now() + KEEPING_MS;
        while (performance.now() < end) if (steps.next().done) return true;
        return false;
      });
  }
}

async function readOne(services: Services, { source, key }: Stale): Promise<Read["content"]> {
  const kind = SOURCES[source];
  const tenantId = kind && services.db.get<{ tenant_id: string }>(kind.tenant, key)?.tenant_id;
  const found = tenantId && (await kind.read(services, key));
  return found ? { ...found, tenantId } : null;
}

/** In short steps, as a large file has thousands of passages. It counts as read after the last one. */
function* keep(db: Database, { id, source, key, content }: Read): Generator<void> {
  const before = db.get<{ id: number; title: string }>(
    "SELECT id, title FROM varo_texts WHERE source = ? AND key = ?",
    source,
    key,
  );
  const passages = content ? splitIntoPassages(content.text) : [];
  const kept = db.all<{ id: number }>(
    "SELECT id FROM varo_passages WHERE text_id = ? ORDER BY id",
    before?.id ?? 0,
  );
  const isKept = (at: number) =>
    db.get("SELECT 1 FROM varo_passages WHERE id = ? AND text = ?", kept[at]?.id ?? 0, passages[at] ?? "") !==
    undefined;
  // A model has read these: what says the same stays.
  let isSame = before?.title === content?.title && kept.length === passages.length;
  for (let at = 0; isSame && at < kept.length; at++) {
    isSame = isKept(at);
    yield;
  }
  if (before && !isSame) {
    for (const passage of kept) yield void db.run("DELETE FROM varo_passages WHERE id = ?", passage.id);
    db.run("DELETE FROM varo_texts WHERE id = ?", before.id);
  }
  if (content && !isSame) {
    const { tenantId, title } = content;
    const text = db.get<{ id: number }>(
      "INSERT INTO varo_texts (tenant_id, source, key, title) VALUES (?, ?, ?, ?) RETURNING id",
      tenantId,
      source,
      key,
      title,
    );
    for (const passage of passages) yield addPassage(db, text?.id ?? 0, title, passage);
  }
  yield void db.run("DELETE FROM varo_stale WHERE id = ?", id);
}

function addPassage(db: Database, textId: number, title: string, passage: string): void {
  const added = db.get<{ id: number }>(
    "INSERT INTO varo_passages (text_id, text) VALUES (?, ?) RETURNING id",
    textId,
    passage,
  );
  db.run(
    "INSERT INTO varo_words (rowid, title, text) VALUES (?, ?, ?)",
    added?.id ?? 0,
    withSpaces(title),
    withSpaces(passage),
  );
}

const AT_ONCE = 32;
const EMBEDDING_MS = 60_000;
const embedding = new WeakMap<Services, Set<string>>();

/** Lets the model read what it hasn't read yet. Nobody waits for this: until then, words find the passages. */
export async function embedPassages(services: Services, tenantId: string, model: string): Promise<void> {
  const { db, models } = services;
  const busy = embedding.get(services) ?? new Set<string>();
  embedding.set(services, busy);
  if (busy.has(tenantId)) return;
  busy.add(tenantId);
  try {
    for (;;) {
      const passages = db.all<{ id: number; title: string; text: string }>(
        `SELECT p.id, t.title, p.text FROM varo_passages p JOIN varo_texts t ON t.id = p.text_id
         WHERE t.tenant_id = ? AND p.model IS NOT ? LIMIT ${AT_ONCE}`,
        tenantId,
        model,
      );
      if (passages.length === 0) return;
      const { server } = await models.current();
      const texts = passages.map(({ title, text }) => `${title}\n${text}`);
      const found = await server.embed?.(texts, AbortSignal.timeout(EMBEDDING_MS));
      if (found?.model !== model) return;
      db.transaction(() => {
        for (const [index, { id }] of passages.entries()) {
          const vector = new Uint8Array(found.vectors[index]?.buffer ?? new ArrayBuffer(0));
          db.run("UPDATE varo_passages SET vector = ?, model = ? WHERE id = ?", vector, model, id);
        }
      });
    }
  } finally {
    busy.delete(tenantId);
  }
}
