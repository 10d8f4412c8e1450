import {
  closeSync,
  fdatasync,
  fstatSync,
  ftruncateSync,
  openSync,
  readFileSync,
  truncateSync,
  writeSync,
} from "node:fs";

/**
 * A file of JSON lines that grows. A line is safe from the end of this process before `append` returns, unless the
 * disk takes no more: then lines wait here, in their order, and `problem` says why.
 */
export class LineFile {
  readonly #file: string;
  #handle: number | null = null;
  #waiting: string[] = [];
  problem = "";

  constructor(file: string) {
    this.#file = file;
  }

  append(line: string): void {
    this.#waiting.push(line);
    this.flush();
  }

  /** Writes what waits, if there is room again. */
  flush(): void {
    if (this.#waiting.length === 0) return;
    try {
      writeWhole(this.#open(), this.#waiting.map((line) => `${line}\n`).join(""));
      this.#waiting = [];
      this.problem = "";
    } catch (error) {
      this.problem = reasonOf(error as NodeJS.ErrnoException);
      console.error("[sessions] lines wait to be written:", error);
    }
  }

  clear(): void {
    this.#waiting = [];
    this.problem = "";
    ftruncateSync(this.#open());
  }

  read(): string[] {
    return [...this.#text().split("\n").filter(Boolean), ...this.#waiting];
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

/** All of it or nothing: the next line must not begin behind half a one. */
function writeWhole(handle: number, text: string): void {
  const bytes = Buffer.from(text);
  const { size } = fstatSync(handle);
  try {
    for (let at = 0; at < bytes.length; ) at += writeSync(handle, bytes, at);
  } catch (error) {
    ftruncateSync(handle, size);
    throw error;
  }
}

const reasonOf = ({ code, message }: NodeJS.ErrnoException): string =>
  code === "ENOSPC" || code === "EDQUOT"
    ? "The disk with the application's data is full. Make room there, then send a message to go on."
    : `The work can't be kept, so it was stopped: ${message}`;
