/*
 * Derives the staged and unstaged lists from the repository's state and adds line counts per list
 * once they have been fetched. Until then, or when no file is in both lists, the plain split is
 * returned.
 */
import { useMemo } from "react";
import { useAnswer } from "../../app/useAnswer.ts";
import { changedPath } from "../../services/git/paths.ts";
import { type FileChange, getPartCounts } from "../../services/git/status.ts";
import { type RepositoryProps, useRepositoryState } from "../repository/useRepository.ts";
import { splitChanges } from "./changeRows.ts";

/** The two lists of changes. A file in both tells in each how many lines belong there. */
export function useSplitChanges({ repository }: RepositoryProps): ReturnType<typeof splitChanges> {
  const { status, revision } = useRepositoryState(repository);
  const split = useMemo(() => splitChanges(status?.changes ?? []), [status]);
  const { root } = repository;
  // Comparing by identity works because splitChanges filters the same objects into both lists.
  const inBoth = split.staged.filter((change) => split.unstaged.includes(change)).map(({ path }) => path);
  // No path can contain NUL, so different sets of paths give different keys.
  const counts = useAnswer([root, inBoth.join("\0")], [revision], async () =>
    inBoth.length > 0 ? getPartCounts(inBoth, root) : null,
  );
  return useMemo(() => {
    const withCounts = (list: "staged" | "unstaged") =>
      split[list].map((change): FileChange => ({ ...change, ...counts?.[list][changedPath(change.path)] }));
    return counts ? { staged: withCounts("staged"), unstaged: withCounts("unstaged") } : split;
  }, [split, counts]);
}
