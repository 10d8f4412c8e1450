import { mkdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs";
import path from "node:path";
import { deserialize, serialize } from "node:v8";

const PULSE_MS = 1000;

/** What is known of commands at work, in a file: should this process be killed, the next one can tell what they did. */
export class WorkNotes<T> {
  readonly #file: string;
  #pulse: NodeJS.Timeout | undefined;

  constructor(file: string) {
    this.#file = file;
  }

  write(known: T): void {
    try {
      mkdirSync(path.dirname(this.#file), { recursive: true, mode: 0o700 });
      writeFileSync(this.#file, serialize(known), { mode: 0o600 });
      this.#pulse ??= setInterval(() => this.#beat(), PULSE_MS).unref();
    } catch (error) {
      console.warn("[changes] a command goes on without notes:", error);
      this.remove();
    }
  }

  /** `livedUntil`: when the process that wrote them was still there. Null where nothing whole is noted. */
  read(): { known: T; livedUntil: number } | null {
    try {
      return { known: deserialize(readFileSync(this.#file)) as T, livedUntil: statSync(this.#file).mtimeMs };
    } catch {
      return null;
    }
  }

  remove(): void {
    clearInterval(this.#pulse);
    this.#pulse = undefined;
    rmSync(this.#file, { force: true });
  }

  #beat(): void {
    const now = new Date();
    try {
      utimesSync(this.#file, now, now);
    } catch {
      this.remove();
    }
  }
}
