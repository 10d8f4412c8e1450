/** What to tell the user about an agent that has been silent for long. */
import type { AgentSession } from "../../agents/types.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { formatQuietTime } from "./durations.ts";

export const STALL_THRESHOLD_MS = 120_000;

/** What the service says of the session; "unknown" until it was asked. */
export type SessionLiveness = "unknown" | "alive" | "gone" | "unreachable";

export interface StallFacts {
  liveness: SessionLiveness;
  quietMs: number;
  awaitingUser: boolean;
  runningCommand: string;
  pendingTool: string | undefined;
  lastEventType: SessionEvent["type"] | undefined;
}

export interface StallNotice {
  tone: "info" | "warn";
  text: string;
  canStop: boolean;
}

/** Since when nothing has come from the agent. What came before the newest prompt belongs to another turn. */
export function quietSince({
  events,
  turnStartedAt,
  createdAt,
}: Pick<AgentSession, "events" | "turnStartedAt" | "createdAt">): number {
  return Math.max(Date.parse(events.at(-1)?.at ?? "") || 0, turnStartedAt ?? createdAt);
}

const MAX_LOOKED_AT = 40;

/** The tool whose result a quiet session waits for. */
export function lastPendingToolName(events: readonly SessionEvent[]): string | undefined {
  for (const event of events.slice(-MAX_LOOKED_AT).reverse()) {
    if (event.type === "tool_result") return undefined;
    if (event.type === "tool_call") return event.tool;
  }
  return undefined;
}

function stallActivityText({ runningCommand, pendingTool, lastEventType }: StallFacts): string {
  if (runningCommand) return `Still running \`${runningCommand}\``;
  if (pendingTool) return `Still working on ${pendingTool}`;
  if (lastEventType === "thinking") return "Still thinking";
  if (lastEventType === "token") return "Still writing a response";
  if (lastEventType === "diff" || lastEventType === "apply_state") return "Still applying edits";
  return "Still working";
}

export function stallNotice(facts: StallFacts): StallNotice | null {
  const { liveness, quietMs, awaitingUser } = facts;
  if (awaitingUser || !(quietMs >= STALL_THRESHOLD_MS) || liveness === "unknown") return null;
  const quiet = formatQuietTime(quietMs);
  switch (liveness) {
    case "alive":
      return {
        tone: "info",
        canStop: true,
        text: `${stallActivityText(facts)} — no output for ${quiet}. The session is still running.`,
      };
    case "gone":
      return {
        tone: "warn",
        canStop: false,
        text: `The agent stopped without finishing — its session is no longer running after ${quiet} of silence. Send a follow-up to continue.`,
      };
    case "unreachable":
      return {
        tone: "warn",
        canStop: true,
        text: `Lost contact with the workspace service after ${quiet} of silence. It may have restarted — reopen the app if this doesn't clear.`,
      };
  }
}
