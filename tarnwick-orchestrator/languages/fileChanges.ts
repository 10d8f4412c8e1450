/** Every change in a folder, by whoever made it, as language servers want to hear of it. */
import { existsSync, type FSWatcher, readdirSync, statSync, watch } from "node:fs";
import path from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { FileChangeType, type FileEvent, type GlobPattern } from "vscode-languageserver-protocol/node";
import { repositoryOf } from "../../system/repositoryOf.ts";
import { isInside, realPlace } from "../workspace/roots.ts";
import { watchTree } from "../workspace/treeWatch.ts";
import { FarFiles } from "./farFiles.ts";
import { linkedPackages, namesByLinks } from "./linkedPackages.ts";
import { packagedSettings } from "./packagedSettings.ts";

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
/** Package managers are done a while after the first package has come. */
const INSTALLED_MS = 300;

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** Whoever has looked into a package while it was being installed looks again only when this file is named. */
const manifestsIn = (packages: string) =>
  namesIn(packages)
    .flatMap((name) =>
      name.startsWith("@") ? namesIn(path.join(packages, name)).map((own) => path.join(name, own)) : name,
    )
    .map((name) => path.join(packages, name, "package.json"));

const isUnfinished = (folder: string) =>
  statSync(folder, { throwIfNoEntry: false })?.isDirectory() &&
  !existsSync(path.join(folder, "package.json"));

/**
 * Such as a library that is installed in place. A language's own can lie in a repository, too, where somebody has cloned
 * its installer, but it has the installed packages beside it.
 */
const isUnderWork = (folder: string) =>
  existsSync(path.join(repositoryOf(folder), ".git")) && !existsSync(path.join(folder, "site-packages"));

/** Those around a file of a package, up to the one with all packages: it may come anew with any of them. */
function foldersAround(file: string): string[] {
  const folder = path.dirname(file);
  if (!isOfPackage(folder)) return [];
  return path.basename(folder) === "node_modules" ? [folder] : [folder, ...foldersAround(folder)];
}

/** The folder that holds what a pattern names, and whether that may lie anywhere in it. */
function placeOf(pattern: GlobPattern, root: string): { folder: string; isDeep: boolean } {
  const isRelative = typeof pattern !== "string";
  const base = isRelative && (typeof pattern.baseUri === "string" ? pattern.baseUri : pattern.baseUri.uri);
  const names = (isRelative ? pattern.pattern : pattern).split("/");
  const fixed = names.findIndex((name) => WILDCARD.test(name));
  const folder = path.resolve(base ? fileURLToPath(base) : root, names.slice(0, fixed).join("/"));
  const packages = PACKAGES.exec(folder)?.[0];
  if (packages) return { folder: packages, isDeep: false };
  if (!names.includes("**")) return { folder, isDeep: false };
  // Some servers name a folder with all other projects in it, for which no system has room.
  const repository = repositoryOf(root);
  if (isInside(folder, repository)) return { folder: repository, isDeep: true };
  return { folder, isDeep: isInside(repository, folder) || isUnderWork(folder) };
}

export interface FileWatch {
  /** For what a server wants to hear of outside the folder, such as the other packages of a repository. */
  add(patterns: GlobPattern[]): void;
  /** For what the file can import from packages that lie elsewhere. */
  addImporting(file: string): void;
  /** For the files that a server goes by, wherever they lie: what else is in packages comes and goes with them. */
  addRead(files: string[]): void;
  /** Whether a link to a package has led elsewhere before, as where each version has a folder of its own. */
  hasRelinked(): boolean;
  stop(): void;
}

