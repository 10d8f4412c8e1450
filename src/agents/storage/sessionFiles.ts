/**
 * Sessions outlive the window: one file each through the shell, or, in a plain browser, one list in local
 * storage that is cut until it fits.
 */

import { createListeners } from "../../lib/listeners.ts";
import { LOG_MARK } from "../../lib/logMark.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";
import { readStorage, writeStorage } from "../../services/localStore.ts";
import { tidyEvents } from "../session/events.ts";
import { isBusy } from "../session/record.ts";
import { dropLeadingEmptyTurns, trimSessionToBudget } from "../session/turns.ts";
import type { AgentSession } from "../types.ts";
import { changeText, parse, piecesOf, readSessionText } from "./sessionText.ts";
import { soundRecord } from "./storedRecord.ts";

type SessionFiles = NonNullable<ReturnType<typeof getDesktopBridge>>["sessions"];

const FALLBACK_KEY = "tarnwick.sessions";
const MAX_STORED_SESSIONS = 250;
const SESSION_EVENT_BUDGETS = [5000, 2000, 800, 300, 100];
const FULL_IN_LAST_RESORT = 25;

let storedList: AgentSession[] | null = null;
const savedListeners = createListeners();
const troubleListeners = createListeners<boolean>();

export const onSessionsPersisted = savedListeners.add;
/** Told whether something waits because the disk didn't take it, after each try. */
export const onSaveTrouble = troubleListeners.add;

function toSession(stored: Partial<AgentSession> | null): AgentSession | null {
  if (typeof stored !== "object" || stored === null || typeof stored.id !== "string") return null;
  const entry = soundRecord(stored);
  const events = tidyEvents(Array.isArray(entry.events) ? entry.events : []);
  const isComplete =
    entry === stored && entry.events === events && entry.lanes && typeof entry.goal === "string";
  const missing = { title: "", status: "completed", sessionId: null, createdAt: 0, lanes: {} } as const;
  const session = isComplete ? entry : { ...missing, ...entry, goal: `${entry.goal ?? ""}`, events };
  return dropLeadingEmptyTurns(session as AgentSession);
}

/** Drops what is no record; puts the events of the others in order, each once. */
export function normalizeStoredSessions(list: unknown): AgentSession[] {
  if (!Array.isArray(list)) return [];
  return list.flatMap((entry) => {
    try {
      return toSession(entry) ?? [];
    } catch {
      // One damaged record must not keep the others from the user.
      return [];
    }
  });
}

export const loadStoredSessions = (): AgentSession[] =>
  normalizeStoredSessions(parse(readStorage(FALLBACK_KEY)));
export const listSessions = (): AgentSession[] => storedList ?? loadStoredSessions();

export async function loadSessionsFromBridge(): Promise<void> {
  const files = getDesktopBridge()?.sessions;
  if (!files) return;
  try {
    const texts = await files.list();
    const stored = texts.map(readSessionText);
    const fromFiles = normalizeStoredSessions(stored);
    const known = new Set(fromFiles.map(({ id }) => id));
    const toMove = loadStoredSessions().filter(({ id }) => !known.has(id));
    let allMoved = true;
    for (const session of toMove) {
      if (!(await files.write(session.id, JSON.stringify(session)))) allMoved = false;
    }
    // A copy left behind would bring a session back that is deleted later.
    if (allMoved) writeStorage(FALLBACK_KEY, null);
    storedList = [...fromFiles, ...toMove].sort((a, b) => (b.createdAt || 0) - (a.createdAt || 0));
    for (const session of storedList) written.set(session.id, session);
    noteLogs(texts, stored);
  } catch (error) {
    console.warn("The stored sessions could not be read.", error);
  }
}

/** Records as they were last written. Records are replaced, never changed, so identity tells. */
const written = new Map<string, AgentSession>();
/** Which files can go on growing: those whose records are just as they were stored. */
function noteLogs(texts: readonly string[], stored: readonly unknown[]): void {
  stored.forEach((record, i) => {
    const session = record as AgentSession | null;
    if (!session || written.get(session.id) !== session) return;
    const text = texts[i] as string;
    // What an ended turn had left to append is written whole at the next chance, as earlier versions read it.
    if (text.includes(LOG_MARK) && !isBusy(session)) written.delete(session.id);
    else logs.set(session.id, { size: 0, limit: Math.max(LEAST_LOG_LIMIT, text.length) });
  });
}

