/*
 * Lists the commits of a pull request and shows the diff of the chosen one, file by file. A click
 * starts a read of the commit's patch, and one state object holds the commit together with its
 * files, its failure and the chosen path. Whether the tab shows “Loading”, an error, an empty
 * commit or a diff follows from which of these are set.
 */
import { useState } from "react";
import { getCommitPatch, MOST_COMMITS, type PullRequestCommit } from "../../services/git/pullRequests.ts";
import { type DiffFile, parseUnifiedDiff } from "../../services/git/unifiedDiff.ts";
import { Failure, NotRead } from "./NotRead.tsx";
import { PullRequestFileDiff } from "./PullRequestFileDiff.tsx";
import type { Review } from "./useReview.ts";

interface CommitsTabProps {
  /** Of the repository. */
  root: string;
  commits: readonly PullRequestCommit[];
  review: Review;
  busy: boolean;
}
interface SelectedCommit {
  sha: string;
  /** Undefined while they are read. */
  files?: DiffFile[];
  failure?: Failure;
  path?: string;
}

export function CommitsTab({ root, commits, review, busy }: CommitsTabProps) {
  const [selected, setSelected] = useState<SelectedCommit | null>(null);
  const select = async (sha: string) => {
    // Drops the files, failure and path of the commit before, so its diff isn't shown under the
    // new one while the patch is read.
    setSelected({ sha });
    // A rejected read is turned into a value with failure in it, so both outcomes take the same
    // way into the state.
    const read = await getCommitPatch(sha, root).then(
      (patch) => ({ files: parseUnifiedDiff(patch) }),
      (error: unknown) => ({ failure: new Failure(error) }),
    );
    // Keeps the answer only if its commit is still chosen. Click A, then B: should A's patch come
    // last, now.sha is B and the state stays as it is.
    setSelected((now) => (now?.sha === sha ? { sha, ...read } : now));
  };
  if (commits.length === 0) return <p>No commits.</p>;
  // Falls back to the first file as long as no path is chosen. It is undefined while the patch is
  // read and for a commit without files.
  const file = selected?.files?.find(({ path }) => path === selected.path) ?? selected?.files?.[0];
  return (
    <div className="prs-split">
      <div className="prs-files">
        {commits.map(({ sha, message }) => (
          <button
            key={sha}
            type="button"
            className="prs-file"
            aria-current={sha === selected?.sha || undefined}
            onClick={() => void select(sha)}
          >
            <span className="prs-file-name">{message}</span>
            <code data-tip={sha}>{sha.slice(0, 7)}</code>
          </button>
        ))}
        {commits.length >= MOST_COMMITS && <p>GitHub lists the oldest {commits.length} only.</p>}
      </div>
      {!selected && <p>Select a commit to view its diff.</p>}
      {selected && !selected.files && !selected.failure && <p>Loading…</p>}
      {selected?.failure && <NotRead failure={selected.failure} onRetry={() => void select(selected.sha)} />}
      {selected?.files?.length === 0 && <p>No changes in this commit.</p>}
      {selected && file && (
        <div className="prs-commit">
          <div className="prs-commit-files">
            {selected.files?.map(({ path }) => (
              <button
                key={path}
                type="button"
                aria-pressed={path === file.path}
                onClick={() => setSelected({ ...selected, path })}
              >
                {path}
              </button>
            ))}
          </div>
          <PullRequestFileDiff
            key={`${selected.sha} ${file.path}`}
            file={file}
            commit={selected.sha}
            comments={[]}
            review={review}
            busy={busy}
          />
        </div>
      )}
    </div>
  );
}
