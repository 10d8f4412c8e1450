/** Tells the user on the desktop that a run has finished or waits for an answer. */
import { getDesktopBridge } from "../../services/desktopBridge.ts";
import { loadSettings } from "../../services/settings/appSettings.ts";
import {
  isBusy,
  lastAgentError,
  lastAgentSummary,
  pendingInputRequest,
  sessionDisplayTitle,
} from "../session/record.ts";
import type { AgentSession } from "../types.ts";

const RECENT_MS = 60_000;

export type NoticeKind = "completed" | "failed" | "input";
export interface SessionNotice {
  kind: NoticeKind;
  title: string;
  body: string;
  sessionId?: string;
}

export const isWindowFocused = () => document.visibilityState === "visible" && document.hasFocus();

function clip(text: string, limit: number): string {
  const flat = text.replace(/\s+/g, " ").trim();
  return flat.length > limit ? `${flat.slice(0, limit - 1)}…` : flat;
}

const shown = new Set<string>();

/** Answers whether a notice was shown. */
export async function showSessionNotification({
  kind,
  title,
  body,
  sessionId,
}: SessionNotice): Promise<boolean> {
  const notify = getDesktopBridge()?.notify;
  const settings = loadSettings();
  if (!notify || !settings.systemNotifications || isWindowFocused()) return false;
  const key = `${sessionId ?? "_"}:${kind}:${clip(body, 64)}`;
  if (shown.has(key)) return false;
  shown.add(key);
  return notify
    .show({
      title: clip(title, 80) || "Tarnwick",
      body: clip(body, 180),
      sound: kind !== "input" && settings.completionSound,
      command: "open-agent",
      arg: sessionId,
    })
    .catch(() => false);
}

/** Looks at every change of the list and announces each finish and each request at most once. */
export class SessionNotices {
  private readonly handled = new Set<string>();

  check(sessions: AgentSession[]): void {
    for (const session of sessions) this.checkOne(session);
  }

  private checkOne(session: AgentSession): void {
    const notice = isBusy(session) ? this.newRequest(session) : this.newFinish(session);
    if (notice)
      void showSessionNotification({ ...notice, title: sessionDisplayTitle(session), sessionId: session.id });
  }

  private isNew(key: string): boolean {
    if (this.handled.has(key)) return false;
    this.handled.add(key);
    return true;
  }

  private newFinish(session: AgentSession): Pick<SessionNotice, "kind" | "body"> | null {
    const { id, status, finishedAt = 0 } = session;
    if (!this.isNew(`${id}:${status}:${finishedAt}`) || Date.now() - finishedAt > RECENT_MS) return null;
    return status === "failed"
      ? { kind: "failed", body: lastAgentError(session) ?? "The run failed." }
      : { kind: "completed", body: lastAgentSummary(session) ?? "Finished." };
  }

  private newRequest(session: AgentSession): Pick<SessionNotice, "kind" | "body"> | null {
    const request = pendingInputRequest(session);
    if (!request || !this.isNew(`${session.id}:input:${request.id}`)) return null;
    return { kind: "input", body: request.label };
  }
}
