/** How long something took or has been quiet. The three are read in different places and round differently. */
import type { AgentSession } from "../../agents/types.ts";

const wholeSeconds = (ms: number) => Math.max(0, Math.round(ms / 1000));

/** Of a finished prompt: "1m 5s". */
export function formatElapsed(ms: number): string {
  const seconds = wholeSeconds(ms);
  const minutes = Math.floor(seconds / 60);
  if (minutes === 0) return `${seconds}s`;
  if (minutes >= 60) return `${Math.floor(minutes / 60)}h ${minutes % 60}m`;
  return seconds % 60 ? `${minutes}m ${seconds % 60}s` : `${minutes}m`;
}

/** Of a silence: seconds matter only at its beginning. */
export function formatQuietTime(ms: number): string {
  const seconds = wholeSeconds(ms);
  if (seconds < 90) return `${seconds}s`;
  const minutes = Math.floor(seconds / 60);
  if (minutes < 60) return `${minutes}m`;
  return minutes % 60 ? `${Math.floor(minutes / 60)}h ${minutes % 60}m` : `${Math.floor(minutes / 60)}h`;
}

/** Of the newest turn, beside a running clock: its width stays the same. */
export function turnDurationText(
  { turnStartedAt, createdAt, finishedAt }: Pick<AgentSession, "turnStartedAt" | "createdAt" | "finishedAt">,
  now = Date.now(),
): string {
  const seconds = wholeSeconds((finishedAt ?? now) - (turnStartedAt ?? createdAt));
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${seconds % 60}s`;
}
