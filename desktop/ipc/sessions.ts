/**
 * One file for each agent session, and beside it a log of what was appended since that file was written. The texts
 * belong to the UI; the shell never looks into them. The list comes from their heads: together they may be gigabytes.
 */
import { createHash } from "node:crypto";
import { appendFile, readdir, readFile, rm } from "node:fs/promises";
import path from "node:path";
import { isRecord } from "../../src/lib/isRecord.ts";
import { LOG_MARK, type SessionNotes, type StoredSession } from "../../src/lib/storedSessions.ts";
import { writeFileAtomic } from "../../system/atomicFile.ts";
import { createSerial } from "../../system/serial.ts";
import { handle } from "../bridge.ts";
import type { Platform } from "../platform/types.ts";
import { createSessionNotes, stampOf } from "./sessionNotes.ts";
import { removeTornWrites } from "./tornWrites.ts";

const READ_AT_ONCE = 32;

export function registerSessionIpc(platform: Platform): void {
  const folder = path.join(platform.app.folder("userData"), "sessions");
  const notes = createSessionNotes(path.join(platform.app.folder("userData"), "session-notes"));
  // The newest text must win, so the writes of one session keep their order.
  const inOrder = createSerial();
  const writes = new Set<Promise<boolean>>();
  const cleaned = removeTornWrites(folder);
  const pieces = new Map<string, string[]>();
  /** Files whose log is known to go on from them. */
  const logged = new Set<string>();
  /** By the id that the list gave. What people and sync programs put here has names that no session gets. */
  const found = new Map<unknown, string>();
  const nameOf = (id: unknown) => found.get(id) ?? fileFor(id);

  function keep(name: string, work: (file: string) => Promise<void>): Promise<boolean> {
    const write = succeeds(cleaned.then(() => inOrder(name, () => work(path.join(folder, name)))));
    writes.add(write);
    void write.then(() => writes.delete(write));
    return write;
  }

  /** Null when not all of them have come. */
  function takePieces(name: string, pieceCount: unknown): string[] | null {
    const count = Number(pieceCount ?? 0);
    const taken = count > 0 ? (pieces.get(name) ?? []) : [];
    pieces.delete(name);
    return taken.length === count ? taken : null;
  }

  /** The session itself is safe by now; without notes its whole text is read at the next start. */
  async function keepNotes(file: string, given: SessionNotes | null): Promise<void> {
    if (given) await notes.keep(idOf(file), await stampOf(file, logOf(file)), given).catch(() => undefined);
  }

  handle(platform.ipc, "sessions:list", async () => {
    // A page that is loaded anew asks while its last words are still being written.
    await Promise.all(writes);
    const names = await readdir(folder).catch(() => []);
    const files = names.filter((name) => name.endsWith(".json")).map((name) => path.join(folder, name));
    for (const file of files) found.set(idOf(file), path.basename(file));
    await notes.removeOthers(new Set(files.map(idOf)));
    const sessions: StoredSession[] = [];
    const read = async (file: string) => {
      const id = idOf(file);
      return { id, head: await notes.readHead(id, await stampOf(file, logOf(file))) };
    };
    for (let at = 0; at < files.length; at += READ_AT_ONCE)
      sessions.push(...(await Promise.all(files.slice(at, at + READ_AT_ONCE).map(read))));
    return sessions;
  });

  handle(platform.ipc, "sessions:read", async (_event, id) => {
    const name = nameOf(id);
    if (!name) return null;
    const file = path.join(folder, name);
    return inOrder(name, async () => {
      // Asked first: whatever is written meanwhile makes the stamp an old one.
      const stamp = await stampOf(file, logOf(file));
      return { text: await readSession(file), stamp };
    }).catch(() => null);
  });

  handle(platform.ipc, "sessions:note", async (_event, id, stamp, given) => {
    const name = nameOf(id);
    const before = name && isNotes(given) && takePieces(name, given.wordPieces);
    if (!before) return false;
    return keep(name, async (file) => {
      if ((await stampOf(file, logOf(file))) === stamp)
        await notes.keep(idOf(file), stamp, joined(given, before));
    });
  });

  let searches = 0;
  handle(platform.ipc, "sessions:find", async (_event, words) => {
    searches += 1;
    const search = searches;
    if (!Array.isArray(words) || !words.every((word) => typeof word === "string")) return [];
    // Whoever types on wants no answer to what was typed before.
    return notes.find(words, () => search === searches);
  });

  handle(platform.ipc, "sessions:writePiece", async (_event, id, index, piece) => {
    const name = nameOf(id);
    if (!name || typeof piece !== "string") return false;
    const known = index === 0 ? [] : pieces.get(name);
    if (!known || known.length !== index) return false;
    pieces.set(name, [...known, piece]);
    return true;
  });

  handle(platform.ipc, "sessions:write", async (_event, id, json, pieceCount, given) => {
    const name = nameOf(id);
    if (!name || typeof json !== "string") return false;
    const before = takePieces(name, pieceCount);
    if (!before) return false;
    const kept = isNotes(given) ? joined(given, before.splice(0, given.wordPieces ?? 0)) : null;
    return keep(name, async (file) => {
      await writeFileAtomic(file, before.join("") + json);
      logged.delete(name);
      await rm(logOf(file), { force: true });
      await keepNotes(file, kept);
    });
  });

  handle(platform.ipc, "sessions:append", async (_event, id, text, given) => {
    const name = nameOf(id);
    if (!name || typeof text !== "string") return false;
    return keep(name, async (file) => {
      // Without words of its own, the new head counts on those that are there.
      const isNoted = (await notes.readHead(idOf(file), await stampOf(file, logOf(file)))) !== null;
      if (!logged.has(name)) {
        // Only now is it worth to look at the whole file; most are never appended to.
        const head = digest(await readFile(file, "utf8"));
        const log = await readFile(logOf(file), "utf8").catch(() => "");
        if (!log.startsWith(head)) await writeFileAtomic(logOf(file), head);
        logged.add(name);
      }
      await appendFile(logOf(file), LOG_MARK + text);
      await keepNotes(file, isNoted && isNotes(given) ? given : null);
    });
  });

  handle(platform.ipc, "sessions:remove", async (_event, id) => {
    const name = nameOf(id);
    if (!name) return false;
    return succeeds(
      inOrder(name, async () => {
        logged.delete(name);
        const file = path.join(folder, name);
        await notes.remove(idOf(file));
        await rm(logOf(file), { force: true });
        await rm(file);
      }),
    );
  });
}

