import { createJsonFile } from "../../system/jsonFile.ts";
import type { FileChange } from "./fileState.ts";

/** Beyond these, the ones that were noted first go. */
const MOST = 1000;

/**
 * How files were when an agent's command put away what others had written there, with a stash or a copy. Whichever agent
 * brings it back hasn't written it.
 */
export class PutAside {
  readonly #states;
  /** Files that agents alone have changed since the last commit, as one of them has left them. */
  readonly #ofAgents = new Map<string, string | null>();

  constructor(file: string) {
    this.#states = createJsonFile<[file: string, state: string][]>(file, {
      empty: () => [],
      isValid: (value): value is [string, string][] => Array.isArray(value),
      mode: 0o600,
    });
  }

  async note(file: string, { before, after, isAside, wasCommitted }: FileChange): Promise<void> {
    const [from, to] = [before?.name ?? null, after?.name ?? null];
    const isOfAgents = wasCommitted || this.#ofAgents.get(file) === from;
    if (isOfAgents && !isAside) this.#ofAgents.set(file, to);
    else this.#ofAgents.delete(file);
    if (!isAside || isOfAgents || from === null) return;
    const isSame = ([place, state]: [string, string]) => place === file && state === from;
    await this.#states
      .update((noted) =>
        noted.some(isSame) ? null : [...noted, [file, from] as [string, string]].slice(-MOST),
      )
      .catch((error) => console.warn("[changes] not noted what was put aside:", error));
  }

  async statesOf(file: string): Promise<string[]> {
    return (await this.#states.read()).flatMap(([place, state]) => (place === file ? [state] : []));
  }
}
