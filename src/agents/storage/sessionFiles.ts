/**
 * Sessions outlive the window: one file each through the shell. At the start only those at work are read, and of the
 * others a head; their events come when they are opened.
 */
import { showToast } from "../../app/notices/notices.ts";
import { createListeners } from "../../lib/listeners.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { shortList } from "../../lib/shortList.ts";
import { type FoundWords, LOG_MARK, type StoredText } from "../../lib/storedSessions.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";
import { isBusy } from "../session/record.ts";
import type { AgentSession, ListedSession, RestingSession } from "../types.ts";
import { forgetStoredSessions, loadStoredSessions, storeInBrowser } from "./browserSessions.ts";
import { headText, notesOf, readHead, withEvents, withoutEvents } from "./restingSession.ts";
import { changeText, piecesOf, readSessionText } from "./sessionText.ts";
import { normalizeStoredSessions } from "./storedRecord.ts";

type SessionFiles = NonNullable<ReturnType<typeof getDesktopBridge>>["sessions"];

let storedList: ListedSession[] | null = null;
const savedListeners = createListeners();
const troubleListeners = createListeners<boolean>();

export const onSessionsPersisted = savedListeners.add;
/** Told whether something waits because the disk didn't take it, after each try. */
export const onSaveTrouble = troubleListeners.add;

export const listSessions = (): ListedSession[] => storedList ?? loadStoredSessions();

/** `tell` hears how many of the files are read that have to be read whole. */
export async function loadSessionsFromBridge(tell?: (done: number, total: number) => void): Promise<void> {
  const files = getDesktopBridge()?.sessions;
  if (!files) return;
  try {
    const fromFiles = new Map<string, ListedSession>();
    const listed = (await files.list()).map(({ id, head }) => ({
      name: id,
      session: readHead(head) as ListedSession | null,
    }));
    const unknown = listed.filter(({ session }) => !session);
    const total = unknown.length;
    let done = 0;
    const readNext = async (): Promise<void> => {
      for (let next = unknown.pop(); next; next = unknown.pop()) {
        next.session = await readWhole(files, next.name).catch(() => null);
        done += 1;
        tell?.(done, total);
      }
    };
    await Promise.all(Array.from({ length: READ_AT_ONCE }, readNext));
    tellDamaged(listed.flatMap(({ name, session }) => (session ? [] : [`sessions/${name}.json`])));
    for (const { name, session } of listed) {
      // Of copies that somebody else has made beside it, the file under its own name counts.
      if (!session || (fromFiles.has(session.id) && session.id !== name)) continue;
      fromFiles.set(session.id, session);
      fileNames.set(session.id, name);
    }
    const toMove = loadStoredSessions().filter(({ id }) => !fromFiles.has(id));
    let allMoved = true;
    for (const session of toMove) {
      if (!(await files.write(session.id, JSON.stringify(session)))) allMoved = false;
    }
    // A copy left behind would bring a session back that is deleted later.
    if (allMoved) forgetStoredSessions();
    storedList = [...fromFiles.values(), ...toMove].sort((a, b) => (b.createdAt || 0) - (a.createdAt || 0));
    for (const session of storedList) if (!unfinished.has(session)) written.set(session.id, session);
  } catch (error) {
    console.warn("The stored sessions could not be read.", error);
  }
}

function tellDamaged(files: readonly string[]): void {
  if (files.length === 0) return;
  const [what, where] =
    files.length === 1
      ? ["A conversation is", "Its file is"]
      : [`${files.length} conversations are`, "Their files are"];
  showToast({
    kind: "error",
    text: `${what} damaged and can't be shown. ${where} still in Tarnwick's data folder: ${shortList(files)}.`,
    duration: 0,
  });
}

/** While the page works on one text, the shell fetches the next. */
const READ_AT_ONCE = 3;

/** The names of files that aren't called by their session's id. */
const fileNames = new Map<string, string>();
const fileOf = (id: string) => fileNames.get(id) ?? id;

