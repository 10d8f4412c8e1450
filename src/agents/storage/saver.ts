import type { AgentSession } from "../types.ts";
import { persistSessions, persistSessionsAtOnce } from "./sessionFiles.ts";

const SAVE_DELAY_MS = 250;
const LONGEST_WAIT_MS = 2000;
/** Writing a very long session costs time on the UI's thread: rest this many times as long as it took. */
const REST_FACTOR = 15;

/** Saves shortly after the latest change, but also while changes never stop coming. */
export class SessionSaver {
  private timer: ReturnType<typeof setTimeout> | undefined;
  private firstUnsaved = 0;
  private restUntil = 0;
  private latest: AgentSession[] = [];
  private isPending = false;

  constructor() {
    window.addEventListener("pagehide", this.leave);
  }

  schedule(list: AgentSession[]): void {
    const now = Date.now();
    if (!this.isPending) this.firstUnsaved = now;
    this.isPending = true;
    this.latest = list;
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

  private readonly leave = (): void => persistSessionsAtOnce(this.latest);

  dispose(): void {
    this.flush();
    window.removeEventListener("pagehide", this.leave);
  }
}
