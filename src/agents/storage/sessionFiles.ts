/**
 * Sessions outlive the window: one file each through the shell, or, in a plain browser, one list in local
 * storage that is cut until it fits.
 */
import { createListeners } from "../../lib/listeners.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";
import { readStorage, writeStorage } from "../../services/localStore.ts";
import { joinTokens, tidyEvents } from "../session/events.ts";
import { isBusy } from "../session/record.ts";
import { dropLeadingEmptyTurns, trimSessionToBudget } from "../session/turns.ts";
import type { AgentSession } from "../types.ts";
import { soundRecord } from "./storedRecord.ts";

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

function parse(text: string | null): unknown {
  try {
    return text === null ? null : (JSON.parse(text) as unknown);
  } catch {
    return null;
  }
}

export const loadStoredSessions = (): AgentSession[] =>
  normalizeStoredSessions(parse(readStorage(FALLBACK_KEY)));
export const listSessions = (): AgentSession[] => storedList ?? loadStoredSessions();

export async function loadSessionsFromBridge(): Promise<void> {
  const files = getDesktopBridge()?.sessions;
  if (!files) return;
  try {
    const fromFiles = normalizeStoredSessions((await files.list()).map(parse));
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
  } catch (error) {
    console.warn("The stored sessions could not be read.", error);
  }
}

/** A finished answer is stored in one piece: its hundreds of small ones would slow down every later start. */
const fileText = (session: AgentSession): string =>
  JSON.stringify(isBusy(session) ? session : { ...session, events: joinTokens(session.events) });

/** Records as they were last written. Records are replaced, never changed, so identity tells. */
const written = new Map<string, AgentSession>();
let writing = false;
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
      const ok = await files.write(next.id, fileText(next)).catch(() => false);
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
  for (const session of unsaved) files.write(session.id, fileText(session)).catch(() => false);
}

export async function deleteSessionFile(id: string): Promise<void> {
  written.delete(id);
  if (storedList) storedList = storedList.filter((session) => session.id !== id);
  await getDesktopBridge()
    ?.sessions.remove(id)
    .catch(() => false);
}
