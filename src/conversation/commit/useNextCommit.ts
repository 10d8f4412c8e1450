import { useEffect, useState } from "react";
import { changesToCommit } from "../../services/git/commitActions.ts";
import { changedPath } from "../../services/git/paths.ts";
import { listRemotes } from "../../services/git/remotes.ts";
import { getGitStatus } from "../../services/git/status.ts";
import { onWorkspaceChanged } from "../../services/workspace/changes.ts";

interface NextCommit {
  /** What a commit would take now. */
  files: readonly string[];
  hasRemote: boolean;
}

/** Read once the card is shown, and again after each change. */
export function useNextCommit(folder: string | null | undefined): NextCommit {
  const [next, setNext] = useState<NextCommit>({ files: [], hasRemote: true });
  useEffect(() => {
    if (!folder) return;
    let turn = 0;
    const read = async () => {
      const current = ++turn;
      const [status, remotes] = await Promise.all([getGitStatus(folder), listRemotes(folder)]);
      if (current !== turn) return;
      const files = changesToCommit(status).map(({ path }) => changedPath(path));
      setNext({ files, hasRemote: remotes.length > 0 });
    };
    const follow = () => void read().catch(() => {});
    follow();
    const stop = onWorkspaceChanged(follow);
    return () => {
      turn = -1;
      stop();
    };
  }, [folder]);
  return next;
}