/** What was appended to each file since it was written whole. */
const logs = new Map<string, { size: number; limit: number }>();
const LEAST_LOG_LIMIT = 1024 * 1024;
let writing = false;
let inFlight = "";
const RETRY_MS = 5000;
let retry: ReturnType<typeof setTimeout> | undefined;

/** Told when the record as it is now lies on the disk, or can't. They go first. */
const awaited = new Map<string, (() => void)[]>();

/** Awaited before something happens that the next start must know of. */
export async function saveBefore(id: string, list: AgentSession[]): Promise<void> {
  if (!getDesktopBridge()) return;
  storedList = list;
  await new Promise<void>((resolve) => {
    awaited.set(id, [...(awaited.get(id) ?? []), resolve]);
    void writeChanged();
  });
}

/** A running session's file grows by what is new. It is written whole at the end of a turn, or when that became much. */
async function write(files: SessionFiles, next: AgentSession): Promise<boolean> {
  const { id } = next;
  const before = written.get(id);
  const log = logs.get(id);
  const text = before && log && isBusy(next) && log.size < log.limit ? changeText(before, next) : null;
  if (log && text !== null && (await files.append(id, text))) {
    log.size += text.length;
    return true;
  }
  logs.delete(id);
  const pieces = piecesOf(next);
  let count = 0;
  let size = 0;
  let piece = pieces.next().value as string;
  for (const following of pieces) {
    if (!(await files.writePiece(id, count, piece))) return false;
    count += 1;
    size += piece.length;
    piece = following;
  }
  if (!(await files.write(id, piece, count))) return false;
  logs.set(id, { size: 0, limit: Math.max(LEAST_LOG_LIMIT, size + piece.length) });
  return true;
}

/** One loop at a time, always over the newest list, so that an older state never lands on a newer one. */
async function writeChanged(): Promise<void> {
  const files = getDesktopBridge()?.sessions;
  if (!files || writing) return;
  writing = true;
  const refused = new Set<AgentSession>();
  try {
    for (;;) {
      const isDue = (s: AgentSession) => written.get(s.id) !== s && !refused.has(s);
      const next = storedList?.find((s) => awaited.has(s.id) && isDue(s)) ?? storedList?.find(isDue);
      if (!next) return;
      const waiting = awaited.get(next.id) ?? [];
      awaited.delete(next.id);
      inFlight = next.id;
      const ok = await write(files, next).catch(() => false);
      inFlight = "";
      if (ok) written.set(next.id, next);
      else refused.add(next);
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

const withoutImages = ({ promptImages: _, ...session }: AgentSession): AgentSession => session;

function writeFallback(list: AgentSession[]): void {
  const kept = list.slice(0, MAX_STORED_SESSIONS);
  const trimmed = (budget: number) => kept.map((session) => trimSessionToBudget(session, budget));
  const attempts: (() => AgentSession[])[] = [
    ...SESSION_EVENT_BUDGETS.map((budget) => () => trimmed(budget)),
    () => trimmed(100).map(withoutImages),
    () =>
      trimmed(100)
        .map(withoutImages)
        .map((session, i) => (i < FULL_IN_LAST_RESORT ? session : { ...session, events: [] })),
  ];
  for (const attempt of attempts) if (writeStorage(FALLBACK_KEY, JSON.stringify(attempt()))) return;
}

export function persistSessions(list: AgentSession[]): void {
  if (getDesktopBridge()) {
    storedList = list;
    void writeChanged();
  } else writeFallback(list);
  savedListeners.notify();
}

/** For a page that goes away and can't wait: everything that is not yet written is sent together. */
export function persistSessionsAtOnce(list: AgentSession[]): void {
  const files = getDesktopBridge()?.sessions;
  if (!files) {
    persistSessions(list);
    return;
  }
  const unsaved = list.filter((session) => written.get(session.id) !== session);
  for (const session of unsaved) {
    const { id } = session;
    const before = written.get(id);
    // Nobody knows yet what became of a write that is under way.
    const text = before && logs.has(id) && id !== inFlight ? changeText(before, session) : null;
    const write = text === null ? files.write(id, [...piecesOf(session)].join("")) : files.append(id, text);
    write.catch(() => false);
  }
}

export async function deleteSessionFile(id: string): Promise<void> {
  written.delete(id);
  logs.delete(id);
  if (storedList) storedList = storedList.filter((session) => session.id !== id);
  await getDesktopBridge()
    ?.sessions.remove(id)
    .catch(() => false);
}
