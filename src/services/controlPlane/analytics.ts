/** Product analytics: sent in batches, only for signed-in users and never in ghost mode. */
import { buildSettings } from "../../lib/buildSettings.ts";
import { controlPlaneToken } from "../account.ts";
import { loadSettings } from "../settings/appSettings.ts";
import { sendCloudRequest } from "./client.ts";

export interface AnalyticsEvent {
  /** Dotted lower case: "agent.launch". */
  name: string;
  category: string;
  target?: string;
  value?: number;
  props?: Record<string, unknown>;
}

const BATCH_SIZE = 10;
const FLUSH_DELAY_MS = 5_000;
const QUEUE_LIMIT = 200;

/**
 * Made once when the module loads, so batches sent from one page load share it; the clock serves
 * where `randomUUID` is missing.
 */
const sessionId = globalThis.crypto?.randomUUID?.() ?? String(Date.now());
let queue: AnalyticsEvent[] = [];
let timer: ReturnType<typeof setTimeout> | undefined;

export function trackEvent(name: string, fields: Partial<Omit<AnalyticsEvent, "name">> = {}): void {
  if (loadSettings().privacyMode === "ghost" || queue.length >= QUEUE_LIMIT) return;
  queue.push({ name, category: "app", ...fields });
  // The tenth event sends the batch at once. An earlier one starts the timer only if none runs, so
  // the delay counts from the oldest waiting event and later ones don't push it back.
  if (queue.length >= BATCH_SIZE) flushEvents();
  else timer ??= setTimeout(flushEvents, FLUSH_DELAY_MS);
}

function flushEvents(): void {
  clearTimeout(timer);
  timer = undefined;
  // The queue is emptied before the token is checked: what was tracked while signed out is dropped
  // here and can't go out later under an account. A batch that fails isn't put back either.
  const batch = queue;
  queue = [];
  if (!batch.length || !controlPlaneToken()) return;
  const sender = { source: "ide", session_id: sessionId, app_version: buildSettings.version };
  const body = { events: batch.map((event) => ({ ...event, ...sender })) };
  sendCloudRequest("/v1/events", { method: "POST", body, transport: fetch }).catch(() => {});
}

if (typeof document !== "undefined") {
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "hidden") flushEvents();
  });
}
