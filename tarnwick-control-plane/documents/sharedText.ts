/**
 * The text of a document. Each person's editor sends what it changed as a binary update, and updates give the same
 * text in whatever order they are merged. The control plane merges them itself: what a client believes the text to be
 * lacks the words that others are just writing.
 */
import * as Y from "yjs";
import type { Database } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";

/** More are folded into the state, so that a document with a long history opens at once. */
const FOLD_AFTER = 200;
/** Updates that stay when they are folded, for those who have the document open and are a little behind. */
const KEPT = 1000;
const MOST_OPEN = 20;

interface OpenText {
  doc: Y.Doc;
  seq: number;
}

interface StoredUpdate {
  seq: number;
  data: Uint8Array;
}

/** Merged texts in memory, the one in use last at the end. */
const openTexts = new WeakMap<Database, Map<string, OpenText>>();

function textsOf(db: Database): Map<string, OpenText> {
  const texts = openTexts.get(db) ?? new Map<string, OpenText>();
  openTexts.set(db, texts);
  return texts;
}

const positionOf = (db: Database, id: string) =>
  db.get<{ seq: number; state_seq: number }>("SELECT seq, state_seq FROM documents WHERE id = ?", id) ?? {
    seq: 0,
    state_seq: 0,
  };

const listUpdates = (db: Database, id: string, after: number) =>
  db.all<StoredUpdate>(
    "SELECT seq, data FROM document_updates WHERE document_id = ? AND seq > ? ORDER BY seq",
    id,
    after,
  );

const readState = (db: Database, id: string) =>
  db.get<{ state: Uint8Array | null }>("SELECT state FROM documents WHERE id = ?", id)?.state ?? null;

function openText(db: Database, id: string): OpenText {
  const texts = textsOf(db);
  const { seq, state_seq } = positionOf(db, id);
  let text = texts.get(id);
  // Another process may have gone on with it, as while the application is started again; or it holds what couldn't be
  // stored.
  if (!text || text.seq < state_seq || text.seq > seq) {
    text = { doc: new Y.Doc(), seq: state_seq };
    const state = readState(db, id);
    if (state) Y.applyUpdate(text.doc, state);
  }
  if (text.seq < seq) {
    const { doc } = text;
    const missing = listUpdates(db, id, text.seq);
    doc.transact(() => {
      for (const { data } of missing) Y.applyUpdate(doc, data);
    });
    text.seq = seq;
  }
  texts.delete(id);
  texts.set(id, text);
  const [oldest] = texts.keys();
  if (texts.size > MOST_OPEN && oldest) texts.delete(oldest);
  return text;
}

/** The text that everybody has once all updates have arrived. */
export const readText = (db: Database, id: string): string => openText(db, id).doc.getText("body").toString();

export function addUpdate(db: Database, id: string, update: Uint8Array): void {
  const text = openText(db, id);
  try {
    Y.applyUpdate(text.doc, update);
  } catch {
    // Stored, it would keep everybody from opening the document.
    textsOf(db).delete(id);
    throw failure(422, "This change of the document can't be read.");
  }
  const seq = ++text.seq;
  db.transaction(() => {
    db.run("INSERT INTO document_updates VALUES (?, ?, ?)", id, seq, update);
    db.run("UPDATE documents SET seq = ?, updated_at = ? WHERE id = ?", seq, new Date().toISOString(), id);
  });
  if (seq - positionOf(db, id).state_seq >= FOLD_AFTER) foldUpdates(db, id);
}

/** Makes one state of all updates so far. */
export function foldUpdates(db: Database, id: string): void {
  const { doc, seq } = openText(db, id);
  if (seq === positionOf(db, id).state_seq) return;
  const state = Y.encodeStateAsUpdate(doc);
  db.transaction(() => {
    db.run("UPDATE documents SET state = ?, state_seq = ? WHERE id = ?", state, seq, id);
    db.run("DELETE FROM document_updates WHERE document_id = ? AND seq <= ?", id, seq - KEPT);
  });
}

const toBase64 = (bytes: Uint8Array) => Buffer.from(bytes).toString("base64");
const encodeUpdates = (updates: StoredUpdate[]) =>
  updates.map(({ seq, data }) => ({ seq, update: toBase64(data) }));

/** All that somebody needs who opens the document. */
export function readWhole(db: Database, id: string) {
  const { state_seq } = positionOf(db, id);
  const state = readState(db, id);
  return {
    state: state && toBase64(state),
    state_seq,
    updates: encodeUpdates(listUpdates(db, id, state_seq)),
  };
}

/** What has come since; for somebody who was away for too long, everything with `reset`. */
export function readSince(db: Database, id: string, after: number) {
  const { seq, state_seq } = positionOf(db, id);
  const updates = after < seq ? listUpdates(db, id, after) : [];
  const isGone = after < state_seq && updates[0]?.seq !== after + 1;
  return isGone
    ? { reset: true as const, ...readWhole(db, id) }
    : { state_seq, updates: encodeUpdates(updates) };
}
