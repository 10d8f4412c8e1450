const MOST = 10;
const HINT_AT = 3;
/** Among so many steps a step counts as a repetition. */
const REMEMBERED = 20;
/** Asking again and again about something that takes its time is no circle. */
const SLOW_MS = 5000;

/** Notices a model that goes round in a circle, however large: small ones do, and every round costs. */
export class Repetition {
  #steps: string[] = [];
  /** Steps since the last one that was new. */
  #stale = 0;

  /** Before a step: gives words for the model when it has done the same again and again. */
  begin(step: string): string {
    const before = this.#steps.filter((earlier) => earlier === step).length;
    this.#stale = before > 0 ? this.#stale + 1 : 0;
    this.#steps = [...this.#steps, step].slice(-REMEMBERED);
    return before + 1 >= HINT_AT && this.#stale + 1 >= HINT_AT
      ? `You have done exactly this ${before + 1} times. Try something else, or say what keeps you from going on.`
      : "";
  }

  /** After it. */
  end(tookMs: number): void {
    if (tookMs >= SLOW_MS) this.forget();
    if (this.#stale + 1 >= MOST)
      throw new Error(
        `The agent did the same things again and again, ${MOST} steps long, without getting any further, so it was stopped.`,
      );
  }

  /** What was done may have to be done again. */
  forget(): void {
    this.#steps = [];
    this.#stale = 0;
  }
}
