import {
  closeSync,
  fdatasync,
  ftruncateSync,
  openSync,
  readFileSync,
  truncateSync,
  writeSync,
} from "node:fs";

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

  /** Drops what an earlier process may not have finished, and what a power cut has left of the last lines. */
  mend(): void {
    const lines = this.#text().split("\n");
    const rest = lines.pop();
    const torn = lines.findIndex((line) => !line.startsWith("{") || !line.endsWith("}"));
    if (torn < 0 && !rest) return;
    const whole = lines.slice(0, torn < 0 ? lines.length : torn).map((line) => `${line}\n`);
    truncateSync(this.#file, Buffer.byteLength(whole.join("")));
  }

  /** Until the next line. */
  close(): void {
    const handle = this.#handle;
    this.#handle = null;
    // The disk takes its time, and nobody has to wait for it.
    if (handle !== null) fdatasync(handle, () => closeSync(handle));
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
