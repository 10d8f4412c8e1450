import type { AgentSession } from "../types.ts";
import { persistSessions } from "./sessionFiles.ts";

const SAVE_DELAY_MS = 250;
const LONGEST_WAIT_MS = 2000;
/** Writing a very long session costs time on the UI's thread: rest this many times as long as it took. */
const REST_FACTOR = 15;

/** Saves shortly after the latest change, but also while changes never stop coming. */
export class SessionSaver {
  private timer: ReturnType<typeof setTimeout> | undefined;
  private firstUnsaved = 0;
  private restUntil = 0;
  private pending: AgentSession[] | null = null;

  constructor() {
    window.addEventListener("pagehide", this.flush);
  }

  schedule(list: AgentSession[]): void {
    const now = Date.now();
    if (!this.pending) this.firstUnsaved = now;
    this.pending = list;
    clearTimeout(this.timer);
    const due = Math.max(Math.min(now + SAVE_DELAY_MS, this.firstUnsaved + LONGEST_WAIT_MS), this.restUntil);
    this.timer = setTimeout(this.flush, Math.max(0, due - now));
  }

  readonly flush = (): void => {
    clearTimeout(this.timer);
    if (!this.pending) return;
    const started = performance.now();
    const list = this.pending;
    this.pending = null;
    persistSessions(list);
    this.restUntil = Date.now() + (performance.now() - started) * REST_FACTOR;
  };

  dispose(): void {
    this.flush();
    window.removeEventListener("pagehide", this.flush);
  }
}
