import { useMemo } from "react";
import { useAnswer } from "../../app/useAnswer.ts";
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
  const states = useAnswer([fileRoot], [refreshKey], async () => {
    const folders = getWorkspaceFolders().map(({ root }) => root);
    const roots = [...new Set([...folders, fileRoot])].filter(Boolean);
    return new Map(await Promise.all(roots.map(async (root) => [root, await readRepository(root)] as const)));
  });
  return useMemo(() => (root) => states?.get(root) ?? NONE, [states]);
}
