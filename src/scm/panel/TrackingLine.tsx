import { LineCount } from "../../conversation/steps/LineCount.tsx";
import { type RepositoryProps, useRepositoryState } from "../repository/useRepository.ts";

/**
 * Where the branch is pushed to, and how much waits for a commit. The line keeps its place when there is nothing
 * to tell: numbers that come and go would move everything below from under the pointer.
 */
export function TrackingLine({ repository }: RepositoryProps) {
  const { status } = useRepositoryState(repository);
  if (!status) return null;
  const { branch, upstream, changes, additions, deletions } = status;
  const hasTotals = additions > 0 || deletions > 0;
  return (
    <div className="scm-tracking">
      {upstream && (
        <span data-tip="Tracking branch">
          {branch} → {upstream}
        </span>
      )}
      {hasTotals && (
        <span className="scm-totals">
          {changes.length} Uncommitted Change{changes.length === 1 ? "" : "s"}
          <LineCount add={additions} del={deletions} />
        </span>
      )}
    </div>
  );
}
