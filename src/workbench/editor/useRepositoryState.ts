import { useEffect, useState } from "react";
import { getGitStatus } from "../../services/git/status.ts";
import { getWorkspaceRoot } from "../../services/workspace/index.ts";
import { gitLetters } from "./gitLetters.ts";

export interface RepositoryState {
  root: string;
  isRepo: boolean;
  letters: ReadonlyMap<string, string>;
}

/** Git's view of the open folder, read again when the key changes. */
export function useRepositoryState(refreshKey: unknown): RepositoryState {
  const [state, setState] = useState<RepositoryState>({ root: "", isRepo: false, letters: new Map() });
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new key asks for a new look
  useEffect(() => {
    let left = false;
    const root = getWorkspaceRoot();
    const none = { root, isRepo: false, letters: new Map() };
    const read = async () => {
      const status = await getGitStatus(root);
      return { root, isRepo: status.isRepo, letters: gitLetters(status) };
    };
    read().then(
      (next) => !left && setState(next),
      () => !left && setState(none),
    );
    return () => {
      left = true;
    };
  }, [refreshKey]);
  return state;
}
