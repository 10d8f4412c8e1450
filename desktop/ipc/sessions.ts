/**
 * One file for each agent session, and beside it a log of what was appended since that file was written. The texts
 * belong to the UI; the shell never looks into them.
 */
import { createHash } from "node:crypto";
import { appendFile, readdir, readFile, rm } from "node:fs/promises";
import path from "node:path";
import { LOG_MARK } from "../../src/lib/logMark.ts";
import { writeFileAtomic } from "../../system/atomicFile.ts";
import { createSerial } from "../../system/serial.ts";
import { handle } from "../bridge.ts";
import type { Platform } from "../platform/types.ts";

const READ_AT_ONCE = 32;

export function registerSessionIpc(platform: Platform): void {
  const folder = path.join(platform.app.folder("userData"), "sessions");
  // The newest text must win, so the writes of one session keep their order.
  const inOrder = createSerial();
  const writes = new Set<Promise<boolean>>();
  const cleaned = removeTornWrites(folder);
  const pieces = new Map<string, string[]>();
  /** Files whose log is known to go on from them. */
  const logged = new Set<string>();

  function keep(name: string, work: (file: string) => Promise<void>): Promise<boolean> {
    const write = succeeds(cleaned.then(() => inOrder(name, () => work(path.join(folder, name)))));
    writes.add(write);
    void write.then(() => writes.delete(write));
    return write;
  }

  handle(platform.ipc, "sessions:list", async () => {
    // A page that is loaded anew asks while its last words are still being written.
    await Promise.all(writes);
    const names = await readdir(folder).catch(() => []);
    const files = names.filter((name) => name.endsWith(".json"));
    const logs = new Set(names.filter((name) => name.endsWith(".log")));
    const texts: (string | null)[] = [];
    for (let at = 0; at < files.length; at += READ_AT_ONCE) {
      const batch = files.slice(at, at + READ_AT_ONCE);
      const read = (name: string) => readSession(path.join(folder, name), logs.has(logOf(name)));
      texts.push(...(await Promise.all(batch.map((name) => read(name).catch(() => null)))));
    }
    return texts.filter((text) => text !== null);
  });

  handle(platform.ipc, "sessions:writePiece", async (_event, id, index, piece) => {
    const name = fileFor(id);
    if (!name || typeof piece !== "string") return false;
    const known = index === 0 ? [] : pieces.get(name);
    if (!known || known.length !== index) return false;
    pieces.set(name, [...known, piece]);
    return true;
  });

  handle(platform.ipc, "sessions:write", async (_event, id, json, pieceCount) => {
    const name = fileFor(id);
    if (!name || typeof json !== "string") return false;
    const count = Number(pieceCount ?? 0);
    const before = count > 0 ? (pieces.get(name) ?? []) : [];
    pieces.delete(name);
    if (before.length !== count) return false;
    return keep(name, async (file) => {
      await writeFileAtomic(file, before.join("") + json);
      logged.delete(name);
      await rm(logOf(file), { force: true });
    });
  });

  handle(platform.ipc, "sessions:append", async (_event, id, text) => {
    const name = fileFor(id);
    if (!name || typeof text !== "string") return false;
    return keep(name, async (file) => {
      if (!logged.has(name)) {
        // Only now is it worth to look at the whole file; most are never appended to.
        const head = digest(await readFile(file, "utf8"));
        const log = await readFile(logOf(file), "utf8").catch(() => "");
        if (!log.startsWith(head)) await writeFileAtomic(logOf(file), head);
        logged.add(name);
      }
      await appendFile(logOf(file), LOG_MARK + text);
    });
  });

  handle(platform.ipc, "sessions:remove", async (_event, id) => {
    const name = fileFor(id);
    if (!name) return false;
    return succeeds(
      inOrder(name, async () => {
        logged.delete(name);
        await rm(logOf(path.join(folder, name)), { force: true });
        await rm(path.join(folder, name));
      }),
    );
  });
}

const logOf = (file: string) => file.replace(/\.json$/, ".log");
const digest = (text: string) => createHash("sha1").update(text).digest("hex");

/** A log that belongs to an earlier text is of no use: the shell ended between writing the one and removing the other. */
async function readSession(file: string, hasLog: boolean): Promise<string> {
  const text = await readFile(file, "utf8");
  const log = hasLog ? await readFile(logOf(file), "utf8").catch(() => "") : "";
  const at = log.indexOf(LOG_MARK);
  return at > 0 && log.slice(0, at) === digest(text) ? text + log.slice(at) : text;
}

/** The file name of a session; null for an id that has none. */
export function fileFor(id: unknown): string | null {
  const safe = String(id).replace(/[^A-Za-z0-9._-]/g, "");
  return safe === "" || safe.startsWith(".") ? null : `${safe}.json`;
}

/** A shell that was killed while writing leaves its temporary file behind. */
async function removeTornWrites(folder: string): Promise<void> {
  const names = await readdir(folder).catch(() => []);
  const torn = names.filter((name) => /\.(json|log)(\.[0-9a-f]+)?\.tmp$/.test(name));
  await Promise.all(torn.map((name) => rm(path.join(folder, name), { force: true }).catch(() => undefined)));
}

function succeeds(work: Promise<unknown>): Promise<boolean> {
  return work.then(
    () => true,
    () => false,
  );
}
