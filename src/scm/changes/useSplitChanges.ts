import { useEffect, useMemo, useState } from "react";
import { changedPath } from "../../services/git/paths.ts";
import { type FileChange, getPartCounts } from "../../services/git/status.ts";
import { type RepositoryProps, useRepositoryState } from "../repository/useRepository.ts";
import { splitChanges } from "./changeRows.ts";

/** The two lists of changes. A file in both tells in each how many lines belong there. */
export function useSplitChanges({ repository }: RepositoryProps): ReturnType<typeof splitChanges> {
  const { status, revision } = useRepositoryState(repository);
  const split = useMemo(() => splitChanges(status?.changes ?? []), [status]);
  const [counts, setCounts] = useState<Awaited<ReturnType<typeof getPartCounts>> | null>(null);
  const { root } = repository;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new revision asks for a new look
  useEffect(() => {
    const inBoth = split.staged.filter((change) => split.unstaged.includes(change)).map(({ path }) => path);
    let left = false;
    const read = inBoth.length > 0 ? getPartCounts(inBoth, root) : Promise.resolve(null);
    read.then(
      (found) => !left && setCounts(found),
      () => {},
    );
    return () => {
      left = true;
    };
  }, [split, root, revision]);
  return useMemo(() => {
    const withCounts = (list: "staged" | "unstaged") =>
      split[list].map((change): FileChange => ({ ...change, ...counts?.[list][changedPath(change.path)] }));
    return counts ? { staged: withCounts("staged"), unstaged: withCounts("unstaged") } : split;
  }, [split, counts]);
}
