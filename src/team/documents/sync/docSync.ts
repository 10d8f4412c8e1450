import * as Y from "yjs";
import { decodeBase64, encodeBase64 } from "../../../lib/base64.ts";
import { type DocNews, type DocRecord, type DocUpdate, docPath, docsRequest } from "../client.ts";
import { type KeptChanges, keepChanges } from "./keptChanges.ts";

/** More updates than this are folded into the stored state. */
export const DOC_COMPACT_AFTER = 200;

/** Where a change comes from: everything but "remote" was made here and is sent. */
export const LOCAL = "local";
const REMOTE = "remote";

const PATIENCE_MS = 60_000;
/** Whoever writes while no answer comes must not lose more than this when the window is killed. */
const KEEP_MS = 500;

/**
 * One open document. Everybody's copy takes all changes in any order and ends with the same text, so this one only
 * has to send what was written here and to fetch what others wrote, again and again until both arrive.
 */
export class DocSync {
  readonly id: string;
  readonly doc = new Y.Doc();
  readonly text = this.doc.getText("body");
  /** Null until the document was opened. */
  meta: DocRecord | null = null;
  seq = 0;
  stateSeq = 0;
  /** Null once everything works again. */
  onError: (error: unknown) => void = () => {};
  /** Others have changed the text, the title or what this person may do. */
  onRemote: () => void = () => {};

  readonly #pending: Uint8Array[] = [];
  #sending: Promise<boolean> | null = null;
  #polling = false;
  #timer: ReturnType<typeof setInterval> | undefined;
  #keeping: ReturnType<typeof setTimeout> | undefined;
  #closed = false;
  readonly #kept: KeptChanges;
  readonly #failures: { send?: unknown; poll?: unknown } = {};

  constructor(id: string) {
    this.id = id;
    this.#kept = keepChanges(id);
    this.doc.on("update", (update: Uint8Array, origin: unknown) => {
      if (origin === REMOTE || this.#closed) return;
      this.#pending.push(update);
      this.#keeping ??= setTimeout(this.#keepUnsent, KEEP_MS);
      void this.flush();
    });
  }

  async open(intervalMs = 1500): Promise<void> {
    this.meta = await docsRequest<DocRecord>(docPath(this.id), inTime());
    const { state, state_seq = 0, updates = [], access } = this.meta;
    this.#load(state, state_seq, updates);
    if (this.#closed) return;
    if (access !== "viewer") {
      const kept = await this.#kept.take();
      if (this.#closed) return;
      for (const update of kept) Y.applyUpdate(this.doc, update, "kept");
      void this.flush();
    }
    window.addEventListener("pagehide", this.#keepUnsent);
    this.#timer = setInterval(() => void this.poll(), intervalMs);
  }

  async poll(): Promise<void> {
    if (this.#closed || this.#polling) return;
    void this.flush();
    this.#polling = true;
    try {
      const news = await docsRequest<DocNews>(docPath(this.id, `/updates?after=${this.seq}`), inTime());
      if (this.#closed) return;
      const isRenamed = this.#takeOver(news);
      if (news.reset) this.#load(news.state, news.state_seq ?? 0, news.updates);
      else this.#merge(news.updates);
      this.stateSeq = Math.max(this.stateSeq, news.state_seq ?? 0);
      if (news.reset || news.updates.length > 0 || isRenamed) this.onRemote();
      await this.#compact();
      this.#report("poll", undefined);
    } catch (error) {
      this.#report("poll", error);
    } finally {
      this.#polling = false;
    }
  }

  /** Answers whether everything that was written here has arrived. */
  async flush(): Promise<boolean> {
    if (this.#closed) return false;
    this.#sending ??= this.#sendPending().finally(() => {
      this.#sending = null;
    });
    return this.#sending;
  }

  /** Whoever closes needn't wait. Answers whether everything has arrived; what hasn't is kept. */
  async close(): Promise<boolean> {
    clearInterval(this.#timer);
    const isSent = await this.flush();
    this.#keepUnsent();
    this.#closed = true;
    window.removeEventListener("pagehide", this.#keepUnsent);
    this.doc.destroy();
    return isSent;
  }

  /** What is written while a batch travels goes out as the next one. */
  async #sendPending(): Promise<boolean> {
    while (this.#pending.length > 0) {
      const count = this.#pending.length;
      const batch = Y.mergeUpdates(this.#pending);
      try {
        const body = { update: encodeBase64(batch) };
        await docsRequest<unknown>(docPath(this.id, "/updates"), { method: "POST", body, ...inTime() });
      } catch (error) {
        this.#pending.splice(0, count, batch);
        this.#keepUnsent();
        this.#report("send", error);
        return false;
      }
      this.#pending.splice(0, count);
    }
    this.#kept.replace(null);
    this.#report("send", undefined);
    return true;
  }

  /** Keeps also the changes that are on their way: the window may be gone before they have arrived. */
  readonly #keepUnsent = () => {
    clearTimeout(this.#keeping);
    this.#keeping = undefined;
    if (this.#pending.length > 0) this.#kept.replace(Y.mergeUpdates(this.#pending));
  };

  /** Answers whether there was anything new to tell. */
  #takeOver({ title, access }: DocNews): boolean {
    const { meta } = this;
    if (!meta) return false;
    const next = { title: title || meta.title, access: access ?? meta.access };
    if (next.title === meta.title && next.access === meta.access) return false;
    this.meta = { ...meta, ...next };
    return true;
  }

  #load(state: string | null | undefined, stateSeq: number, updates: DocUpdate[]): void {
    this.doc.transact(() => {
      if (state) Y.applyUpdate(this.doc, decodeBase64(state), REMOTE);
      this.#merge(updates);
    }, REMOTE);
    this.seq = Math.max(this.seq, stateSeq);
    this.stateSeq = stateSeq;
  }

  #merge(updates: DocUpdate[]): void {
    if (updates.length === 0) return;
    this.doc.transact(() => {
      for (const { update } of updates) Y.applyUpdate(this.doc, decodeBase64(update), REMOTE);
    }, REMOTE);
    this.seq = Math.max(this.seq, ...updates.map(({ seq }) => seq));
  }

  async #compact(): Promise<void> {
    if (this.seq - this.stateSeq <= DOC_COMPACT_AFTER || this.meta?.access === "viewer") return;
    const limit = this.seq;
    const body = { state: encodeBase64(Y.encodeStateAsUpdate(this.doc)), upto_seq: limit };
    await docsRequest<unknown>(docPath(this.id, "/compact"), { method: "POST", body });
    this.stateSeq = limit;
  }

  #report(step: "send" | "poll", error: unknown): void {
    const before = this.#failures.send ?? this.#failures.poll;
    this.#failures[step] = error;
    const now = this.#failures.send ?? this.#failures.poll;
    if (now !== before) this.onError(now ?? null);
  }
}

/** Asked several times a minute, so the page's own transport is used; a connection that hangs is given up. */
const inTime = () => ({ transport: fetch, signal: AbortSignal.timeout(PATIENCE_MS) });
