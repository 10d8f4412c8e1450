/** Without the shell, sessions are one list in the browser's storage, which is cut until it fits. */
import { readStorage, writeStorage } from "../../services/localStore.ts";
import { trimSessionToBudget } from "../session/turns.ts";
import type { AgentSession } from "../types.ts";
import { parse } from "./sessionText.ts";
import { normalizeStoredSessions } from "./storedRecord.ts";

const KEY = "tarnwick.sessions";
const MOST_SESSIONS = 250;
/**
 * Events allowed for each session, from the most to the least; the first list that can be written
 * wins.
 */
const EVENT_BUDGETS = [5000, 2000, 800, 300, 100];
const FULL_IN_LAST_RESORT = 25;

export const loadStoredSessions = (): AgentSession[] => normalizeStoredSessions(parse(readStorage(KEY)));
export const forgetStoredSessions = (): boolean => writeStorage(KEY, null);

const withoutImages = ({ promptImages: _, ...session }: AgentSession): AgentSession => session;

export function storeInBrowser(list: readonly AgentSession[]): void {
  // Keeps the front of the list, so the caller's order decides which sessions are left out beyond
  // 250.
  const kept = list.slice(0, MOST_SESSIONS);
  const trimmed = (budget: number) => kept.map((session) => trimSessionToBudget(session, budget));
  // Functions, so that a smaller copy is only made once the larger one couldn't be written. Images
  // go after the budgets are used up, and last the events of all but the first 25 sessions.
  const attempts: (() => AgentSession[])[] = [
    ...EVENT_BUDGETS.map((budget) => () => trimmed(budget)),
    () => trimmed(100).map(withoutImages),
    () =>
      trimmed(100)
        .map(withoutImages)
        .map((session, i) => (i < FULL_IN_LAST_RESORT ? session : { ...session, events: [] })),
  ];
  for (const attempt of attempts) if (writeStorage(KEY, JSON.stringify(attempt()))) return;
}
