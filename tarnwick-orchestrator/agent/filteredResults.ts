/** What a tool has given may be what a model server's filter refuses, and then every request after it, too. */
import { cutTo } from "./compaction.ts";
import type { Entry } from "./history.ts";

/** In place of a result. */
export const FILTERED_RESULT =
  "(The model server's filter refused this result, so it was left out. Go on without it, and don't read it again.)";
export const FILTER_NOTICE =
  "This goes on without what a tool has given last: the filter of the model's server refuses it.";
/** Steps whose results are tried without, before the refusal counts. */
const MOST_STEPS = 3;

/** Results that are left out of the requests; they are lost only once the server has answered without them. */
export class FilteredResults {
  readonly #results = new Set<Entry>();
  #steps = 0;

  has(entry: Entry): boolean {
    return this.#results.has(entry);
  }

  /** Of the newest step that still has some. False when they can't be the reason. */
  addNewest(entries: readonly Entry[]): boolean {
    const isLeft = (entry: Entry) => entry.role === "tool" && !entry.said && !this.has(entry);
    const last = entries.findLastIndex(isLeft);
    if (last < 0 || this.#steps === MOST_STEPS) return false;
    this.#steps += 1;
    const step = entries.findLastIndex(({ role }, index) => index < last && role !== "tool");
    for (const entry of entries.slice(step + 1, last + 1)) if (isLeft(entry)) this.#results.add(entry);
    return true;
  }

  clear(): void {
    this.#results.clear();
    this.#steps = 0;
  }

  /** The conversation without them; null where nothing was left out. */
  take(entries: readonly Entry[]): Entry[] | null {
    if (this.#results.size === 0) return null;
    const limitOf = (entry: Entry) => (this.has(entry) ? 0 : Number.POSITIVE_INFINITY);
    const without = cutTo(entries, limitOf, () => FILTERED_RESULT);
    this.clear();
    return without;
  }
}
