/**
 * What changes below a folder. What the system tells of it only says where to look; what counts is what lies there then,
 * compared with what lay there before.
 */
import { type FSWatcher, type WatchEventType, watch } from "node:fs";
import { lstat, readdir, stat } from "node:fs/promises";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { foldersAbove, isInside, realPlace } from "./roots.ts";

export interface TreeEvent {
  /** `create` also where something has come in place of what was there. */
  type: "create" | "update" | "delete";
  path: string;
}
type Heard = (events: TreeEvent[]) => void;

/** What is in a package comes and goes with it. */
const LEFT_OUT = /(^|\/)(node_modules\/([^@/][^/]*|@[^/]*\/[^/]+)|\.git\/(objects|logs|lfs))$/;
const SETTLED_MS = 30;
/** The system drops what nobody fetches in time, and doesn't say so. That happens only where thousands come at once. */
const MOST_AT_ONCE = 5000;
const MOST_GONE = 1000;
const NO_ROOM = ["ENOSPC", "EMFILE", "ENOMEM"];
/** Pause between looks without a notice: the system doesn't tell of drives, nor of folders for which it has no watch left. */
const LOOK_MS = 5000;
/** Share of all time that may go into these looks. */
const LOOK_SHARE = 0.05;
/** Other systems tell by a single watch of all that is in a folder. */
const NEEDS_EACH = process.platform === "linux";

/** By folder and what is left out. */
const trees = new Map<string, { listeners: Set<Heard>; tree: Tree }>();

let heardAtOnce = 0;

/** All folders share the system's queue: what one of them has filled may have lacked room for the others' changes. */
function countHeard(): void {
  heardAtOnce += 1;
  if (heardAtOnce > 1) return;
  setImmediate(() => {
    if (heardAtOnce > MOST_AT_ONCE) for (const { tree } of trees.values()) tree.readAll();
    heardAtOnce = 0;
  });
}

/** Answers how to stop. `leftOut`: which folders aren't followed, by their paths in this one. */
export async function watchTree(root: string, heard: Heard, leftOut = LEFT_OUT): Promise<() => void> {
  const key = `${root}\0${leftOut.source}`;
  let shared = trees.get(key);
  if (!shared) {
    const listeners = new Set<Heard>();
    const tree = new Tree(root, leftOut, (events) => {
      for (const listener of listeners) listener(events);
    });
    shared = { listeners, tree };
    trees.set(key, shared);
  }
  const { listeners, tree } = shared;
  const listener: Heard = (events) => heard(events);
  listeners.add(listener);
  const leave = () => {
    listeners.delete(listener);
    if (listeners.size > 0) return;
    tree.stop();
    if (trees.get(key)?.tree === tree) trees.delete(key);
  };
  await tree.ready;
  return leave;
}

/** Whether the system has no watches left: then changes are found later. */
export const lacksWatches = (): boolean => [...trees.values()].some(({ tree }) => tree.lacksWatches);

/** What a folder holds, each with what changes when it is written to. */
async function stampsIn(folder: string): Promise<Map<string, string>> {
  const names = await readdir(folder).catch(() => []);
  const stamps = new Map<string, string>();
  for (const name of names) {
    const found = await lstat(path.join(folder, name)).catch(() => null);
    if (found)
      stamps.set(
        name,
        found.isDirectory() ? `${found.ino}` : [found.ino, found.size, found.mtimeMs, found.ctimeMs].join(),
      );
  }
  return stamps;
}

interface Folder {
  names: Set<string>;
  watchers: FSWatcher[];
  /** Behind a link that leads out of the tree. */
  isFar?: boolean;
}

class Tree {
  readonly ready: Promise<void>;
  readonly #root: string;
  readonly #leftOut: RegExp;
  readonly #heard: Heard;
  #realRoot = "";
  /** Which folder has been read; none where it is empty. */
  #found = "";
  /** Of the folders above, by its name and by its real place. */
  #way: FSWatcher[] = [];
  readonly #folders = new Map<string, Folder>();
  /** Where each link leads, which may be nothing yet, and the links to each place. */
  readonly #targets = new Map<string, string>();
  readonly #links = new Map<string, Set<string>>();
  /** Where to look, and whether something has come or gone there. */
  #hints = new Map<string, boolean>();
  #mayLackHints = false;
  /** Told as gone. Whoever looked there then may have seen the next one of that name, which can be gone as soon. */
  readonly #gone = new Set<string>();
  #looking: Promise<void> | undefined;
  /** Folders without a watch, and what they held at the last look. */
  readonly #unheard = new Map<string, Map<string, string>>();
  #nextLook: NodeJS.Timeout | undefined;
  #isOver = false;

  constructor(root: string, leftOut: RegExp, heard: Heard) {
    this.#root = root;
    this.#leftOut = leftOut;
    this.#heard = heard;
    this.ready = this.#begin();
    this.#looking = this.ready.then(() => this.#lookOn());
    this.#lookLater(0);
  }

