/** What a session is doing, when it last did something, and whether the user has seen that. */

import { isBusy, pendingInputRequest } from "../../agents/session/record.ts";
import type { ListedSession } from "../../agents/types.ts";
import { formatAge } from "../../lib/format/time.ts";
import { recordOf } from "../../lib/isRecord.ts";
import { createLocalStore } from "../../services/localStore.ts";
import { getReadWatermark } from "../../services/sessionView.ts";

export const sessionActivityTime = ({
  createdAt = 0,
  finishedAt = 0,
}: Partial<Pick<ListedSession, "createdAt" | "finishedAt">>): number => Math.max(createdAt, finishedAt);

/** Waits for an answer of the user. A session that has ended waits for nothing. */
const hasOpenRequest = (session: ListedSession): boolean =>
  session.events !== null && isBusy(session) && pendingInputRequest(session) !== null;

export type SessionBucket = "archived" | "done" | "needs-attention" | "working" | "draft";

export function sessionBucket(session: ListedSession): SessionBucket {
  if (session.archived) return "archived";
  if (session.done) return "done";
  if (session.status === "failed" || hasOpenRequest(session)) return "needs-attention";
  if (isBusy(session)) return "working";
  return session.status === "completed" ? "done" : "draft";
}

export function sessionStatusDot(session: ListedSession): { state: string; title: string } {
  if (session.status === "failed") return { state: "is-fail", title: "Failed" };
  if (hasOpenRequest(session)) return { state: "is-wait", title: "Waiting on your answer" };
  if (isBusy(session)) return { state: "is-run", title: "Working" };
  return { state: "is-ok", title: "Idle" };
}

/** When the user last looked at a session. Times before the read watermark tell nothing more. */
const readTimes = createLocalStore<Record<string, number>>({
  key: "tarnwick.agents.readTimes",
  read: (stored) => recordOf(stored) as Record<string, number>,
});
export const onSessionRead = readTimes.subscribe;

export function markSessionRead(id: string, now = Date.now()): void {
  const watermark = getReadWatermark();
  readTimes.set((times) => ({
    ...Object.fromEntries(Object.entries(times).filter(([, time]) => time > watermark)),
    [id]: now,
  }));
}

export function isSessionUnread(session: ListedSession, watermark = getReadWatermark()): boolean {
  const readAt = Math.max(watermark, readTimes.get()[session.id] ?? 0);
  return session.unread === true || sessionActivityTime(session) > readAt;
}

/** "now", "5m", "3h", "2d", "6w"; "" for no time. */
export function relativeAge(time: number | undefined, now = Date.now()): string {
  if (!time) return "";
  const age = now - time;
  return age < 60_000 ? "now" : formatAge(age);
}