/** Read with changes behind them that nothing goes on from: written whole at the next chance, as earlier versions read it. */
const unfinished = new WeakSet<ListedSession>();

interface ReadSession {
  session: AgentSession;
  /** Just as it was stored, so that its file can go on growing. */
  isIntact: boolean;
}

function readStored({ text }: StoredText): ReadSession | null {
  const record = readSessionText(text);
  const [session] = normalizeStoredSessions([record]);
  return session ? { session, isIntact: session === record } : null;
}

/** For a file without a head that fits: one of an earlier version, or of a session that was at work. */
async function readWhole(files: SessionFiles, name: string): Promise<ListedSession | null> {
  const stored = await files.read(name);
  const read = stored && readStored(stored);
  if (!read) return null;
  const { session, isIntact } = read;
  if (isBusy(session)) {
    if (isIntact) noteLog(session.id, stored.text.length);
    return session;
  }
  if (stored.text.includes(LOG_MARK)) {
    unfinished.add(session);
    return session;
  }
  const { pieces, notes } = notesOf(session);
  for (const [index, piece] of pieces.entries()) await files.writePiece(name, index, piece);
  await files.note(name, stored.stamp, notes);
  return withoutEvents(session);
}

/** What happened in a session that rests. */
export async function readEvents(id: string): Promise<SessionEvent[]> {
  const stored = await getDesktopBridge()?.sessions.read(fileOf(id));
  const read = stored && readStored(stored);
  if (!stored || read?.session.id !== id) throw new Error("This conversation can't be read from the disk.");
  if (read.isIntact) noteLog(id, stored.text.length);
  return read.session.events;
}

/** Which of the words, in lower case, were said in which sessions. */
export async function findInFiles(words: string[]): Promise<Map<string, FoundWords>> {
  const found = (await getDesktopBridge()?.sessions.find(words)) ?? [];
  const idOf = new Map([...fileNames].map(([id, name]) => [name, id]));
  return new Map(found.map((hit) => [idOf.get(hit.id) ?? hit.id, hit]));
}

/** The record with what `readEvents` gave. */
export function wake(session: RestingSession, events: SessionEvent[]): AgentSession {
  const open = withEvents(session, events);
  if (written.get(session.id) === session) written.set(session.id, open);
  return open;
}

/** Null as long as something of it isn't on the disk, or still to come. */
export function layToRest(session: ListedSession): RestingSession | null {
  if (isBusy(session) || written.get(session.id) !== session) return null;
  const resting = session.events ? withoutEvents(session) : { ...session };
  written.set(session.id, resting);
  return resting;
}

/** Records as they were last written. Records are replaced, never changed, so identity tells. */
const written = new Map<string, ListedSession>();
/** What was appended to each file since it was written whole. */
const logs = new Map<string, { size: number; limit: number }>();
const LEAST_LOG_LIMIT = 1024 * 1024;
const noteLog = (id: string, size: number) =>
  logs.set(id, { size: 0, limit: Math.max(LEAST_LOG_LIMIT, size) });
let writing = false;
let inFlight = "";
/** How often the page was about to go. */
let goodbyes = 0;
const RETRY_MS = 5000;
let retry: ReturnType<typeof setTimeout> | undefined;

/** Told when the record as it is now lies on the disk, or can't. They go first. */
const awaited = new Map<string, (() => void)[]>();

/** Awaited before something happens that the next start must know of. */
export async function saveBefore(id: string, list: ListedSession[]): Promise<void> {
  if (!getDesktopBridge()) return;
  storedList = list;
  await new Promise<void>((resolve) => {
    awaited.set(id, [...(awaited.get(id) ?? []), resolve]);
    void writeChanged();
  });
}

/**
 * A running session's file grows by what is new. It is written whole at the end of a turn, or when that became much.
 * The file of one that rests only ever grows: what it holds isn't here.
 */
