import { closeSync, ftruncateSync, openSync, readFileSync, truncateSync, writeSync } from "node:fs";

/** A file of JSON lines that grows. A line is safe from the end of this process before `append` returns. */
export class LineFile {
  readonly #file: string;
  #handle: number | null = null;

  constructor(file: string) {
    this.#file = file;
  }

  append(line: string): void {
    writeSync(this.#open(), `${line}\n`);
  }

  clear(): void {
    ftruncateSync(this.#open());
  }

  read(): string[] {
    return this.#text().split("\n").filter(Boolean);
  }

  /** Drops the line that an earlier process may not have finished. */
  mend(): void {
    const text = this.#text();
    const whole = text.slice(0, text.lastIndexOf("\n") + 1);
    if (whole.length < text.length) truncateSync(this.#file, Buffer.byteLength(whole));
  }

  /** Until the next line. */
  close(): void {
    if (this.#handle !== null) closeSync(this.#handle);
    this.#handle = null;
  }

  #open(): number {
    this.#handle ??= openSync(this.#file, "a", 0o600);
    return this.#handle;
  }

  #text(): string {
    try {
      return readFileSync(this.#file, "utf8");
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return "";
      throw error;
    }
  }
}
