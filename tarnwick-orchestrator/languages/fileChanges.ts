/** What changes around a project, as its language server has to hear of it, and when only a new one would know what is there. */
import { existsSync, type FSWatcher, statSync, watch } from "node:fs";
import path from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { FileChangeType, type FileEvent, type GlobPattern } from "vscode-languageserver-protocol/node";
import { repositoryOf } from "../../system/repositoryOf.ts";
import { foldersAbove, isInside, realPlace } from "../workspace/roots.ts";
import { watchTree } from "../workspace/treeWatch.ts";

const TYPES: Record<"create" | "update" | "delete", FileChangeType> = {
  create: FileChangeType.Created,
  update: FileChangeType.Changed,
  delete: FileChangeType.Deleted,
};
const GIT_RECORDS = /(^|[\\/])\.git([\\/]|$)/;
const PACKAGES = /^(?:.*?[\\/])?(?:node_modules|site-packages)(?=[\\/]|$)/;
/** By its path in the project, or its whole one where it lies elsewhere. */
export const isOfPackage = (file: string): boolean => PACKAGES.test(file);
const WILDCARD = /[*?{[]/;
/** Package managers and git change many files, one after the other. */
const SETTLED_MS = 700;

/**
 * Such as a library that is installed in place. A language's own can lie in a repository, too, where somebody has cloned
 * its installer, but it has the installed packages beside it.
 */
const isUnderWork = (folder: string) =>
  existsSync(path.join(repositoryOf(folder), ".git")) && !existsSync(path.join(folder, "site-packages"));

/** The folder that holds what a pattern names, and whether that may lie anywhere in it. */
function placeOf(pattern: GlobPattern, root: string): { folder: string; isDeep: boolean } {
  const isRelative = typeof pattern !== "string";
  const base = isRelative && (typeof pattern.baseUri === "string" ? pattern.baseUri : pattern.baseUri.uri);
  const names = (isRelative ? pattern.pattern : pattern).split("/");
  const fixed = names.findIndex((name) => WILDCARD.test(name));
  const folder = path.resolve(base ? fileURLToPath(base) : root, names.slice(0, fixed).join("/"));
  const packages = PACKAGES.exec(folder)?.[0];
  if (packages) return { folder: packages, isDeep: false };
  // Some servers name a folder with all other projects in it, for which no system has room.
  return { folder, isDeep: names.includes("**") && isUnderWork(folder) };
}

export interface FileWatch {
  /** Resolves when no change in the repository goes unheard any more. */
  readonly ready: Promise<unknown>;
  /** All that were named to `addRead`. */
  readonly read: ReadonlySet<string>;
  /** For what a server wants to hear of elsewhere. */
  add(patterns: GlobPattern[]): void;
  /** For the files by which a server goes, wherever they lie, and whether they are there or not. */
  addRead(files: Iterable<string>): void;
  stop(): void;
}

/**
 * `tell` hears of all changes in the repository that holds the folder. `outdate` is called when the folder itself was
 * replaced, when something has changed that fits `outdating`, or a file that the server goes by and that lies elsewhere or in
 * a package.
 */
export function watchFiles(
  root: string,
  tell: (changes: FileEvent[]) => void,
  outdate: () => void = () => {},
  outdating = /(?!)/,
): FileWatch {
  const startedAt = Date.now();
  const repository = repositoryOf(root);
  const deep = new Set<string>();
  const flat = new Set<string>();
  const stops: (() => void)[] = [];
  const read = new Set<string>();
  /** By folder, the names in it on the ways to files that are read. */
  const ways = new Map<string, Set<string>>();
  const told = new Map<string, boolean>();
  let settling: NodeJS.Timeout | undefined;
  let isOver = false;

  const outdateSoon = () => {
    clearTimeout(settling);
    if (!isOver) settling = setTimeout(outdate, SETTLED_MS);
  };
  const hear = (events: { path: string; type: keyof typeof TYPES }[]) => {
    if (isOver || events.length === 0) return;
    tell(events.map((event) => ({ uri: pathToFileURL(event.path).href, type: TYPES[event.type] })));
    const isNewRoot = events.some((event) => event.path === root && event.type === "create");
    if (isNewRoot || events.some((event) => outdating.test(event.path))) outdateSoon();
  };
  const end = (stop: () => void) => {
    if (isOver) stop();
    else stops.push(stop);
  };
  const follow = async (folder: string) => {
    deep.add(folder);
    const isOther = (file: string) => folder !== repository && isInside(repository, file);
    const heard = (events: { path: string; type: keyof typeof TYPES }[]) =>
      hear(
        events.filter(
          (event) => !GIT_RECORDS.test(path.relative(folder, event.path)) && !isOther(event.path),
        ),
      );
    end(await watchTree(folder, heard));
  };
  const followFlat = (folder: string, heard: (event: string, name: string) => void) => {
    try {
      const watcher: FSWatcher = watch(folder, (event, name) => heard(event, name ?? ""));
      watcher.on("error", () => watcher.close());
      end(() => watcher.close());
    } catch {
      // It isn't there.
    }
  };
  const presenceOf = (file: string) =>
    ({ path: file, type: existsSync(file) ? "create" : "delete" }) as const;

  /** Whether all that happens in the folder is told in any case. */
  const isTold = (folder: string) => {
    const known = told.get(folder);
    if (known !== undefined) return known;
    const place = realPlace(folder);
    const top = [...deep].map(realPlace).find((each) => isInside(each, place));
    const isOpen = top !== undefined && !path.relative(top, place).split(path.sep).includes("node_modules");
    told.set(folder, isOpen);
    return isOpen;
  };
  const followWay = (file: string) => {
    for (const step of [file, ...foldersAbove(file)]) {
      const folder = path.dirname(step);
      if (isTold(folder)) return;
      const names = ways.get(folder) ?? new Set();
      if (names.has(path.basename(step))) return;
      names.add(path.basename(step));
      if (ways.has(folder)) return;
      ways.set(folder, names);
      followFlat(folder, (event, name) => {
        if (!names.has(name) || (event !== "rename" && !read.has(path.join(folder, name)))) return;
        hear([presenceOf(path.join(folder, name))]);
        outdateSoon();
      });
    }
  };

  return {
    ready: follow(repository),
    read,
    add(patterns) {
      for (const { folder, isDeep } of patterns.map((pattern) => placeOf(pattern, root))) {
        if (flat.has(folder) || [...deep].some((known) => isInside(known, folder))) continue;
        if (isDeep) void follow(folder);
        else {
          flat.add(folder);
          followFlat(folder, (_, name) => hear([presenceOf(path.join(folder, name))]));
        }
      }
    },
    addRead(files) {
      for (const file of files) {
        if (isOver || read.has(file)) continue;
        read.add(file);
        if (isTold(path.dirname(file))) continue;
        for (const name of [file, realPlace(file)]) followWay(name);
        // The server may have read it before it was changed, when nobody watched it yet.
        if ((statSync(file, { throwIfNoEntry: false })?.ctimeMs ?? 0) >= startedAt) outdateSoon();
      }
    },
    stop() {
      isOver = true;
      clearTimeout(settling);
      for (const stop of stops) stop();
    },
  };
}
