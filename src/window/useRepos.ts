import { useEffect, useState } from "react";
import { listRepos, onRepoOpened, type RepoEntry } from "../services/repos/index.ts";
import { onWorkspaceRootChanged } from "../services/workspace/index.ts";

/** The repositories of the window, read again whenever one is opened or selected. */
export function useRepos(): readonly RepoEntry[] {
  const [repos, setRepos] = useState<readonly RepoEntry[]>([]);
  useEffect(() => {
    let latest = 0;
    const read = () => {
      latest += 1;
      const turn = latest;
      // Without the local service the last list stays.
      listRepos().then(
        (entries) => turn === latest && setRepos(entries),
        () => {},
      );
    };
    read();
    const stops = [onRepoOpened(read), onWorkspaceRootChanged(read)];
    return () => {
      latest = -1;
      for (const stop of stops) stop();
    };
  }, []);
  return repos;
}
