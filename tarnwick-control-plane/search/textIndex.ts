/** The texts of the workspaces in passages, with their words and, where a model gives them, their meanings. */
import { setImmediate } from "node:timers/promises";
import { splitIntoPassages } from "../chat-library/passages.ts";
import type { Services } from "../group.ts";
import type { Migrations } from "../shared/database.ts";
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
  ],
};

const refreshes = new WeakMap<Services, Map<string, Promise<void>>>();

/** Takes over what has changed since the last time. What is read later waits for what is read now. */
export function refreshIndex(services: Services, tenantId: string): Promise<void> {
  const running = refreshes.get(services) ?? new Map<string, Promise<void>>();
  refreshes.set(services, running);
  const next = (running.get(tenantId) ?? Promise.resolve())
    .then(() => readChanges(services, tenantId))
    .catch((error: unknown) => console.warn("The search index could not be brought up to date:", error));
  running.set(tenantId, next);
  return next;
}

async function readChanges(services: Services, tenantId: string): Promise<void> {
  const { db } = services;
  for (const [source, { list, read }] of Object.entries(SOURCES)) {
    db.run(
      `DELETE FROM varo_texts WHERE tenant_id = ?1 AND source = ?2 AND key NOT IN (SELECT key FROM (${list}))`,
      tenantId,
      source,
    );
    const changed = db.all<{ key: string; stamp: string }>(
      `SELECT n.key, n.stamp FROM (${list}) n
       LEFT JOIN varo_texts t ON t.tenant_id = ?1 AND t.source = ?2 AND t.key = n.key
       WHERE t.stamp IS NOT n.stamp`,
      tenantId,
      source,
    );
    for (const { key, stamp } of changed) {
      const found = await read(services, key);
      // Thousands may come at once, and other requests wait.
      await setImmediate();
      const { title = "", text = "" } = found ?? {};
      db.transaction(() => {
        db.run(
          "DELETE FROM varo_texts WHERE tenant_id = ? AND source = ? AND key = ?",
          tenantId,
          source,
          key,
        );
        const added = db.get<{ id: number }>(
          "INSERT INTO varo_texts (tenant_id, source, key, title, stamp) VALUES (?, ?, ?, ?, ?) RETURNING id",
          tenantId,
          source,
          key,
          title,
          stamp,
        );
        for (const passage of splitIntoPassages(text)) {
          const { id = 0 } =
            db.get<{ id: number }>(
              "INSERT INTO varo_passages (text_id, text) VALUES (?, ?) RETURNING id",
              added?.id ?? 0,
              passage,
            ) ?? {};
          db.run(
            "INSERT INTO varo_words (rowid, title, text) VALUES (?, ?, ?)",
            id,
            withSpaces(title),
            withSpaces(passage),
          );
        }
      });
    }
  }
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
