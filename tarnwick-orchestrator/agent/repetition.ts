const MOST = 10;
const HINT_AT = 3;
/** Asking again and again about something that takes its time is no circle. */
const SLOW_MS = 5000;

/** Notices a model that goes round in a circle: small ones do, and every round costs. */
export class Repetition {
  #last = "";
  #count = 0;

  /** Gives words for the model when it has done the same with the same result again and again. */
  note(step: string, tookMs: number): string {
    this.#count = step === this.#last && tookMs < SLOW_MS ? this.#count + 1 : 1;
    this.#last = step;
    if (this.#count >= MOST) {
      throw new Error(`The agent did the same ${MOST} times without getting any further, so it was stopped.`);
    }
    return this.#count >= HINT_AT
      ? `You have done exactly this ${this.#count} times with the same result. Try something else, or say what keeps you from going on.`
      : "";
  }
}
