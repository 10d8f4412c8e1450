import { createHash } from "node:crypto";

const digest = (text: string): string => createHash("sha1").update(text).digest("base64");

interface Seen {
  digest: string;
  /** Numbers of the lines that were read. */
  lines: Set<number>;
  isWhole: boolean;
}

/** What an agent last saw of each file, so that it never replaces lines it doesn't know about. */
export class KnownFiles {
  readonly #seen = new Map<string, Seen>();

  /** The agent wrote the text itself. */
  noteWritten(file: string, text: string): void {
    this.#seen.set(file, { digest: digest(text), lines: new Set(), isWhole: true });
  }

  /** The agent changed a passage; of the rest it knows as much as before. */
  noteEdited(file: string, before: string, after: string): void {
    if (this.state(file, before) === "current") this.noteWritten(file, after);
    else this.#seen.delete(file);
  }

  noteRead(file: string, text: string, range: { first: number; last: number; total: number }): void {
    const now = digest(text);
    const before = this.#seen.get(file);
    const known = before?.digest === now ? before : { digest: now, lines: new Set<number>(), isWhole: false };
    for (let line = range.first; line <= range.last; line++) known.lines.add(line);
    known.isWhole ||= known.lines.size >= range.total;
    this.#seen.set(file, known);
  }

  state(file: string, text: string): "current" | "changed" | "unknown" {
    const seen = this.#seen.get(file);
    if (!seen?.isWhole) return "unknown";
    return seen.digest === digest(text) ? "current" : "changed";
  }
}
