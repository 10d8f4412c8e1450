import { execFile } from "node:child_process";
import { chmod, mkdir } from "node:fs/promises";
import path from "node:path";
import { promisify } from "node:util";
import { createJsonFile } from "../../system/jsonFile.ts";
import { repositoryOf } from "../../system/repositoryOf.ts";
import { quietGit } from "../workspace/quietGit.ts";
import { isInside, realPlace, standingAt } from "../workspace/roots.ts";
import { commandEnvironment } from "../workspace/shell.ts";
import { inTurns } from "./inTurns.ts";

const run = promisify(execFile);

/** Beyond these, the ones that were noted first go. */
const MOST = 5000;
const MAX_OUTPUT = 64 * 1024 * 1024;
const KIND = 0o170000;
const FILE = 0o100000;
const FOLDER = 0o040000;

// Asked once: it can only be read by setting it for a moment.
const mask = process.umask();
/** Who may read what is new, and look into new folders. */
const OPEN = { file: 0o444 & ~mask, folder: 0o555 & ~mask };

/**
 * Whole folders are looked through faster than files that are named one by one. Several at once: a checkpoint waits for it.
 * Each has a file for what it finds, as names could get into each other in one pipe.
 */
const FIND_CLOSED = `found=$(mktemp -d) || exit 1
trap 'rm -rf "$found"' EXIT
xargs -0 -r -n 500 -P 4 sh -c 'find "$@" -mindepth 1 -maxdepth 1 \\( \
-type f ! -perm -${OPEN.file.toString(8)} -o -type d ! -perm -${OPEN.folder.toString(8)} \\) -print0 2>/dev/null >>"$0/$$"; :' "$found"
cat "$found"/* 2>/dev/null; :`;

function isClosed(mode: number): boolean {
  const open = (mode & KIND) === FOLDER ? OPEN.folder : OPEN.file;
  return (mode & open) !== open;
}

/** Programs may be started by whoever may read them. */
export function withProgram(mode: number, isProgram: boolean): number {
  if (isProgram === Boolean(mode & 0o100)) return mode & 0o7777;
  return isProgram ? (mode & 0o7777) | ((mode & 0o444) >> 2) : mode & 0o7666;
}

function foldersOf(root: string, files: Iterable<string>): Set<string> {
  const folders = new Set<string>();
  for (const file of files)
    for (
      let folder = path.dirname(file);
      folder !== root && !folders.has(folder) && isInside(root, folder);
      folder = path.dirname(folder)
    )
      folders.add(folder);
  return folders;
}

/** The closed ones in all of a repository's folders that hold more than git ignores. */
async function findClosed(top: string): Promise<string[]> {
  const list = ["ls-files", "-z", "--cached", "--others", "--exclude-standard"];
  const names = (await quietGit(top, list)).toString().split("\0");
  const options = { cwd: top, env: commandEnvironment(), maxBuffer: MAX_OUTPUT };
  const running = run("sh", ["-c", FIND_CLOSED], options);
  const folders = [".", ...foldersOf(".", names)].map((name) => `./${name}\0`);
  running.child.stdin?.on("error", () => {}).end(folders.join(""));
  const found = (await running).stdout.split("\0").filter(Boolean);
  return found.map((name) => path.join(top, name));
}

/**
 * Who may read the closed ones of people's files and folders, by place. Git doesn't keep that: whatever it writes, all may
 * read. What is gone has the rights that it had last.
 */
export class KeptRights {
  readonly #modes;

  constructor(file: string) {
    this.#modes = createJsonFile<[string, number][]>(file, {
      empty: () => [],
      isValid: (value): value is [string, number][] => Array.isArray(value),
      mode: 0o600,
    });
  }

  async #of(place: string, kind: number): Promise<number | undefined> {
    const [, mode = 0] = (await this.#modes.read()).find(([noted]) => noted === place) ?? [];
    return (mode & KIND) === kind ? mode & 0o7777 : undefined;
  }

  /** Undefined where no closed file was. */
  ofFile(place: string): Promise<number | undefined> {
    return this.#of(place, FILE);
  }

  /** Makes a folder, and those above it that are missing. */
  async makeFolder(folder: string): Promise<void> {
    if (standingAt(folder)) return;
    await this.makeFolder(path.dirname(folder));
    const mode = await this.#of(folder, FOLDER);
    // Its files are still to come.
    const right = mode === undefined ? undefined : mode | 0o700;
    await mkdir(folder, { recursive: true, mode: right });
    if (right !== undefined) await chmod(folder, right);
  }

  async #note(modes: readonly (readonly [string, number | undefined])[]): Promise<void> {
    const change = (noted: [string, number][]) => {
      const all = new Map(noted);
      const news = modes.flatMap(([place, mode]): [string, number][] =>
        mode === undefined || all.get(place) === mode ? [] : [[place, mode]],
      );
      for (const [place] of news) all.delete(place);
      return news.length > 0 ? [...all, ...news].slice(-MOST) : null;
    };
    // On a full disk commands still have to run.
    await this.#modes.update(change).catch((error) => console.warn("[changes] rights not noted:", error));
  }

  /** `files`: those in a folder that may soon be gone, with their modes. */
  async see(root: string, files: ReadonlyMap<string, { mode?: number | undefined }>): Promise<void> {
    const folders = [...foldersOf(root, files.keys())];
    const modes = [
      ...folders.map((folder) => [folder, standingAt(folder)?.mode] as const),
      ...[...files].map(([file, { mode }]) => [file, mode] as const),
    ].filter(([, mode]) => mode !== undefined && isClosed(mode));
    if (modes.length > 0) await this.#note(modes.map(([place, mode]) => [realPlace(place), mode]));
  }

  async #knownIn(top: string): Promise<[string, number][]> {
    return (await this.#modes.read()).filter(([place]) => isInside(top, place));
  }

  /** Looks at the whole repository that a folder lies in. `finds`: not only at what is known there. */
  async look(folder: string, finds = true): Promise<void> {
    const top = realPlace(repositoryOf(folder));
    const found = finds ? await findClosed(top).catch(() => []) : [];
    const places = new Set([...found, ...(await this.#knownIn(top)).map(([place]) => place)]);
    if (places.size > 0) await this.#note([...places].map((place) => [place, standingAt(place)?.mode]));
  }

  /** Has git change files. `keeps`: it puts some aside. */
  async hold<T>(folder: string, keeps: boolean, action: () => Promise<T>): Promise<T> {
    await this.look(folder, keeps);
    try {
      return await action();
    } finally {
      await inTurns(await this.#knownIn(realPlace(repositoryOf(folder))), async ([place, mode]) => {
        const now = standingAt(place)?.mode;
        if (now === undefined || (now & KIND) !== (mode & KIND)) return;
        const right = withProgram(mode, Boolean(now & 0o100));
        if (right === (now & 0o7777)) return;
        await chmod(place, right).catch((error) =>
          console.warn(`[changes] ${place} may be open now:`, error),
        );
      });
    }
  }
}
