import { createHash } from "node:crypto";

const digest = (text: string): string => createHash("sha1").update(text).digest("base64");

interface Seen {
  digest: string;
  /** Numbers of the lines that were read. */
  lines: Set<number>;
  isWhole: boolean;
  /** Steps of the conversation that show what is known. */
  steps: Set<object>;
}

/** What an agent last saw of each file, so that it never replaces lines it doesn't know about. */
export class KnownFiles {
  readonly #seen = new Map<string, Seen>();
  #step: object = {};

  /** What is noted from now on stands in this step of the conversation. */
  beginStep(step: object): void {
    this.#step = step;
  }

  /** Forgets whatever stands in none of these steps any more. */
  keepOnly(steps: ReadonlySet<object>): void {
    for (const [file, seen] of this.#seen) {
      if ([...seen.steps].some((step) => !steps.has(step))) this.#seen.delete(file);
    }
  }

  /** The agent wrote the text itself. */
  noteWritten(file: string, text: string): void {
    this.#seen.set(file, {
      digest: digest(text),
      lines: new Set(),
      isWhole: true,
      steps: new Set([this.#step]),
    });
  }

  /** The agent changed a passage; of the rest it knows as much as before. */
  noteEdited(file: string, before: string, after: string): void {
    const seen = this.#seen.get(file);
    if (seen && this.state(file, before) === "current") {
      seen.digest = digest(after);
      seen.steps.add(this.#step);
    } else this.#seen.delete(file);
  }

  noteRead(file: string, text: string, range: { first: number; last: number; total: number }): void {
    const now = digest(text);
    const before = this.#seen.get(file);
    const isAllNow = range.first <= 1 && range.last >= range.total;
    const known =
      before?.digest === now && !isAllNow
        ? before
        : { digest: now, lines: new Set<number>(), isWhole: isAllNow, steps: new Set<object>() };
    for (let line = range.first; line <= range.last; line++) known.lines.add(line);
    known.isWhole ||= known.lines.size >= range.total;
    known.steps.add(this.#step);
    this.#seen.set(file, known);
  }

  state(file: string, text: string): "current" | "changed" | "unknown" {
    const seen = this.#seen.get(file);
    if (!seen?.isWhole) return "unknown";
    return seen.digest === digest(text) ? "current" : "changed";
  }
}
