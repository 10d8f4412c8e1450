import { useEffect, useState } from "react";
import { changesToCommit, filesOfChanges, isStaged } from "../../services/git/commitActions.ts";
import { listRemotes } from "../../services/git/remotes.ts";
import { getGitStatus } from "../../services/git/status.ts";
import { onWorkspaceChanged } from "../../services/workspace/changes.ts";

interface NextCommit {
  isRepo: boolean;
  /** What a commit would take now. */
  files: readonly string[];
  /** What is staged of them, not what is on disk. */
  staged: boolean;
  hasRemote: boolean;
}

export async function readNextCommit(folder: string): Promise<NextCommit> {
  const [status, remotes] = await Promise.all([getGitStatus(folder), listRemotes(folder)]);
  const changes = changesToCommit(status);
  return {
    isRepo: status.isRepo,
    files: await filesOfChanges(changes, folder),
    staged: changes.some(isStaged),
    hasRemote: remotes.length > 0,
  };
}

/** Read once the card is shown, and again after each change; null until then. */
export function useNextCommit(folder: string | null | undefined): NextCommit | null {
  const [next, setNext] = useState<NextCommit | null>(null);
  useEffect(() => {
    if (!folder) return;
    let turn = 0;
    const follow = () => {
      const current = ++turn;
      readNextCommit(folder).then(
        (read) => current === turn && setNext(read),
        () => {},
      );
    };
    follow();
    const stop = onWorkspaceChanged(follow);
    return () => {
      turn = -1;
      stop();
    };
  }, [folder]);
  return next;
}
