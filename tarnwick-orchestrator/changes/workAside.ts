import { mergeText } from "../../src/lib/mergeText.ts";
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

/** Agents put the work of others aside for a while, with a stash or a copy. That doesn't make it theirs. */
export class WorkAside {
  readonly #changes = new Map<string, Named[]>();
  readonly #kept: KeptFiles;

  constructor(kept: KeptFiles) {
    this.#kept = kept;
  }

  /** Marks what of a change is no work of its own. `wasCommitted`: the file is as in the commit before. */
  async tellApart(file: string, change: Change, wasCommitted: () => Promise<boolean>): Promise<Change[]> {
    if (nameOf(change.before) === nameOf(change.after)) return [change];
    const known = this.#changes.get(file) ?? [];
    for (const aside of known.toReversed()) {
      const parts = await partBack(aside, change, this.#kept);
      if (!parts) continue;
      const left = known.filter((other) => other !== aside);
      this.#changes.set(file, left);
      return parts;
    }
    if (!(await wasCommitted())) return [change];
    this.#changes.set(file, [...known, { before: nameOf(change.before), after: nameOf(change.after) }]);
    return [{ ...change, isAside: true }];
  }
}