  get lacksWatches(): boolean {
    return this.#unheard.size > 0;
  }

  stop(): void {
    this.#isOver = true;
    clearTimeout(this.#nextLook);
    for (const { watchers } of [{ watchers: this.#way }, ...this.#folders.values()])
      for (const watcher of watchers) watcher.close();
  }

  /** Whatever was found changed is a hint like those of the system. */
  async #lookThrough(): Promise<void> {
    const begun = Date.now();
    if ((await this.#find()) !== this.#found) this.#hint(this.#root, true);
    for (const [folder, known] of this.#unheard) {
      const followed = this.#folders.get(folder);
      // There may be room again by now. Asked first, so that nothing happens unheard between.
      const watchers = followed && this.#watchFolder(folder);
      const now = await stampsIn(folder);
      if (this.#isOver) return;
      for (const name of new Set([...known.keys(), ...now.keys()]))
        if (known.get(name) !== now.get(name))
          this.#hint(path.join(folder, name), !(known.has(name) && now.has(name)));
      if (watchers) followed.watchers.push(...watchers);
      if (watchers || !followed) this.#unheard.delete(folder);
      else this.#unheard.set(folder, now);
    }
    this.#nextLook = undefined;
    this.#lookLater((Date.now() - begun) / LOOK_SHARE);
  }

  #lookLater(pause: number): void {
    if (this.#isOver) return;
    this.#nextLook ??= setTimeout(() => void this.#lookThrough(), Math.max(LOOK_MS, pause)).unref();
  }

  /** Null where the system has no room for another watch. */
  #watch(
    place: string,
    hear: (event: WatchEventType, name: string | null) => void,
    recursive = false,
  ): FSWatcher[] | null {
    try {
      const watcher = watch(place, { recursive }, hear);
      return [watcher.on("error", () => watcher.close())];
    } catch (error) {
      // Otherwise it has gone, or may not be read.
      return NO_ROOM.includes((error as NodeJS.ErrnoException).code ?? "") ? null : [];
    }
  }

  #watchFolder(folder: string): FSWatcher[] | null {
    const hear = (event: WatchEventType, name: string | null) => {
      countHeard();
      this.#hint(name === null ? this.#root : path.join(folder, name), event === "rename");
    };
    const isFollowed = !NEEDS_EACH && folder !== this.#root;
    return isFollowed ? [] : this.#watch(folder, hear, !NEEDS_EACH);
  }

  /** The system follows a folder itself, not the next one of its name. */
  #followWay(): void {
    for (const watcher of this.#way) watcher.close();
    this.#realRoot = realPlace(this.#root);
    // From the top, so that each is the one which its name leads to by then.
    const steps = [this.#root, this.#realRoot].flatMap((place) => [place, ...foldersAbove(place)].reverse());
    this.#way = [...new Set(steps)].flatMap(
      (step) =>
        this.#watch(path.dirname(step), (event, name) => {
          if (event === "rename" && name === path.basename(step)) this.#hint(this.#root, true);
        }) ?? [],
    );
    if (realPlace(this.#root) !== this.#realRoot) this.#followWay();
  }

  /** Changes may have been dropped anywhere in it. */
  readAll(): void {
    this.#mayLackHints = true;
    this.#looking ??= this.#lookOn();
  }

  #hint(place: string, hasMoved: boolean): void {
    this.#hints.set(place, hasMoved || this.#hints.get(place) === true);
    this.#looking ??= this.#lookOn();
  }

  async #lookOn(): Promise<void> {
    while ((this.#hints.size > 0 || this.#mayLackHints) && !this.#isOver) {
      await delay(SETTLED_MS, undefined, { ref: false });
      const hints = this.#hints;
      this.#hints = new Map();
      const events = await this.#lookAtAll(hints);
      if (this.#gone.size > MOST_GONE) this.#gone.clear();
      for (const { type, path: place } of events)
        if (type === "delete") this.#gone.add(place);
        else this.#gone.delete(place);
      const named = events.flatMap(({ type, path: place }) =>
        this.#namesOf(place).map((name) => ({ type, path: name })),
      );
      if (named.length > 0 && !this.#isOver) this.#heard(named);
    }
    this.#looking = undefined;
  }

  async #lookAtAll(hints: Map<string, boolean>): Promise<TreeEvent[]> {
    const mayLackHints = this.#mayLackHints;
    this.#mayLackHints = false;
    if (hints.has(this.#root)) return this.#readRoot();
    if (mayLackHints) return (await this.#readRoot()).filter((event) => event.path !== this.#root);
    const events: TreeEvent[][] = [];
    for (const [place, hasMoved] of hints) events.push(await this.#lookAt(place, hasMoved));
    return events.flat();
  }

  /** The system may still tell how the folder itself came to be. */
  async #begin(): Promise<void> {
    do {
      this.#hints.clear();
      await this.#readRoot();
    } while (this.#hints.has(this.#root) && !this.#isOver);
  }

  async #readRoot(): Promise<TreeEvent[]> {
    if (this.#isOver) return [];
    this.#followWay();
    const wasThere = this.#folders.has(this.#root);
    this.#found = await this.#find();
    return this.#readAnew(this.#root, wasThere, this.#found !== "", () => this.#read(this.#root));
  }

  /** A drive that comes or goes leaves the name and its place as they were. */
  async #find(): Promise<string> {
    const found = await stat(this.#root).catch(() => null);
    return found?.isDirectory() ? `${found.dev}:${found.ino}` : "";
  }

  async #lookAt(place: string, hasMoved: boolean): Promise<TreeEvent[]> {
    const around = this.#folders.get(path.dirname(place));
    // Told with the folder that it was in.
    if (!around) return [];
    const name = path.basename(place);
    const found = await lstat(place).catch(() => null);
    const wasThere = around.names.has(name) || this.#gone.has(place);
    if (found) around.names.add(name);
    else around.names.delete(name);
    const isFolder = found?.isDirectory() && !around.isFar && !this.#isLeftOut(place);
    if (found && wasThere && !hasMoved && (!isFolder || this.#folders.has(place)))
      return [{ type: "update", path: place }];
    return this.#readAnew(place, wasThere, found !== null, async () => {
      if (isFolder) return this.#read(place);
      if (found?.isSymbolicLink() && !around.isFar) await this.#followLink(place);
      return [];
    });
  }

  /** What was there before may have been another thing altogether, of which nothing counts any more. */
  async #readAnew(
    place: string,
    wasThere: boolean,
    isThere: boolean,
    read: () => Promise<string[]>,
  ): Promise<TreeEvent[]> {
    const gone = [...this.#gone].filter((file) => file.startsWith(place + path.sep));
    const before = new Set([...(wasThere ? [place] : []), ...this.#forget(place), ...gone]);
    const now = new Set(isThere ? [place, ...(await read())] : []);
    return [
      ...[...before]
        .filter((file) => !now.has(file))
        .map((file) => ({ type: "delete", path: file }) as const),
      ...[...now].map((file) => ({ type: "create", path: file }) as const),
    ];
  }

  /** Follows the folder, and answers what is in it. Followed first, so that nothing happens unheard between. */
  async #read(folder: string, found: string[] = []): Promise<string[]> {
    if (this.#isOver) return found;
    const watchers = this.#watchFolder(folder);
    const names = new Set<string>();
    this.#folders.set(folder, { names, watchers: watchers ?? [] });
    if (!watchers) {
      this.#unheard.set(folder, await stampsIn(folder));
      this.#lookLater(0);
    }
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      const place = path.join(folder, entry.name);
      names.add(entry.name);
      found.push(place);
      if (entry.isSymbolicLink()) await this.#followLink(place);
      else if (entry.isDirectory() && !this.#isLeftOut(place)) await this.#read(place, found);
    }
    return found;
  }

  /** Answers what was known in it. */
  #forget(place: string): string[] {
    this.#links.get(this.#targets.get(place) ?? "")?.delete(place);
    this.#targets.delete(place);
    const folder = this.#folders.get(place);
    if (!folder) return [];
    this.#folders.delete(place);
    this.#unheard.delete(place);
    for (const watcher of folder.watchers) watcher.close();
    const within = [...folder.names].map((name) => path.join(place, name));
    return within.flatMap((each) => [each, ...this.#forget(each)]);
  }

  /** What it leads to in the tree is followed there; elsewhere only the folder itself, or the file. */
  async #followLink(link: string): Promise<void> {
    const target = realPlace(link);
    this.#targets.set(link, target);
    this.#links.set(target, (this.#links.get(target) ?? new Set()).add(link));
    if (this.#isOver || isInside(this.#realRoot, target)) return;
    const watchers = [
      ...(this.#watch(path.dirname(target), (event, name) => {
        if (name === path.basename(target)) this.#hint(link, event === "rename");
      }) ?? []),
      ...(this.#watch(link, (event, name) => this.#hint(path.join(link, name ?? ""), event === "rename")) ??
        []),
    ];
    const folder: Folder = { names: new Set(), watchers, isFar: true };
    this.#folders.set(link, folder);
    for (const name of await readdir(link).catch(() => [])) folder.names.add(name);
  }

  #isLeftOut(folder: string): boolean {
    return this.#leftOut.test(path.relative(this.#root, folder).replaceAll(path.sep, "/"));
  }

  /** Whoever waits for a file knows it by one name only. */
  #namesOf(file: string): string[] {
    const place = path.join(this.#realRoot, path.relative(this.#root, file));
    const byLinks = [place, ...foldersAbove(place)].flatMap((above) =>
      [...(this.#links.get(above) ?? [])].map((link) => path.join(link, path.relative(above, place))),
    );
    return [file, ...byLinks];
  }
}
