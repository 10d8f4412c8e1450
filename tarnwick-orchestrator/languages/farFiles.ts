/**
 * Files that a server has read outside the followed folders, or through a link: the system tells of neither there. Their
 * folders are followed one by one, under the names by which the server knows them.
 */
import { type FSWatcher, watch } from "node:fs";
import path from "node:path";
import { watchPlace } from "../workspace/placeWatch.ts";
import { realPlace, standingAt } from "../workspace/roots.ts";

interface Followed {
  files: Set<string>;
  stop(): void;
}

export class FarFiles {
  readonly #changed: (files: string[]) => void;
  /** By folder, and by file where that is a link. */
  readonly #followed = new Map<string, Followed>();

  constructor(changed: (files: string[]) => void) {
    this.#changed = changed;
  }

  /** `folders`: all in them is followed already, unless a link leads out. Answers the files that weren't until now. */
  add(files: readonly string[], folders: readonly string[]): string[] {
    const tops = folders.map((folder) => [folder, realPlace(folder)] as const);
    const near = new Map<string, boolean>();
    const isNear = (folder: string) =>
      tops.some(([top, place]) => {
        const way = path.relative(top, folder);
        return !/^\.\.(?:[/\\]|$)/.test(way) && realPlace(folder) === path.join(place, way);
      });
    return files.filter((file) => {
      const folder = path.dirname(file);
      if (!near.has(folder)) near.set(folder, isNear(folder));
      const places = [
        ...(near.get(folder) ? [] : [folder]),
        ...(standingAt(file)?.isSymbolicLink() ? [file] : []),
      ];
      const added = places.filter((place) => !this.#followed.get(place)?.files.has(file));
      for (const place of added) this.#follow(place, file);
      return added.length > 0;
    });
  }

  stop(): void {
    for (const { stop } of this.#followed.values()) stop();
    this.#followed.clear();
  }

  #follow(place: string, file: string): void {
    const followed = this.#followed.get(place) ?? { files: new Set(), stop: () => {} };
    followed.files.add(file);
    if (this.#followed.has(place)) return;
    this.#followed.set(place, followed);
    const begin = () => {
      const watchers = this.#watch(place);
      // Another one may come where the place is, and where its link leads.
      const stops = [...new Set([place, realPlace(place)])].map((each) => watchPlace(each, beginAnew));
      followed.stop = () => {
        for (const watcher of watchers) watcher.close();
        for (const stop of stops) stop();
      };
    };
    const beginAnew = () => {
      followed.stop();
      begin();
      this.#changed([...followed.files]);
    };
    begin();
  }

  #watch(place: string): FSWatcher[] {
    const isFile = this.#followed.get(place)?.files.has(place);
    try {
      const watcher = watch(place, (_, name) =>
        this.#changed([isFile ? place : path.join(place, name ?? "")]),
      );
      return [watcher.on("error", () => watcher.close())];
    } catch {
      // It isn't there.
      return [];
    }
  }
}
