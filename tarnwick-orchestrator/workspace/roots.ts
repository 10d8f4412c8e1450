import { existsSync, lstatSync, realpathSync, type Stats, statSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import { writeFileAtomic } from "../../system/atomicFile.ts";
import { repositoryOf } from "../../system/repositoryOf.ts";
import { RequestError } from "../requestError.ts";

export function isInside(folder: string, target: string): boolean {
  const relative = path.relative(folder, target);
  return (
    relative === "" ||
    (!relative.startsWith(`..${path.sep}`) && relative !== ".." && !path.isAbsolute(relative))
  );
}

/** The nearest first. */
export function foldersAbove(place: string): string[] {
  const above = path.dirname(place);
  return above === place ? [] : [above, ...foldersAbove(above)];
}

/** The real place of a path whose last parts may not exist yet. */
export function realPlace(target: string): string {
  try {
    return realpathSync(target);
  } catch {
    const parent = path.dirname(target);
    return parent === target ? target : path.join(realPlace(parent), path.basename(target));
  }
}

/** A name from a Mac has letters and accents apart: whoever writes it otherwise means the same file. */
export function asOnDisk(file: string): string {
  const folder = path.dirname(file);
  if (folder === file || /^[\0-\x7f]*$/.test(file) || existsSync(file)) return file;
  const names = ["NFC", "NFD"].map((form) =>
    path.join(asOnDisk(folder), path.basename(file).normalize(form)),
  );
  return names.find((name) => existsSync(name)) ?? path.join(asOnDisk(folder), path.basename(file));
}

/** What stands at a place itself, also a link; undefined for nothing. */
export function standingAt(place: string): Stats | undefined {
  try {
    return lstatSync(place, { throwIfNoEntry: false });
  } catch {
    // Something above it is a file, or closed.
    return undefined;
  }
}

/** Whether a folder on the way from `root` to a file is a link: git has no file there then. */
export function isBehindLink(root: string, file: string): boolean {
  const folder = path.dirname(file);
  if (folder === root || !isInside(root, folder)) return false;
  return standingAt(folder)?.isSymbolicLink() || isBehindLink(root, folder);
}

/** Whether a path lies in a folder also when links on the way are followed. */
export const isReallyInside = (folder: string, target: string): boolean =>
  isInside(realPlace(folder), realPlace(target));

function isFolder(target: string): boolean {
  return statSync(target, { throwIfNoEntry: false })?.isDirectory() ?? false;
}

/** The folders that were opened in this process. The home folder, or one around it, is no project. */
const opened = new Set<string>();
function noteOpened(folders: readonly string[]): void {
  for (const folder of folders.map(realPlace))
    if (!isInside(folder, realPlace(homedir()))) opened.add(folder);
}

/** Whether a place lies in the repository of a folder that the user has opened: then a branch may bring files there. */
export function isInProject(place: string): boolean {
  const top = repositoryOf(realPlace(place));
  const isOpened = () => [...opened].some((folder) => isInside(top, folder) || isInside(folder, top));
  return existsSync(path.join(top, ".git")) && isOpened();
}

/** The folders that the user has opened. Kept on disk: open tabs are read back before anything registers again. */
export class WorkspaceRoots {
  readonly first: string;
  readonly #file: string;
  #roots: string[];
  #saving: Promise<void> = Promise.resolve();
  readonly #shown = new Map<string, { windows: number; leftAt: number }>();

  private constructor(first: string, file: string, roots: string[]) {
    this.first = first;
    this.#file = file;
    this.#roots = roots;
    noteOpened([first, ...roots]);
  }

  static async load(first: string, file: string): Promise<WorkspaceRoots> {
    let stored: unknown = [];
    try {
      stored = JSON.parse(await readFile(file, "utf8"));
    } catch {
      // None yet, or damaged: the UI registers its folders again as it opens them.
    }
    const roots = Array.isArray(stored) ? stored.filter((root) => typeof root === "string") : [];
    return new WorkspaceRoots(first, file, roots);
  }

  async register(root: string): Promise<void> {
    const folder = this.#existingFolder(root);
    if (this.#roots.includes(folder)) return;
    this.#roots = [...this.#roots, folder];
    noteOpened([folder]);
    const text = JSON.stringify(this.#roots);
    this.#saving = this.#saving.catch(() => {}).then(() => writeFileAtomic(this.#file, text));
    await this.#saving;
  }

  /** A window shows the folder until the answered function is called. */
  show(folder: string): () => void {
    const entry = this.#shown.get(folder) ?? { windows: 0, leftAt: 0 };
    this.#shown.set(folder, entry);
    entry.windows++;
    return () => {
      entry.windows--;
      entry.leftAt = Date.now();
    };
  }

  /** When a window has last shown the folder, or one around it; 0 when none has since the service began. */
  lastShown(folder: string): number {
    const entries = [...this.#shown].filter(([shown]) => isInside(shown, folder));
    return Math.max(0, ...entries.map(([, { windows, leftAt }]) => (windows > 0 ? Date.now() : leftAt)));
  }

  /** The folder meant by a request. Refuses instead of guessing: callers delete and reset things in it. */
  resolve(root: string): string {
    if (root === "") return this.first;
    const folder = this.#existingFolder(root);
    if (!this.holds(folder)) throw new RequestError(403, `This folder isn't open in Tarnwick: ${root}`);
    return folder;
  }

  /**
   * A path of a request. It must lie in its root as written, and really lie in some open folder. git's changes and
   * conflicts may lie beside the root, elsewhere in its repository.
   */
  resolvePath(root: string, target: string): string {
    const folder = this.resolve(root);
    const absolute = path.resolve(folder, target);
    const named = path.isAbsolute(target) ? this.holds(absolute) : isInside(folder, absolute);
    const isOpen = named
      ? this.#reallyHolds(realPlace(absolute))
      : !path.isAbsolute(target) && isReallyInside(repositoryOf(folder), absolute);
    if (!isOpen) {
      throw new RequestError(403, `This path lies outside the open folders: ${target}`);
    }
    return absolute;
  }

  /** Like `resolvePath`, for a folder that must exist. */
  resolveFolder(root: string, target: string): string {
    const folder = this.resolvePath(root, target);
    if (!isFolder(folder)) throw new RequestError(400, `This folder doesn't exist: ${target}`);
    return folder;
  }

  holds(target: string): boolean {
    return isInside(this.first, target) || this.#roots.some((root) => isInside(root, target));
  }

  #reallyHolds(target: string): boolean {
    // A real place in a folder as it is written proves that no link leads to the folder: there is nothing to look up.
    return (
      this.holds(target) || [this.first, ...this.#roots].some((root) => isInside(realPlace(root), target))
    );
  }

  #existingFolder(root: string): string {
    const expanded = root === "~" || root.startsWith("~/") ? path.join(homedir(), root.slice(1)) : root;
    if (!path.isAbsolute(expanded))
      throw new RequestError(400, `A folder must be given with its full path: ${root}`);
    const folder = path.resolve(expanded);
    if (isFolder(folder)) return folder;
    throw new RequestError(
      400,
      this.holds(folder)
        ? `${root} isn't there any more. If it lies on a drive or another computer, connect that again.`
        : `This folder doesn't exist: ${root}`,
    );
  }
}
