/** Looks at the files of a folder in which agents work, so that two looks tell what has changed between them. */
import path from "node:path";
import { isUnfinished } from "../../system/atomicFile.ts";
import { aloneWith, nextOrder } from "../workspace/files.ts";
import { isBehindLink, isInside } from "../workspace/roots.ts";
import { FileReader, type Glimpse, readStamp } from "./fileState.ts";
import { type GitStep, gitStepsBetween } from "./gitSteps.ts";
import { inTurns } from "./inTurns.ts";
import type { Merging, WorkTree } from "./workTree.ts";

const MAX_READ = 2000;
const MAX_SEEN = 10_000;
const MAX_BYTES = 100 * 1024 * 1024;

/** A file as it was with all that the service had written until then, which has lower orders. */
interface Seen extends Glimpse {
  order: number;
}

export interface Look {
  /** When it began. */
  time: number;
  /** "" before the first commit, undefined without git. */
  head: string | undefined;
  merging?: Merging | undefined;
  /** How many stashes there are. */
  stashes: number;
  /** What git itself has done since the earlier look. */
  steps: readonly GitStep[];
  /** All that git has named, which may be more than was looked at. */
  listed: ReadonlySet<string>;
  /** Files that the head doesn't have. */
  news: ReadonlySet<string>;
  files: Map<string, Seen>;
  /** The stamps of changed files that lie in the same repository, but not in the folder. */
  beside: Map<string, string>;
}

export const filesBetween = (before: Look, after: Look): string[] =>
  [...after.files].flatMap(([file, { stamp }]) => (before.files.get(file)?.stamp === stamp ? [] : [file]));

/** Puts files together by their topmost folder; those in none are together as well. */
export function byTopFolder(root: string, files: readonly string[]): string[][] {
  const folders = new Map<string, string[]>();
  for (const file of files) {
    const [top = ""] = /^[^/]+\//.exec(path.relative(root, file)) ?? [];
    const others = folders.get(top);
    if (others) others.push(file);
    else folders.set(top, [file]);
  }
  return [...folders.values()];
}

export class FolderLooks {
  readonly #tree: WorkTree;
  readonly #reader = new FileReader();
  /** Files that agents have edited, git may ignore them; and whether they did so through a linked folder. */
  readonly #edited = new Map<string, boolean>();
  /** Places that the service has written to since the last look. */
  readonly #written = new Set<string>();
  #writeCount = 0;
  /** How many are going on. */
  #looking = 0;

  constructor(tree: WorkTree) {
    this.#tree = tree;
  }

  /** Has the look include a file that git may not name. */
  include(file: string): void {
    this.#edited.set(file, isBehindLink(this.#tree.folder, file));
  }

  /** The service writes to a place. Answers whether nobody has looked since it last did. */
  noteWrite(place: string): boolean {
    this.#writeCount++;
    const isUnseen = this.#written.has(place);
    if (this.#looking === 0) this.#written.add(place);
    return isUnseen;
  }

  /** `before`: an earlier look, whose files are looked at again. */
  async look(before: Look | null = null): Promise<Look> {
    this.#looking++;
    this.#written.clear();
    try {
      return await this.#lookAt(before);
    } finally {
      this.#looking--;
    }
  }

  /** What files held is read anew at the next look. */
  forget(): void {
    this.#reader.forget();
  }

  async #lookAt(before: Look | null): Promise<Look> {
    const tree = this.#tree;
    const time = Date.now();
    const listing = await tree.list();
    // Files in a repository within are looked at there.
    const isApart = (file: string) => tree.repositories.some((repository) => isInside(repository, file));
    const edited = new Map([...this.#edited].filter(([file]) => !isApart(file)));
    const listed = new Set(listing?.files);
    const { head } = before ?? {};
    const steps =
      listing && before && head !== undefined
        ? await gitStepsBetween(tree.folder, { ...before, head }, listing).catch(() => [])
        : [];
    const committed = steps.flatMap(({ kind, files }) => (kind === "commit" ? [...files] : []));
    // However much lies there already: what has come since is looked at.
    const all = [...new Set([...listed, ...committed])];
    const unseen = all.filter((file) => !before?.listed.has(file) && !isUnfinished(file));
    // A folder with thousands must not hide the others.
    const fresh = byTopFolder(tree.folder, unseen)
      .sort((a, b) => a.length - b.length)
      .flat()
      .slice(0, MAX_SEEN);
    const files = new Map<string, Seen>();
    let count = 0;
    let bytes = 0;
    await inTurns(new Set([...edited.keys(), ...(before?.files.keys() ?? []), ...fresh]), async (file) => {
      const known = before?.files.get(file);
      // Without the state before, that afterwards tells nothing.
      const reads = known ? known.state !== undefined : count < MAX_READ && bytes < MAX_BYTES;
      const seen = await this.#see(file, reads);
      if (!known) {
        count++;
        bytes += seen.state?.content.length ?? 0;
      }
      const isGone = seen.stamp && !edited.get(file) && isBehindLink(tree.folder, file);
      files.set(file, isGone ? { stamp: "", state: null, order: seen.order } : seen);
    });
    const beside = new Map<string, string>();
    await inTurns(listing?.beside.slice(0, MAX_READ) ?? [], async (file) => {
      beside.set(file, await readStamp(file));
    });
    return {
      time,
      head: listing?.head,
      merging: listing?.merging,
      stashes: listing?.stashes ?? 0,
      steps,
      listed,
      news: listing?.news ?? new Set(),
      files,
      beside,
    };
  }

  async #see(file: string, reads: boolean): Promise<Seen> {
    const reader = this.#reader;
    const [order, writeCount] = [nextOrder(), this.#writeCount];
    const known = await reader.lookAgain(file);
    if (known && writeCount === this.#writeCount) return { ...known, order };
    if (!known && !reads) return { ...(await reader.look(file, false)), order };
    // Whoever writes it has to wait.
    return aloneWith(file, async () => ({ order: nextOrder(), ...(await reader.look(file, true)) }));
  }
}
