import { mkdirSync, readFileSync } from "node:fs";
import path from "node:path";
import type { AgentSpec, TurnOptions } from "../../src/lib/orchestratorApi.ts";
import { writeFileAtomic } from "../../system/atomicFile.ts";
import type { Message } from "../model/conversation.ts";

/** What of a session outlives the process. */
export interface SessionRecord {
  id: string;
  status: "running" | "completed" | "failed" | "cancelled";
  root: string;
  extraRoots: string[];
  allow: string[];
  deny: string[];
  agents: AgentSpec[];
  maxConcurrency: number;
  options: Omit<TurnOptions, "images">;
  /** Only in records of earlier versions; now it has a file of its own. */
  conversation?: Message[];
  spentUsd: number;
  /** Of the newest message, as its sender named it. */
  messageId?: string;
  /** Of all model calls; absent in records of earlier versions. */
  usedTokens?: number;
}

export function readRecord(folder: string): SessionRecord | null {
  try {
    return JSON.parse(readFileSync(path.join(folder, "session.json"), "utf8")) as SessionRecord;
  } catch {
    return null;
  }
}

/** Writes the newest state of a record; states that come while it writes are joined. */
export class RecordFile {
  readonly #file: string;
  #next: string | null = null;
  #writing: Promise<void> | null = null;

  constructor(folder: string) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    this.#file = path.join(folder, "session.json");
  }

  get isWriting(): boolean {
    return this.#writing !== null;
  }

  save(record: SessionRecord): Promise<void> {
    this.#next = JSON.stringify(record);
    this.#writing ??= this.#write().finally(() => {
      this.#writing = null;
    });
    return this.#writing;
  }

  async #write(): Promise<void> {
    while (this.#next !== null) {
      const text = this.#next;
      this.#next = null;
      try {
        await writeFileAtomic(this.#file, text, { mode: 0o600 });
      } catch (error) {
        console.error("[sessions] a session could not be saved:", error);
      }
    }
  }
}
