import type {
  SessionEvent,
  SessionEventFields,
  SessionEventOf,
  SessionEventType,
} from "../../src/lib/sessionEvents.ts";
import { LineFile } from "./lineFile.ts";

export type EventListener = (line: string) => void;

/** ISO 8601 with microseconds. */
function timeText(micros: number): string {
  const millis = Math.floor(micros / 1000);
  const rest = String(micros % 1000).padStart(3, "0");
  return new Date(millis).toISOString().replace("Z", `${rest}Z`);
}

/**
 * The events of a session's current turn, one JSON line each, in a file.
 *
 * Every reader gets the very same lines from the turn's first event on, so one that reconnects misses nothing and
 * can drop what it already has. Clients tell events apart by type, id and time, hence a time is never given twice.
 */
export class EventLog {
  readonly #file: LineFile;
  readonly #sessionId: string;
  readonly #listeners = new Set<EventListener>();
  #lastMicros = 0;
  #count = 0;
  lastLine = "";

  constructor(file: string, sessionId: string) {
    this.#file = new LineFile(file);
    this.#sessionId = sessionId;
  }

  /** Continues the log of an earlier process, without the line it may not have finished. */
  static reopen(file: string, sessionId: string): EventLog {
    const log = new EventLog(file, sessionId);
    log.#file.mend();
    log.lastLine = log.#file.read().at(-1) ?? "";
    if (log.lastLine) {
      const last = JSON.parse(log.lastLine) as SessionEvent;
      log.#lastMicros = Date.parse(last.at) * 1000 + 999;
    }
    return log;
  }

  /** Forgets the earlier turn: its end, sent again, would end the new one. */
  startTurn(): void {
    this.#file.clear();
    this.lastLine = "";
  }

  append<T extends SessionEventType>(
    type: T,
    agentId: string | null,
    fields: SessionEventFields<T>,
    id?: string,
  ): void {
    this.#lastMicros = Math.max(Date.now() * 1000, this.#lastMicros + 1);
    this.#count += 1;
    this.lastLine = JSON.stringify({
      id: id ?? `${this.#lastMicros.toString(36)}-${this.#count}`,
      session_id: this.#sessionId,
      agent_id: agentId,
      at: timeText(this.#lastMicros),
      ts: Math.floor(this.#lastMicros / 1000),
      type,
      ...fields,
    });
    this.#file.append(this.lastLine);
    for (const listener of [...this.#listeners]) listener(this.lastLine);
  }

  /** The turn's events of this type, perhaps from an earlier process. */
  told<T extends SessionEventType>(type: T): SessionEventOf<T>[] {
    const events = this.#file.read().map((line) => JSON.parse(line) as SessionEvent);
    return events.filter((event) => event.type === type) as SessionEventOf<T>[];
  }

  has(type: SessionEventType, id: string): boolean {
    return this.told(type).some((event) => event.id === id);
  }

  /** How the turn has ended; null when it hasn't. */
  get outcome(): "completed" | "failed" | null {
    if (!this.lastLine) return null;
    const { type, agent_id } = JSON.parse(this.lastLine) as SessionEvent;
    if (type === "session_completed") return "completed";
    return type === "agent_failed" && agent_id === null ? "failed" : null;
  }

  /** Gives the turn's events so far and then every further one; returns the end of it. */
  subscribe(listener: EventListener): () => void {
    for (const line of this.#file.read()) listener(line);
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  close(): void {
    this.#file.close();
  }
}
