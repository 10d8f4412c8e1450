import { showToast } from "../../app/notices/notices.ts";
import type { ListedSession } from "../types.ts";
import { onSaveTrouble, persistSessions, persistSessionsAtOnce } from "./sessionFiles.ts";

const SAVE_DELAY_MS = 250;
const LONGEST_WAIT_MS = 2000;
/** Writing a very long session costs time on the UI's thread: rest this many times as long as it took. */
const REST_FACTOR = 15;

/** What can't be asked of the agent service again: whether a session is at work, and what the user has left for it. */
const statesOf = (list: ListedSession[]) =>
  JSON.stringify(list.map(({ id, status, queued = [] }) => [id, status, ...queued]));

/**
 * Saves shortly after the latest change, but also while changes never stop coming; a session that begins or
 * ends, or whose queue changes, is saved at once, for the application may be gone the next moment.
 */
export class SessionSaver {
  private timer: ReturnType<typeof setTimeout> | undefined;
  private firstUnsaved = 0;
  private restUntil = 0;
  private latest: ListedSession[] = [];
  private isPending = false;
  private savedStates = "";
  private dismissTrouble: (() => void) | undefined;
  private readonly stopWatching = onSaveTrouble((isWaiting) => this.tellTrouble(isWaiting));

  constructor() {
    // Not "pagehide": what a page tells the shell from there on no longer arrives.
    window.addEventListener("beforeunload", this.leave);
  }

  schedule(list: ListedSession[]): void {
    const now = Date.now();
    if (!this.isPending) this.firstUnsaved = now;
    this.isPending = true;
    this.latest = list;
    const states = statesOf(list);
    if (states !== this.savedStates) {
      this.savedStates = states;
      this.flush();
      return;
    }
    clearTimeout(this.timer);
    const due = Math.max(Math.min(now + SAVE_DELAY_MS, this.firstUnsaved + LONGEST_WAIT_MS), this.restUntil);
    this.timer = setTimeout(this.flush, Math.max(0, due - now));
  }

  readonly flush = (): void => {
    clearTimeout(this.timer);
    if (!this.isPending) return;
    this.isPending = false;
    const started = performance.now();
    persistSessions(this.latest);
    this.restUntil = Date.now() + (performance.now() - started) * REST_FACTOR;
  };

  private tellTrouble(isWaiting: boolean): void {
    if (isWaiting) {
      this.dismissTrouble ??= showToast({
        kind: "error",
        duration: 0,
        text: "Your conversations can't be saved: the disk doesn't take them, perhaps because it is full. Tarnwick keeps trying.",
      });
    } else {
      this.dismissTrouble?.();
      this.dismissTrouble = undefined;
    }
  }

  private readonly leave = (): void => persistSessionsAtOnce(this.latest);

  dispose(): void {
    this.flush();
    this.stopWatching();
    window.removeEventListener("beforeunload", this.leave);
  }
}
