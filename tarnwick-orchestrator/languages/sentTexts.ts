import type { SentText } from "../../src/lib/orchestratorApi.ts";

const MOST_TEXTS = 20;

/** Texts that windows have sent whole, after which they name only what has changed since. */
export class SentTexts {
  readonly #texts = new Map<string, string>();

  /** Undefined where the text has to be sent whole again. */
  read({ text, base, changes }: SentText): string | undefined {
    if (base === undefined) return text;
    const known = changes ? this.#texts.get(base) : text;
    if (known === undefined) return undefined;
    // The one that was used last is forgotten last.
    this.#texts.delete(base);
    this.#texts.set(base, known);
    const [oldest] = this.#texts.keys();
    if (this.#texts.size > MOST_TEXTS && oldest !== undefined) this.#texts.delete(oldest);
    return (changes ?? []).reduce(
      (now, [offset, length, added]) => now.slice(0, offset) + added + now.slice(offset + length),
      known,
    );
  }
}
