import { readFile } from "node:fs/promises";
import { mergeText } from "../../src/lib/mergeText.ts";
import { writeFileAtomic } from "../../system/atomicFile.ts";
import { type FileState, keptState, stateBeside, textOf } from "./fileState.ts";
import type { KeptFiles } from "./keptFiles.ts";

/** What was done to a file at one time. */
export interface Change {
  before: FileState | null;
  after: FileState | null;
  order: number;
  /** Work that isn't committed was only put aside by it, or brought back. */
  isAside?: boolean;
  /** The file lay there before. */
  movedFrom?: string;
}

/** By the names of kept states: there may be many, and large ones. */
interface Named {
  before: string | null;
  after: string | null;
}

const nameOf = (state: FileState | null) => state?.name ?? null;

/** What of a change brings back what an earlier one has put aside; null when nothing does. */
async function partBack(aside: Named, change: Change, kept: KeptFiles): Promise<Change[] | null> {
  const all = [{ ...change, isAside: true }];
  if (nameOf(change.after) === aside.before) return all;
  const [from, to] = [await keptState(aside.before, kept), await keptState(aside.after, kept)];
  if (!from || !to) return null;
  const [past, text, own, committed] = [change.before, change.after, from, to].map(textOf);
  if (typeof past !== "string" || typeof text !== "string") return null;
  if (typeof own !== "string" || typeof committed !== "string") return null;
  const back = mergeText(past, committed, own);
  if (back.text === text) return all;
  const without = mergeText(text, own, committed);
  // Rather too little is taken for the agent's own than too much.
  if (without.clashes) return back.clashes ? all : null;
  if (without.text === text || without.text === null) return null;
  const between = stateBeside(Buffer.from(without.text), change.after);
  return [
    { ...change, after: between, order: change.order - 0.5 },
    { ...change, before: between, isAside: true },
  ].filter(({ before, after }) => nameOf(before) !== nameOf(after));
}

/**
 * Agents put the work of others aside for a while, with a stash or a copy. That doesn't make it theirs, also when it comes
 * back after the service has ended.
 */
export class WorkAside {
  readonly #kept: KeptFiles;
  readonly #place: string;
  #changes: Promise<Map<string, Named[]>> | undefined;
  #saved = Promise.resolve();
  /** One that hasn't begun holds all that is noted until then. */
  #saving: Promise<void> | undefined;

  /** `place`: the file that remembers it. */
  constructor(kept: KeptFiles, place: string) {
    this.#kept = kept;
    this.#place = place;
  }

  /** Marks what of a change is no work of its own. `wasCommitted`: the file is as in the commit before. */
  async tellApart(file: string, change: Change, wasCommitted: () => Promise<boolean>): Promise<Change[]> {
    if (nameOf(change.before) === nameOf(change.after)) return [change];
    const known = (await this.#all()).get(file) ?? [];
    for (const aside of known.toReversed()) {
      const parts = await partBack(aside, change, this.#kept);
      if (!parts) continue;
      const left = known.filter((other) => other !== aside);
      await this.#note(file, left);
      return parts;
    }
    if (!(await wasCommitted())) return [change];
    await this.#note(file, [...known, { before: nameOf(change.before), after: nameOf(change.after) }]);
    return [{ ...change, isAside: true }];
  }

  #all(): Promise<Map<string, Named[]>> {
    this.#changes ??= readFile(this.#place, "utf8").then(
      (text) => new Map(JSON.parse(text) as [string, Named[]][]),
      () => new Map(),
    );
    return this.#changes;
  }

  async #note(file: string, left: Named[]): Promise<void> {
    const changes = await this.#all();
    if (left.length > 0) changes.set(file, left);
    else changes.delete(file);
    this.#saving ??= this.#saved.then(() => {
      this.#saving = undefined;
      return writeFileAtomic(this.#place, JSON.stringify([...changes]), { mode: 0o600 });
    });
    this.#saved = this.#saving.catch((error) =>
      console.warn("[changes] not noted what was put aside:", error),
    );
    await this.#saved;
  }
}