/** Where the system has no room for another watch, servers go by what they are asked about. */
export function watchFiles(root: string, tell: (changes: FileEvent[]) => void): FileWatch {
  const startedAt = Date.now();
  let isOver = false;
  let installing: NodeJS.Timeout | undefined;
  const installed = new Set<string>();
  const deep = [root];
  const flat = new Set<string>();
  const importing = new Set<string>();
  /** Packages under work, as they were after the last installation. */
  let linked = new Map<string, string>();
  /** Where each link led at first. */
  const places = new Map<string, string>();
  let hasRelinked = false;
  let settings: string[] = [];
  const ends: (() => void)[] = [];
  const farFiles = new FarFiles((changed) => tell(changed.map(toPresence)));
  /** Folders in packages with what the server has read. */
  const read = new Set<string>();
  let readWatches: FSWatcher[] = [];
  const toEvent = (file: string, type: FileChangeType) => ({ uri: pathToFileURL(file).href, type });
  const toPresence = (file: string) =>
    toEvent(file, existsSync(file) ? FileChangeType.Created : FileChangeType.Deleted);
  /** Told as deleted, and not there again since. */
  const gone = new Set<string>();
  /** The system may tell of a file that was deleted and made anew within moments as merely changed: no server looks for it. */
  const typeOf = ({ path: file, type }: { path: string; type: FileChangeType }) => {
    if (type === FileChangeType.Deleted) gone.add(file);
    else if (gone.delete(file)) return FileChangeType.Created;
    return type;
  };
  const end = (stop: () => void) => {
    if (isOver) stop();
    else ends.push(stop);
  };

  // Told as new, the folder is read again with all that is in it; what is gone from it has to be named.
  const tellInstalled = () => {
    // Its files may come long after it, and nobody has read any yet.
    for (const place of installed) if (isUnfinished(place)) read.add(place);
    const folders = [...installed].filter((place) => path.basename(place) === "node_modules");
    // No server has asked for settings that weren't there yet.
    const before = settings;
    settings = packagedSettings(importing);
    hasRelinked ||= [...places].some(([link, place]) => existsSync(link) && realPlace(link) !== place);
    const named = new Set([...installed, ...folders.flatMap(manifestsIn), ...before, ...settings]);
    watchRead();
    tell([...named].map(toPresence));
    installed.clear();
    watchLinked();
  };
  const hear = (folder: string, events: { path: string; type: FileChangeType }[]) => {
    const above = path.dirname(folder);
    const files: typeof events = [];
    for (const event of events) {
      const packages = PACKAGES.exec(path.relative(above, event.path))?.[0];
      if (packages) {
        installed.add(path.join(above, packages)).add(event.path);
        clearTimeout(installing);
        installing = setTimeout(tellInstalled, INSTALLED_MS);
      } else files.push(event);
    }
    if (files.length === 0) return;
    // Whoever misses a file of a linked package waits for it by that name, also when it is told as merely changed.
    const names = namesByLinks(
      linked,
      folder,
      files.map((file) => file.path),
    );
    tell([...files.map((file) => toEvent(file.path, typeOf(file))), ...names.map(toPresence)]);
  };
  const watchDeep = (folder: string) => {
    const isToldHere = (file: string) =>
      !GIT_RECORDS.test(path.relative(folder, file)) && (folder === root || !isInside(root, file));
    const heard = (events: { path: string; type: keyof typeof TYPES }[]) =>
      hear(
        folder,
        events
          .filter((event) => isToldHere(event.path))
          .map((event) => ({ path: event.path, type: TYPES[event.type] })),
      );
    void watchTree(folder, heard).then(end);
  };
  const watchLinked = () => {
    const links = [...linkedPackages(importing)];
    for (const [link, place] of links) if (!places.has(link)) places.set(link, place);
    linked = new Map(links.filter(([, place]) => !isOfPackage(place)));
    for (const place of linked.values()) {
      if (isInside(place, root) || deep.some((known) => isInside(known, place))) continue;
      deep.push(place);
      watchDeep(place);
    }
  };
  /** `around`: the one by which packages are told. */
  const watchFlat = (folder: string, around = folder): FSWatcher[] => {
    try {
      const watcher = watch(folder, (event, name) => {
        const file = path.join(folder, name ?? "");
        const { Created, Changed, Deleted } = FileChangeType;
        const type = event === "change" ? Changed : existsSync(file) ? Created : Deleted;
        hear(around, [{ path: file, type }]);
      });
      return [watcher.on("error", () => watcher.close())];
    } catch {
      // It isn't there.
      return [];
    }
  };
  /** Anew after each installation: the system follows a folder itself, not the next one of its name. */
  const watchRead = () => {
    const former = readWatches;
    readWatches = [...read].flatMap((folder) => watchFlat(folder, root));
    for (const watcher of former) watcher.close();
  };

  watchDeep(root);
  return {
    add(patterns) {
      for (const { folder, isDeep } of patterns.map((pattern) => placeOf(pattern, root))) {
        if ((!isDeep && flat.has(folder)) || deep.some((known) => isInside(known, folder))) continue;
        if (isDeep) {
          deep.push(folder);
          watchDeep(folder);
        } else {
          flat.add(folder);
          for (const watcher of watchFlat(folder)) end(() => watcher.close());
        }
      }
    },
    addImporting(file) {
      const folder = path.dirname(file);
      if (importing.has(folder)) return;
      importing.add(folder);
      watchLinked();
    },
    addRead(files) {
      if (isOver) return;
      const all = [...files, ...packagedSettings(importing)];
      const far = farFiles.add(
        all.filter((file) => !isOfPackage(file)),
        deep,
      );
      const packaged = all.filter((file) => isOfPackage(file) && !read.has(path.dirname(file)));
      for (const folder of packaged.flatMap(foldersAround)) read.add(folder);
      if (packaged.length > 0) watchRead();
      // The server may have read these before they were changed, when nobody watched them yet.
      const late = [...far, ...packaged].filter((file) => {
        const found = statSync(file, { throwIfNoEntry: false });
        return !found || found.ctimeMs >= startedAt;
      });
      hear(
        root,
        late.map((file) => ({ path: file, type: FileChangeType.Changed })),
      );
    },
    hasRelinked: () => hasRelinked,
    stop() {
      isOver = true;
      clearTimeout(installing);
      for (const stop of ends) stop();
      for (const watcher of readWatches) watcher.close();
      farFiles.stop();
    },
  };
}
