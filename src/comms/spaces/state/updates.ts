/** Fetches what is new, one question at a time, and asks again when somebody wanted to know meanwhile. */
import {
  getSpacesUpdatesCursor,
  pollSpacesUpdates,
  type SpacesUpdates,
  type SpacesUpdatesCursor,
} from "../client.ts";

/** While the live channel announces changes, and without it. */
const LIVE_POLL_MS = 20_000;
const FALLBACK_POLL_MS = 3000;
/** A burst of notices costs one question. */
const BURST_MS = 120;

/** What an answer costs the server, at most. */
const ANSWER_MS = 5;

export const spreadMs = (readers = 1): number => Math.random() * readers * ANSWER_MS;

export interface UpdatesPoller {
  pollNow(): Promise<void>;
  /** `readers`: how many are told of the same, and had better not ask at once. */
  pollSoon(readers?: number): void;
  setLive(isLive: boolean): void;
  stop(): void;
}

interface PollerOptions {
  apply(updates: SpacesUpdates): Promise<void> | void;
  /** There is a first cursor: what was loaded before it may lack what came in between. */
  onStart(): Promise<void> | void;
}

export function createUpdatesPoller({ apply, onStart }: PollerOptions): UpdatesPoller {
  let cursor: SpacesUpdatesCursor | null = null;
  let isRunning = false;
  let isAskedAgain = false;
  let isStopped = false;
  let soon: ReturnType<typeof setTimeout> | undefined;
  let retry: typeof soon;

  const pollOnce = async (): Promise<void> => {
    if (!cursor) {
      cursor = await getSpacesUpdatesCursor();
      await onStart();
      return;
    }
    const updates = await pollSpacesUpdates(cursor);
    if (isStopped) return;
    const { latest_id, changes_latest, more } = updates;
    cursor = { latest_id, changes_latest };
    isAskedAgain ||= Boolean(more);
    await apply(updates);
  };

  const pollNow = async () => {
    isAskedAgain = true;
    if (isRunning) return;
    clearTimeout(retry);
    isRunning = true;
    try {
      while (isAskedAgain && !isStopped) {
        isAskedAgain = false;
        await pollOnce();
      }
    } catch {
      // What is announced once isn't announced again.
      if (!isStopped) retry = setTimeout(() => void pollNow(), FALLBACK_POLL_MS);
    } finally {
      isRunning = false;
    }
  };

  const repeat = (ms: number) => setInterval(() => void pollNow(), ms);
  let timer = repeat(FALLBACK_POLL_MS);
  void pollNow();
  return {
    pollNow,
    pollSoon(readers) {
      soon ??= setTimeout(() => {
        soon = undefined;
        void pollNow();
      }, BURST_MS + spreadMs(readers));
    },
    setLive(isLive) {
      clearInterval(timer);
      timer = repeat(isLive ? LIVE_POLL_MS : FALLBACK_POLL_MS);
    },
    stop() {
      isStopped = true;
      clearInterval(timer);
      clearTimeout(soon);
      clearTimeout(retry);
    },
  };
}
