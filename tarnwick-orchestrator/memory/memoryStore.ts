/*
 * Keeps notes as plain files in three scopes and lists, reads, writes, changes, moves and removes
 * them. User and session notes lie below the store's own folder, the project's in `.tarnwick`
 * inside the project. A path that a caller gives goes through `#locate`, which returns a file path
 * or throws, before that file is touched; `list` goes the other way and builds such paths from
 * what is on disk. The `root` of each call picks the session and project folders, so the store
 * remembers nothing but its folder.
 */
import { createHash } from "node:crypto";
import { mkdir, readdir, rename, rm, stat } from "node:fs/promises";
import path from "node:path";
import { projectOf } from "../../src/lib/agentWorktrees.ts";
import type { MemoryFileEntry } from "../../src/lib/orchestratorApi.ts";
import { RequestError } from "../requestError.ts";
import { aloneWith, readText, writeText } from "../workspace/files.ts";
import { isInside, isReallyInside } from "../workspace/roots.ts";

type Scope = MemoryFileEntry["scope"];
const SCOPES: Scope[] = ["user", "session", "repo"];
export const MEMORY_BASE = "/memories";
/** The project keeps its notes in this one file, also for agents in a copy of their own. The UI has it, too. */
const REPO_NOTES = "memories.md";

/**
 * A folder that is missing or can't be read counts as empty. Links aren't files to `isFile()`, so
 * they are left out. Names come back relative and with forward slashes, such as `plans/today.md`,
 * which is the form that `#locate` takes after the scope.
 */
async function listFiles(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
  return entries
    .filter((entry) => entry.isFile())
    .map((entry) => path.relative(folder, path.join(entry.parentPath, entry.name)).split(path.sep).join("/"))
    .sort();
}

/**
 * Notes that agents keep: for the user across workspaces, for the current work in one workspace, and with the project.
 * Agents and the UI name them "/memories/<scope>/<file>".
 */
export class MemoryStore {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = folder;
  }

  async list(root: string): Promise<MemoryFileEntry[]> {
    const found = await Promise.all(
      SCOPES.map(async (scope) => {
        const folder = this.#scopeFolder(scope, root);
        const names = scope === "repo" ? [REPO_NOTES] : await listFiles(folder);
        const entries = await Promise.all(
          names.map(async (name) => {
            const file = path.join(folder, name);
            const info = await stat(file).catch(() => null);
            // `stat` follows links, so the project's notes need the second check. What fails
            // either check gives an empty array, which `flat()` drops.
            return info?.isFile() && isReallyInside(this.#bounds(scope, root), file)
              ? [{ path: `${MEMORY_BASE}/${scope}/${name}`, scope, size: info.size }]
              : [];
          }),
        );
        return entries.flat();
      }),
    );
    return found.flat();
  }

  async read(memoryPath: string, root: string): Promise<string> {
    return readText(this.#locate(memoryPath, root), memoryPath);
  }

  async write(memoryPath: string, root: string, content: string): Promise<void> {
    return writeText(this.#locate(memoryPath, root), content, memoryPath);
  }

  /** Several agents may add to the same notes. */
  async change(memoryPath: string, root: string, change: (text: string) => string): Promise<void> {
    // The read belongs inside the callback: text read before the wait would lack what another
    // agent wrote meanwhile, and writing it back would drop that.
    await aloneWith(this.#locate(memoryPath, root), async () =>
      this.write(memoryPath, root, change(await this.read(memoryPath, root))),
    );
  }

  async remove(memoryPath: string, root: string): Promise<void> {
    // Takes a folder with all it holds, too, and rejects when nothing is there, since `force`
    // isn't set.
    await rm(this.#locate(memoryPath, root), { recursive: true });
  }

  async rename(from: string, to: string, root: string): Promise<void> {
    const target = this.#locate(to, root);
    // Renaming can replace an existing file without an error, so anything at the target, even a
    // folder, stops it here.
    if (await stat(target).catch(() => null)) throw new RequestError(409, `${to} exists already.`);
    await mkdir(path.dirname(target), { recursive: true });
    await rename(this.#locate(from, root), target);
  }

  #scopeFolder(scope: Scope, root: string): string {
    if (scope === "repo") return path.join(projectOf(root), ".tarnwick");
    if (scope === "user") return path.join(this.#folder, "user");
    // The same `root` text leads to the same folder each time; another spelling of the same path
    // leads to another one.
    const workspace = createHash("sha256").update(root).digest("hex").slice(0, 16);
    return path.join(this.#folder, "workspaces", workspace);
  }

  /** A project's folder of notes may itself be a link. */
  #bounds(scope: Scope, root: string): string {
    return scope === "repo" ? projectOf(root) : this.#folder;
  }

  #locate(memoryPath: string, root: string): string {
    const [, scope, name] = /^\/memories\/(user|session|repo)\/(.+)$/.exec(memoryPath) ?? [];
    if (!scope || !name) {
      throw new RequestError(
        400,
        `Memory paths read ${MEMORY_BASE}/user/…, ${MEMORY_BASE}/session/… or ${MEMORY_BASE}/repo/${REPO_NOTES}.`,
      );
    }
    const folder = this.#scopeFolder(scope as Scope, root);
    const file = path.resolve(folder, name);
    // `/memories/user/../x` resolves to a file beside the `user` folder and is refused. So is
    // `/memories/user/.`, which is the folder itself: `remove` would wipe the whole scope.
    if (!isInside(folder, file) || file === folder)
      throw new RequestError(400, `${memoryPath} is no memory path.`);
    if (scope === "repo" && name !== REPO_NOTES) {
      throw new RequestError(400, `The project's notes are one file: ${MEMORY_BASE}/repo/${REPO_NOTES}.`);
    }
    if (!isReallyInside(this.#bounds(scope as Scope, root), file))
      throw new RequestError(403, `${memoryPath} is a link to a file elsewhere.`);
    return file;
  }
}
