import { formatUsd } from "../../src/lib/format/money.ts";

/** Adds up what a prompt costs and asks the user each time another part of the allowance is spent. */
export class Spending {
  readonly #chunkUsd: number;
  readonly #askToGoOn: (spent: string) => Promise<void>;
  #nextPauseUsd: number;
  #spentUsd = 0;
  #pause: Promise<void> | null = null;

  /** `chunkUsd` 0: never ask. `askToGoOn` rejects when the user has had enough. */
  constructor(chunkUsd: number, askToGoOn: (spent: string) => Promise<void>) {
    this.#chunkUsd = chunkUsd;
    this.#nextPauseUsd = chunkUsd;
    this.#askToGoOn = askToGoOn;
  }

  /** Agents that run side by side all wait for the one answer. */
  async book(costUsd: number): Promise<void> {
    this.#spentUsd += costUsd;
    if (this.#chunkUsd > 0 && this.#spentUsd >= this.#nextPauseUsd) {
      this.#nextPauseUsd = (Math.floor(this.#spentUsd / this.#chunkUsd) + 1) * this.#chunkUsd;
      this.#pause ??= this.#askToGoOn(formatUsd(this.#spentUsd)).finally(() => {
        this.#pause = null;
      });
    }
    await this.#pause;
  }
}
