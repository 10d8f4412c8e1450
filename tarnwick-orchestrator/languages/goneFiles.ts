/**
 * The system's watch tells only the sum of what happens within moments: a file that is replaced and then moved or deleted
 * counts there as one that has never been. Here the folders themselves are compared with what they held before.
 */
import { existsSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import type { Event } from "@parcel/watcher";
import { watchTree } from "../workspace/treeWatch.ts";

/** Nobody follows single files in them. */
const HEAVY = ["node_modules", ".git"];
const SETTLED_MS = 200;

interface Folder {
  changedAt: number;
  names: Set<string>;
}

class FolderContents {
  readonly #folders = new Map<string, Folder>();

  /** Reads the folder, with those in it that are new. Answers what has left it. */
  async read(folder: string): Promise<string[]> {
    const known = this.#folders.get(folder);
    const changedAt = await stat(folder).then(
      ({ mtimeMs }) => mtimeMs,
      () => null,
    );
    if (changedAt === known?.changedAt) return [];
    if (changedAt === null) {
      // Of a folder that has moved the system names nothing within, which others may wait for by name.
      this.#folders.delete(folder);
      return [...(known?.names ?? [])].map((name) => path.join(folder, name));
    }
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    const names = new Set(entries.map(({ name }) => name));
    this.#folders.set(folder, { changedAt, names });
    for (const entry of entries) {
      const place = path.join(folder, entry.name);
      if (entry.isDirectory() && !HEAVY.includes(entry.name) && !this.#folders.has(place))
        await this.read(place);
    }
    return [...(known?.names ?? [])]
      .filter((name) => !names.has(name))
      .map((name) => path.join(folder, name));
  }

  /** What comes may leave again before anybody reads its folder. */
  add(file: string): void {
    this.#folders.get(path.dirname(file))?.names.add(path.basename(file));
  }

  async readAgain(): Promise<string[]> {
    const gone: string[] = [];
    for (const folder of [...this.#folders.keys()]) gone.push(...(await this.read(folder)));
    return gone;
  }
}

/** Answers how to stop. Rejects where the system has no room for another watch. */
export async function watchWithGone(root: string, heard: (events: Event[]) => void): Promise<() => void> {
  const contents = new FolderContents();
  let told = new Set<string>();
  let made = new Set<string>();
  let timer: NodeJS.Timeout | undefined;
  let isOver = false;
  const compare = async () => {
    const [known, news] = [told, made];
    told = new Set();
    made = new Set();
    const left = (await contents.readAgain()).filter((file) => !known.has(file));
    // Servers take one that comes and goes at once for one that has never been, also where it has only replaced another.
    const replaced = [...known].filter((file) => news.has(file));
    const gone = [...left, ...replaced].filter((file) => !existsSync(file));
    if (!isOver && gone.length > 0) heard(gone.map((file) => ({ path: file, type: "delete" })));
  };
  const [stop] = await Promise.all([
    watchTree(root, (_error, events) => {
      for (const { path: place, type } of events)
        if (type === "delete") told.add(place);
        else {
          told.delete(place);
          made.add(place);
          contents.add(place);
        }
      // An empty list tells that something was left out of it.
      if (events.length === 0 || events.some(({ type }) => type !== "update")) {
        clearTimeout(timer);
        timer = setTimeout(compare, SETTLED_MS);
      }
      heard(events);
    }),
    contents.read(root),
  ]);
  return () => {
    isOver = true;
    clearTimeout(timer);
    stop();
  };
}