const logOf = (file: string) => file.replace(/\.json$/, ".log");
const idOf = (file: string) => path.basename(file, ".json");
const isNotes = (value: unknown): value is SessionNotes =>
  isRecord(value) && typeof value.head === "string" && ["string", "undefined"].includes(typeof value.words);
const joined = ({ head, words }: SessionNotes, before: readonly string[]): SessionNotes => ({
  head,
  ...(words !== undefined && { words: before.join("") + words }),
});
const digest = (text: string) => createHash("sha1").update(text).digest("hex");

/** A log that belongs to an earlier text is of no use: the shell ended between writing the one and removing the other. */
async function readSession(file: string): Promise<string> {
  const text = await readFile(file, "utf8");
  const log = await readFile(logOf(file), "utf8").catch((error: NodeJS.ErrnoException) => {
    // Without what can't be read at the moment, the session would soon be written as if that had never been.
    if (error.code !== "ENOENT") throw error;
    return "";
  });
  const at = log.indexOf(LOG_MARK);
  return at > 0 && log.slice(0, at) === digest(text) ? text + log.slice(at) : text;
}

/** The file name of a session; null for an id that has none. */
export function fileFor(id: unknown): string | null {
  const safe = String(id).replace(/[^A-Za-z0-9._-]/g, "");
  return safe === "" || safe.startsWith(".") ? null : `${safe}.json`;
}

function succeeds(work: Promise<unknown>): Promise<boolean> {
  return work.then(
    () => true,
    () => false,
  );
}
