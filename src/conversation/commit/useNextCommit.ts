import { useMemo } from "react";
import { useAnswer } from "../../app/useAnswer.ts";
import { useWorkspaceRefresh } from "../../app/useWorkspaceRefresh.ts";
import { liesApart, placesOfChanges } from "../../services/git/commitActions.ts";
import { listRemotes } from "../../services/git/remotes.ts";
import { getGitStatus } from "../../services/git/status.ts";
import type { GitStatus } from "../../services/git/statusParser.ts";

export interface NextCommit {
  status: GitStatus;
  /** All that has changed. */
  files: readonly string[];
  /** None of the wanted files differs from the last commit. */
  isClean: boolean;
  /** Some of them may wait for a commit in a repository within. */
  isElsewhere: boolean;
}

export async function readNextCommit(folder: string, wanted: readonly string[] = []): Promise<NextCommit> {
  const status = await getGitStatus(folder);
  const places = await placesOfChanges(status.changes, folder);
  const files = places.filter((path) => !path.endsWith("/"));
  const changed = new Set(files);
  const isElsewhere = wanted.some((file) => liesApart(file, places));
  return {
    status,
    files,
    isClean: status.isRepo && wanted.length > 0 && !isElsewhere && !wanted.some((file) => changed.has(file)),
    isElsewhere,
  };
}

/** Read once the card is shown, and again after each change; null until then. */
export function useNextCommit(
  folder: string | null | undefined,
  wanted: readonly string[],
): (NextCommit & { hasRemote: boolean }) | null {
  const changes = useWorkspaceRefresh(Boolean(folder));
  const key = wanted.join("\0");
  const answer = useAnswer([folder], [key, changes], async () => {
    if (!folder) return null;
    const [next, remotes] = await Promise.all([readNextCommit(folder, wanted), listRemotes(folder)]);
    return { next: { ...next, hasRemote: remotes.length > 0 }, key };
  });
  return useMemo(
    // Whether other files have changed says nothing of these.
    () => (answer ? { ...answer.next, isClean: answer.next.isClean && answer.key === key } : null),
    [answer, key],
  );
}
