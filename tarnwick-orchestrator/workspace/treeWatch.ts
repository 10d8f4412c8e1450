/** Every event below a folder, as the system tells it. */
import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import path from "node:path";
import type { AsyncSubscription, Event } from "@parcel/watcher";
import { watchPlace } from "./placeWatch.ts";
import { isInside, realPlace } from "./roots.ts";

/** It comes and goes with the package. Whoever goes by single files there watches those. */
const INSIDE_PACKAGES = /(^|\/)node_modules\/([^@/][^/]*|@[^/]*\/[^/]+)\//;
const UNWATCHED = [INSIDE_PACKAGES, "**/.git/objects/**", "**/.git/logs/**", "**/.git/lfs/**"];
const SETTLED_MS = 60;
/** Nobody follows single files in them. */
const HEAVY = /(^|[\\/])(node_modules|\.git)([\\/]|$)/;

type Heard = (error: Error | null, events: Event[]) => void;

/** By folder and what is left out. */
const trees = new Map<string, { listeners: Set<Heard>; stop: Promise<() => void> }>();

/**
 * Answers how to stop. Rejects where the system has no room for another watch. That the folder itself was created means
 * that another one has come in its place.
 *
 * All watches of a folder share one list of what is in it: what the first ignores, no other hears of. So whoever wants
 * to hear less than the others of the same folder has to leave out events instead. What the first has missed, and found
 * since, only the first hears of, too; so there is only one.
 */
export async function watchTree(root: string, heard: Heard, ignore = UNWATCHED): Promise<() => void> {
  const place = realPlace(root);
  if (place === root) return joinWatch(root, heard, ignore);
  // The system follows no link. It tells the real names, which the listener doesn't know.
  const nameOf = (file: string) => path.join(root, path.relative(place, file));
  const stop = await joinWatch(
    place,
    (error, events) =>
      heard(
        error,
        events.map((event) => ({ ...event, path: nameOf(event.path) })),
      ),
    ignore,
  );
  let next: Promise<() => void> | undefined;
  const leavePlace = watchPlace(root, () => {
    if (next || !existsSync(root) || realPlace(root) === place) return;
    stop();
    leavePlace();
    next = watchTree(root, heard, ignore);
    next.then(
      async () => heard(null, createdIn([root, ...(await filesIn(root))])),
      () => {},
    );
  });
  return () => {
    stop();
    leavePlace();
    next?.then(
      (end) => end(),
      () => {},
    );
  };
}

async function joinWatch(root: string, heard: Heard, ignore: (string | RegExp)[]): Promise<() => void> {
  const key = [root, ...ignore].join("\0");
  let tree = trees.get(key);
  if (!tree) {
    const listeners = new Set<Heard>();
    const tellAll: Heard = (error, events) => {
      for (const listener of listeners) listener(error, events);
    };
    tree = { listeners, stop: watchOnce(root, tellAll, ignore) };
    trees.set(key, tree);
  }
  const { listeners, stop } = tree;
  const listener: Heard = (error, events) => heard(error, events);
  listeners.add(listener);
  const leave = () => {
    listeners.delete(listener);
    if (listeners.size > 0 || trees.get(key)?.listeners !== listeners) return;
    trees.delete(key);
    stop.then(
      (end) => end(),
      () => {},
    );
  };
  try {
    await stop;
  } catch (error) {
    leave();
    throw error;
  }
  return leave;
}

/** Without what is heavy. */
async function filesIn(folder: string): Promise<string[]> {
  const names = await readdir(folder, { recursive: true }).catch(() => []);
  return names.filter((name) => !HEAVY.test(name)).map((name) => path.join(folder, name));
}

const createdIn = (files: readonly string[]) => files.map((file): Event => ({ type: "create", path: file }));

/**
 * Folders whose watch the package has failed to end, as they were being deleted, and how often. It goes on knowing them by
 * their names, and a watch of another one there would be silent. On Linux every folder has more names than one.
 */
const remembered = new Map<string, number>();
const OTHER_NAMES = ["/proc/self/root", `/proc/${process.pid}/root`];

/** What leads to the folder by another name each time. The system follows only some dozens of links on a way. */
const wayTo = (folder: string): string => {
  const times = remembered.get(folder) ?? 0;
  return times === 0 ? "" : [...times.toString(2)].map((bit) => OTHER_NAMES[Number(bit)]).join("");
};

/** Whoever opens such a folder again waits for what is known by then. */
const endings = new Map<string, Promise<void>>();

function endWatch(folder: string, watched: AsyncSubscription): Promise<void> {
  const ending = watched.unsubscribe().catch(() => {
    if (process.platform === "linux") remembered.set(folder, (remembered.get(folder) ?? 0) + 1);
  });
  endings.set(folder, ending);
  return ending;
}

async function watchOnce(root: string, heard: Heard, ignore: (string | RegExp)[]): Promise<() => void> {
  // Native code that a computer may lack, and that nobody needs before a folder is open.
  const { subscribe } = await import("@parcel/watcher");
  /** By folder. */
  const watches = new Map<string, AsyncSubscription>();
  let isOver = false;
  let timer: NodeJS.Timeout | undefined;
  /** What was made or changed lately, and not deleted after that. */
  let told = new Set<string>();

  const watch = async (folder: string) => {
    await endings.get(folder);
    const way = wayTo(folder);
    const added = await subscribe(
      way + folder,
      (error, found) => {
        const events = found.map((event) => ({ ...event, path: event.path.slice(way.length) }));
        for (const event of events) {
          if (event.type === "delete") told.delete(event.path);
          else told.add(event.path);
        }
        if (told.size > 0) timer ??= setTimeout(() => void watchMissed(), SETTLED_MS);
        heard(error, events);
      },
      { ignore },
    );
    if (isOver) await endWatch(folder, added);
    else watches.set(folder, added);
  };

  const tellMissed = (files: readonly string[], known: ReadonlySet<string> = new Set()) => {
    const events = createdIn(files.filter((file) => !known.has(file)));
    if (!isOver && events.length > 0) heard(null, events);
  };

  /** The system's watch of a new folder misses what was made in it before it got there. */
  const watchMissed = async () => {
    timer = undefined;
    const present = told;
    told = new Set();
    for (const folder of present) {
      if (isOver || HEAVY.test(path.relative(root, folder))) continue;
      const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
      const placeOf = ({ name }: { name: string }) => path.join(folder, name);
      if (entries.some((entry) => entry.isDirectory() && !present.has(placeOf(entry))))
        // What was told already may have changed again before the new watch began.
        tellMissed(await watchAnew(folder));
      else tellMissed(entries.map(placeOf), present);
    }
  };

  /** Answers what is in the folder. */
  const watchAnew = async (folder: string): Promise<string[]> => {
    // They belong to folders that were deleted since, and would be taken for the new ones'.
    for (const [place, watched] of watches) {
      if (!isInside(folder, place)) continue;
      watches.delete(place);
      await endWatch(place, watched);
    }
    await watch(folder).catch(() => {});
    return filesIn(folder);
  };

  await watch(root);
  const leavePlace = watchPlace(root, async () => {
    if (existsSync(root)) tellMissed([root, ...(await watchAnew(root))]);
  });
  return () => {
    isOver = true;
    leavePlace();
    clearTimeout(timer);
    for (const [place, watched] of watches) void endWatch(place, watched);
  };
}
