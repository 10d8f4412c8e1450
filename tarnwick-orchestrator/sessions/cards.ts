import { randomUUID } from "node:crypto";

interface WaitingCard {
  kind: string;
  answer: (decision: unknown) => void;
}

/** Requests that wait for the user. The first answer wins; a later one is taken as a repeated press. */
export class PendingCards {
  readonly #waiting = new Map<string, WaitingCard>();
  readonly #answered = new Set<string>();

  /** `show` puts the request before the user under the given id. */
  ask<T>(
    kind: string,
    signal: AbortSignal,
    show: (id: string) => void,
  ): Promise<{ id: string; decision: T }> {
    const id = randomUUID();
    return new Promise((resolve, reject) => {
      const cancel = () => {
        this.#waiting.delete(id);
        reject(signal.reason);
      };
      if (signal.aborted) {
        cancel();
        return;
      }
      signal.addEventListener("abort", cancel, { once: true });
      this.#waiting.set(id, {
        kind,
        answer: (decision) => {
          signal.removeEventListener("abort", cancel);
          resolve({ id, decision: decision as T });
        },
      });
      show(id);
    });
  }

  /** Whether the card took this answer or had one already. */
  resolve(id: string, kind: string, decision: unknown): boolean {
    const card = this.#waiting.get(id);
    if (card?.kind !== kind) return this.#answered.has(id);
    this.#waiting.delete(id);
    this.#answered.add(id);
    card.answer(decision);
    return true;
  }
}
