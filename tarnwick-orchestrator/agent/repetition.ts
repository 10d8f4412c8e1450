const MOST = 10;
const MOST_REPEATED = 5;
const HINT_AT = 3;
/** Asking again and again about something that takes its time is no circle. */
const SLOW_MS = 5000;
const WAITS = /\bsleep\b/i;
const WAITED_MS = 900;

/** Notices a model that goes round in a circle, however large: small ones do, and every round costs. */
export class Repetition {
  readonly #known = new Set<string>();
  /** Steps since the last one that was new. After that one, each may tell something else than before, but only once. */
  #old: string[] = [];

  /** After a step: gives words for the model when it has done the same again and again. */
  note(calls: readonly string[]): string {
    const step = [...calls].sort().join("\n");
    this.#old = this.#known.has(step) ? [...this.#old, step] : [];
    this.#known.add(step);
    const times = this.#old.filter((earlier) => earlier === step).length + 1;
    return times >= HINT_AT
      ? `You have done exactly this ${times} times. Try something else, or say what keeps you from going on.`
      : "";
  }

  /** Once the step is kept: fails when it was one too many. */
  end(tookMs: number): void {
    const hasWaited = tookMs >= WAITED_MS && WAITS.test(this.#old.at(-1) ?? "");
    if (tookMs >= SLOW_MS || hasWaited) {
      this.#known.clear();
      this.#old = [];
    }
    const steps = this.#old.length + 1;
    if (steps >= MOST && this.#old.length - new Set(this.#old).size >= MOST_REPEATED)
      throw new Error(
        `The agent did the same things again and again, ${steps} steps long, without getting any further, so it was stopped.`,
      );
  }
}
