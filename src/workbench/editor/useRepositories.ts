import { useEffect, useMemo, useState } from "react";
import { getGitStatus } from "../../services/git/status.ts";
import { getWorkspaceFolders } from "../../services/workspace/index.ts";
import { gitLetters } from "./gitLetters.ts";

interface RepositoryState {
  isRepo: boolean;
  /** One for each changed file. */
  letters: ReadonlyMap<string, string>;
}
/** Git's view of a folder. */
export type RepositoryOf = (root: string) => RepositoryState;

const NONE: RepositoryState = { isRepo: false, letters: new Map() };

async function readRepository(root: string): Promise<RepositoryState> {
  const status = await getGitStatus(root).catch(() => null);
  return status ? { isRepo: status.isRepo, letters: gitLetters(status) } : NONE;
}

/** Git's view of the open folders and of the shown file's, read again when the key changes. */
export function useRepositories(refreshKey: unknown, fileRoot = ""): RepositoryOf {
  const [states, setStates] = useState<ReadonlyMap<string, RepositoryState>>(new Map());
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new key asks for a new look
  useEffect(() => {
    let left = false;
    const roots = new Set([...getWorkspaceFolders().map(({ root }) => root), fileRoot].filter(Boolean));
    setStates((all) => new Map([...all].filter(([root]) => roots.has(root))));
    for (const root of roots)
      void readRepository(root).then((state) => !left && setStates((all) => new Map(all).set(root, state)));
    return () => {
      left = true;
    };
  }, [refreshKey, fileRoot]);
  return useMemo(() => (root) => states.get(root) ?? NONE, [states]);
}
