import { agentWorktreeOf, projectOf } from "../../src/lib/agentWorktrees.ts";
import { isRecord } from "../../src/lib/isRecord.ts";
import { createJsonFile, type JsonFile } from "../../system/jsonFile.ts";

type ByFolder = Record<string, string[]>;

const isByFolder = (value: unknown): value is ByFolder =>
  isRecord(value) && Object.values(value).every(Array.isArray);

/** What is allowed in an agent's own copy of a project is allowed in the project, and the other way round. */
function placeInProject(folder: string): string {
  const copy = agentWorktreeOf(folder);
  return copy ? projectOf(folder) + folder.slice(copy.length) : folder;
}

/**
 * The commands that the user always allows, word for word, by the folder in which they run. They are kept on this
 * computer: in a project's file somebody would commit them for everybody else.
 */
export class AllowedCommands {
  readonly #file: JsonFile<ByFolder>;

  constructor(file: string) {
    this.#file = createJsonFile(file, { empty: () => ({}), isValid: isByFolder, mode: 0o600 });
  }

  async has(folder: string, command: string): Promise<boolean> {
    return (await this.#file.read())[placeInProject(folder)]?.includes(command) ?? false;
  }

  add(folder: string, command: string): Promise<void> {
    const place = placeInProject(folder);
    return this.#file.update((all) => ({ ...all, [place]: [...new Set([...(all[place] ?? []), command])] }));
  }
}
