import { createHash } from "node:crypto";

const digest = (text: string): string => createHash("sha1").update(text).digest("base64");

/** What an agent last saw of each file, so that it never replaces changes it doesn't know about. */
export class KnownFiles {
  readonly #seen = new Map<string, string>();

  note(file: string, text: string): void {
    this.#seen.set(file, digest(text));
  }

  state(file: string, text: string): "current" | "changed" | "unknown" {
    const seen = this.#seen.get(file);
    if (seen === undefined) return "unknown";
    return seen === digest(text) ? "current" : "changed";
  }
}
