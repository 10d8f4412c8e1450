/** Tells the user on the desktop that a run has finished or waits for an answer. */
import { clipLine } from "../../lib/format/clip.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";
import { loadSettings } from "../../services/settings/appSettings.ts";
import {
  isBusy,
  lastAgentError,
  lastAgentSummary,
  pendingInputRequest,
  sessionDisplayTitle,
} from "../session/record.ts";
import type { AgentSession, ListedSession } from "../types.ts";

/**
 * A finish older than this is not announced, which keeps threads that ended long ago quiet when a
 * new window first checks them.
 */
const RECENT_MS = 60_000;
const QUIET_MS = 5 * 60_000;

export type NoticeKind = "completed" | "failed" | "input" | "warning";
export interface SessionNotice {
  kind: NoticeKind;
  title: string;
  body: string;
  sessionId?: string;
}

/**
 * A window can be visible beside another one that has the focus; the user counts as looking only
 * when both hold.
 */
export const isWindowFocused = () => document.visibilityState === "visible" && document.hasFocus();

/** Answers whether a notice was shown. The caller knows what is new: later events may read the same. */
export async function showSessionNotification({
  kind,
  title,
  body,
  sessionId,
}: SessionNotice): Promise<boolean> {
  // Without a desktop bridge there is no way to show anything, and the answer is false.
  const notify = getDesktopBridge()?.notify;
  const settings = loadSettings();
  if (!notify || !settings.systemNotifications || isWindowFocused()) return false;
  if (kind === "warning" && !settings.warningNotifications) return false;
  return notify
    .show({
      title: clipLine(title, 80) || "Tarnwick",
      body: clipLine(body, 180),
      sound: (kind === "completed" || kind === "failed") && settings.completionSound,
      command: "open-agent",
      arg: sessionId,
    })
    .catch(() => false);
}

/** Looks at every change of the list and announces each finish and each request at most once. */
export class SessionNotices {
  /**
   * Keys stay for the life of the object, also for notices that were held back.
   */
  private readonly handled = new Set<string>();
  /** Running sessions, by how much they had done when the wait began. */
  private readonly quiet = new Map<string, { events: number; timer: ReturnType<typeof setTimeout> }>();

  check(sessions: ListedSession[]): void {
    // What rests has nothing new to tell.
    for (const session of sessions) if (session.events) this.checkOne(session);
    // Threads that have left the list lose their timer, or it would still warn about them.
    for (const [id, { timer }] of this.quiet) {
      if (sessions.some((session) => session.id === id)) continue;
      clearTimeout(timer);
      this.quiet.delete(id);
    }
  }

  private checkOne(session: AgentSession): void {
    this.watchQuiet(session);
    const notice = isBusy(session) ? this.newRequest(session) : this.newFinish(session);
    if (notice)
      void showSessionNotification({ ...notice, title: sessionDisplayTitle(session), sessionId: session.id });
  }

  /**
   * Restarts the wait whenever the number of events changes and ends it when the thread is no
   * longer busy.
   */
  private watchQuiet(session: AgentSession): void {
    const { id, events } = session;
    const known = this.quiet.get(id);
    const isAtWork = isBusy(session);
    // Checks come with any change of the list. Without this return, other threads' news would keep
    // pushing the warning back.
    if (isAtWork && known?.events === events.length) return;
    clearTimeout(known?.timer);
    this.quiet.delete(id);
    if (!isAtWork) return;
    const warn = () => {
      // A thread that waits for the user is not stalled. The session seen here is the one from the
      // start of the wait, and a check that finds more events replaces this timer.
      if (pendingInputRequest(session)) return;
      const body = `Still running, but nothing has happened for ${QUIET_MS / 60_000} minutes.`;
      void showSessionNotification({
        kind: "warning",
        title: sessionDisplayTitle(session),
        body,
        sessionId: id,
      });
    };
    this.quiet.set(id, { events: events.length, timer: setTimeout(warn, QUIET_MS) });
  }

  /**
   * Asking also records the key, so a second call with it answers false.
   */
  private isNew(key: string): boolean {
    if (this.handled.has(key)) return false;
    this.handled.add(key);
    return true;
  }

  private newFinish(session: AgentSession): Pick<SessionNotice, "kind" | "body"> | null {
    const { id, status, finishedAt = 0 } = session;
    // The key is recorded before the age is looked at. A finish 61 seconds ago gives null now and
    // at later checks, and a missing finishedAt counts as 0, long past. Since the time is part of
    // the key, a later turn that ends alike is new.
    if (!this.isNew(`${id}:${status}:${finishedAt}`) || Date.now() - finishedAt > RECENT_MS) return null;
    return status === "failed"
      ? { kind: "failed", body: lastAgentError(session) ?? "The run failed." }
      : { kind: "completed", body: lastAgentSummary(session) ?? "Finished." };
  }

  private newRequest(session: AgentSession): Pick<SessionNotice, "kind" | "body"> | null {
    const request = pendingInputRequest(session);
    // Goes by the request's id and not its words, so the same question asked again is told again.
    if (!request || !this.isNew(`${session.id}:input:${request.id}`)) return null;
    return { kind: "input", body: request.label };
  }
}
