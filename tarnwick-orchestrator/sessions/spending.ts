import { formatUsd } from "../../src/lib/format/money.ts";

/** Where prices aren't known, this is the only end of an agent that makes up ever new things to do. */
const STEPS = 200;

export interface Sum {
  kind: "cost" | "steps";
  text: string;
}

/** Adds up what a prompt takes and asks the user each time another part of the allowance is used up. */
export class Spending {
  readonly #chunkUsd: number;
  readonly #askToGoOn: (sum: Sum) => Promise<void>;
  #nextPauseUsd: number;
  #spentUsd = 0;
  #steps = 0;
  #pause: Promise<void> | null = null;

  /** `chunkUsd` 0: cost doesn't matter. `askToGoOn` rejects when the user has had enough. */
  constructor(chunkUsd: number, askToGoOn: (sum: Sum) => Promise<void>) {
    this.#chunkUsd = chunkUsd;
    this.#nextPauseUsd = chunkUsd;
    this.#askToGoOn = askToGoOn;
  }

  /** One answer of a model. Agents that run side by side all wait for the user's one. */
  async book(costUsd: number): Promise<void> {
    this.#spentUsd += costUsd;
    this.#steps += 1;
    const sum = this.#reached();
    if (sum)
      this.#pause ??= this.#askToGoOn(sum).finally(() => {
        this.#pause = null;
      });
    await this.#pause;
  }

  #reached(): Sum | null {
    if (this.#chunkUsd > 0 && this.#spentUsd >= this.#nextPauseUsd) {
      this.#nextPauseUsd = (Math.floor(this.#spentUsd / this.#chunkUsd) + 1) * this.#chunkUsd;
      return { kind: "cost", text: formatUsd(this.#spentUsd) };
    }
    return this.#steps % STEPS === 0 ? { kind: "steps", text: `${this.#steps} steps` } : null;
  }
}