async function write(files: SessionFiles, next: ListedSession): Promise<boolean> {
  const { id } = next;
  const before = written.get(id);
  if (!next.events)
    return files.append(fileOf(id), changeText(before ?? {}, next) as string, { head: headText(next) });
  const log = logs.get(id);
  const text = before && log && isBusy(next) && log.size < log.limit ? changeText(before, next) : null;
  if (log && text !== null && (await files.append(fileOf(id), text))) {
    log.size += text.length;
    return true;
  }
  return writeWhole(files, next);
}

async function writeWhole(files: SessionFiles, session: AgentSession): Promise<boolean> {
  const { id } = session;
  logs.delete(id);
  // Whoever is at work is read whole at the next start.
  const { pieces, notes } = isBusy(session) ? { pieces: [] } : notesOf(session);
  let count = 0;
  const send = (piece: string) => files.writePiece(fileOf(id), count++, piece);
  for (const piece of pieces) if (!(await send(piece))) return false;
  let size = 0;
  let last = "";
  for (const piece of piecesOf(session)) {
    if (last && !(await send(last))) return false;
    size += piece.length;
    last = piece;
  }
  if (!(await files.write(fileOf(id), last, count, notes))) return false;
  noteLog(id, size);
  return true;
}

/** One loop at a time, always over the newest list, so that an older state never lands on a newer one. */
async function writeChanged(): Promise<void> {
  const files = getDesktopBridge()?.sessions;
  if (!files || writing) return;
  writing = true;
  const refused = new Set<ListedSession>();
  try {
    for (;;) {
      const isDue = (s: ListedSession) => written.get(s.id) !== s && !refused.has(s);
      const next = storedList?.find((s) => awaited.has(s.id) && isDue(s)) ?? storedList?.find(isDue);
      if (!next) return;
      const waiting = awaited.get(next.id) ?? [];
      awaited.delete(next.id);
      inFlight = next.id;
      const before = goodbyes;
      const ok = await write(files, next).catch(() => false);
      inFlight = "";
      if (!ok) refused.add(next);
      else if (before === goodbyes) written.set(next.id, next);
      // Deleted while it was being written: the file must not come back.
      if (!storedList?.some(({ id }) => id === next.id)) await deleteSessionFile(next.id);
      for (const resolve of waiting) resolve();
    }
  } finally {
    writing = false;
    for (const resolve of [...awaited.values()].flat()) resolve();
    awaited.clear();
    troubleListeners.notify(refused.size > 0);
    clearTimeout(retry);
    if (refused.size > 0) retry = setTimeout(() => void writeChanged(), RETRY_MS);
  }
}

export function persistSessions(list: ListedSession[]): void {
  if (getDesktopBridge()) {
    storedList = list;
    void writeChanged();
  } else {
    // Only the shell's files let a session rest.
    storeInBrowser(list.filter((session) => session.events !== null));
  }
  savedListeners.notify();
}

/**
 * For a page that goes away and can't wait: everything that is not yet written is sent together. Should the page stay
 * after all, these files are written whole next time, since nobody has heard what they hold now.
 */
export function persistSessionsAtOnce(list: ListedSession[]): void {
  const files = getDesktopBridge()?.sessions;
  if (!files) {
    persistSessions(list);
    return;
  }
  goodbyes += 1;
  const unsaved = list.filter((session) => written.get(session.id) !== session);
  for (const session of unsaved) {
    const { id, events } = session;
    const before = written.get(id);
    // Nobody knows yet what became of a write that is under way.
    const canGrow = !events || (before && logs.has(id) && id !== inFlight);
    const text = canGrow ? changeText(before ?? {}, session) : null;
    const write =
      text === null && events
        ? files.write(fileOf(id), [...piecesOf(session)].join(""))
        : files.append(fileOf(id), text ?? "", events ? undefined : { head: headText(session) });
    write.catch(() => false);
    if (events) written.delete(id);
  }
}

export async function deleteSessionFile(id: string): Promise<void> {
  written.delete(id);
  logs.delete(id);
  if (storedList) storedList = storedList.filter((session) => session.id !== id);
  await getDesktopBridge()
    ?.sessions.remove(fileOf(id))
    .catch(() => false);
}
