/** Notices an answer that would never end: small models fall into that, and some servers let them go on for ever. */

/** No usual model may write more at once, whatever its window. */
const MOST_TOKENS = 200_000;
/** Where a server lets the window roll, a good answer may be longer than a small one. */
const LEAST_TOKENS = 16_000;
/** More than any text has: the count is an estimate, and a good answer must never be cut. */
const MOST_CHARACTERS_PER_TOKEN = 8;

/** Tables and generated files have many like lines. Nobody wants so much of nothing else. */
const SURELY_CIRCLING = 50_000;
const LOOK_EVERY = 10_000;
const LEAST_TIMES = 10;
/** Much less will do where the answer also ran into the model's limit. */
const CIRCLING_AT_LIMIT = 4000;

/** Whether a text is one passage again and again. */
function isCircle(text: string): boolean {
  // For each beginning of the text, how much of its start it ends with.
  const ends = new Int32Array(text.length);
  let length = 0;
  for (let at = 1; at < text.length; at++) {
    while (length > 0 && text[at] !== text[length]) length = ends[length - 1] ?? 0;
    if (text[at] === text[length]) length += 1;
    ends[at] = length;
  }
  return (text.length - length) * LEAST_TIMES <= text.length;
}

export class EndWatch {
  readonly #most: number;
  #length = 0;
  #tail = "";
  #next = SURELY_CIRCLING;

  /** `window`: of the model, in tokens; 0 when unknown. */
  constructor(window = 0) {
    const tokens = window > 0 ? Math.max(LEAST_TOKENS, Math.min(window, MOST_TOKENS)) : MOST_TOKENS;
    this.#most = tokens * MOST_CHARACTERS_PER_TOKEN;
  }

  /** How many characters have come. */
  get length(): number {
    return this.#length;
  }

  /** More of the answer. False when it had better be stopped: what came before was too much already. */
  add(text: string): boolean {
    if (!text) return true;
    const isTooLong = this.#length > this.#most;
    const isDue = this.#length >= this.#next;
    if (isDue) {
      this.#next = this.#length + LOOK_EVERY;
      this.#tail = this.#tail.slice(-SURELY_CIRCLING);
    }
    if (isTooLong || (isDue && isCircle(this.#tail))) return false;
    this.#length += text.length;
    this.#tail += text;
    return true;
  }

  /** For an answer that reached the model's limit: to go on would only bring more of the same. */
  get isCircling(): boolean {
    const length = Math.min(SURELY_CIRCLING, Math.floor(this.#length / 2));
    return length >= CIRCLING_AT_LIMIT && isCircle(this.#tail.slice(-length));
  }
}
