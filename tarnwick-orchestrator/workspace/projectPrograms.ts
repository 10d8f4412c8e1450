/**
 * Programs of a project that the user has put on their PATH, as by activating its ".venv/bin" or with "./node_modules/.bin".
 * Hooks and filters need what was installed there. But a branch may bring one that is called git.
 */
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { quoteShellArg } from "../../src/lib/quoteShellArg.ts";
import { placesIn } from "../../system/childEnv.ts";
import { repositoryOf } from "../../system/repositoryOf.ts";
import { answerFor, askGit } from "./askGit.ts";
import { gitFolderIn, isExecutable } from "./gitFolders.ts";
import { isInProject, realPlace } from "./roots.ts";
import { commandEnvironment } from "./shell.ts";

const START = ".start";

/** What lies there with the repository's branch; null while git changes that: it notes new files only at the end. */
async function trackedIn(place: string): Promise<string[] | null> {
  const records = gitFolderIn(repositoryOf(realPlace(place)));
  if (!records) return [];
  const index = path.join(records.folder, "index");
  if (existsSync(`${index}.lock`)) return null;
  const list = ["-C", place, "-c", "core.fsmonitor=false", "ls-files", "-z"];
  return answerFor(index, () => askGit(place, list), place);
}

function namesIn(place: string): string[] {
  try {
    return readdirSync(place).filter((name) => isExecutable(path.join(place, name)));
  } catch {
    return [];
  }
}

export class ProjectPrograms {
  readonly #folder: string;
  /** By place, the names for which there are calls. */
  readonly #made = new Map<string, string>();

  constructor(folder: string) {
    this.#folder = folder;
    rmSync(folder, { recursive: true, force: true });
  }

  /**
   * The user's PATH for a script of the application's own. It stays safe when the script itself changes branches.
   * `runsHooks`: they may also call what belongs to the repository, where nothing else has that name.
   */
  async pathFor(folder: string, runsHooks = false): Promise<string> {
    const places = placesIn(commandEnvironment({ isUsers: true }).PATH).map((place) =>
      path.resolve(folder, place),
    );
    const ofProjects = new Set(places.filter(isInProject));
    const safe = places.map((place) => (ofProjects.has(place) ? this.#callsFor(place) : place));
    return [...(await Promise.all(safe)), ...(runsHooks ? ofProjects : [])].join(path.delimiter);
  }

  /** A folder with a call of each program that was installed in the place. Links would hide from Python where it lies. */
  async #callsFor(place: string): Promise<string> {
    const calls = path.join(this.#folder, createHash("sha256").update(place).digest("hex").slice(0, 16));
    const present = namesIn(place);
    const tracked = await trackedIn(place);
    if (!tracked) return calls;
    const names = present.filter((name) => !tracked.includes(name));
    const made = names.join("/");
    if (this.#made.get(place) === made) return calls;
    rmSync(calls, { recursive: true, force: true });
    mkdirSync(calls, { recursive: true, mode: 0o700 });
    const text = `#!/bin/sh\nexec ${quoteShellArg(place)}/"\${0##*/}" "$@"\n`;
    writeFileSync(path.join(calls, START), text, { mode: 0o700 });
    for (const name of names) if (name !== START) symlinkSync(START, path.join(calls, name));
    this.#made.set(place, made);
    return calls;
  }
}
