/*
 * Shows up to 100 commits of one branch, with author, age and the first seven characters of the
 * hash. A repository marked as empty gets a notice instead; because the query sits in the inner
 * component, no commits are asked for in that case.
 */
import { EmptyState } from "../../../app/controls/EmptyState.tsx";
import { Icon } from "../../../app/icons/Icon.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import type { CoreRepository } from "../../../lib/hostedGit/records.ts";
import { listCoreCommits } from "../../../services/hostedGit/client.ts";
import { coreTimeAgo } from "../coreTimeAgo.ts";

interface CoreCommitListProps {
  repository: CoreRepository;
  branch: string;
}

export const CoreCommitList = ({ repository, branch }: CoreCommitListProps) =>
  repository.empty ? (
    <EmptyState icon="files" title="No commits yet." />
  ) : (
    <Commits repository={repository} branch={branch} />
  );

function Commits({ repository: { id, pushed_at }, branch }: CoreCommitListProps) {
  // The push time is part of the key, so once the parent's record shows a newer push, the commits
  // are read anew. Switching branches likewise gives a separate entry.
  const { data, error } = useCloudQuery(
    ["core-commits", id, branch, pushed_at],
    () => listCoreCommits(id, { ref: branch, limit: 100 }),
    { refreshEvery: false },
  );
  // Data is checked before the error, so an error takes the place of the list only when there is
  // no list to show.
  if (!data) return error ? <SuiteError text={error} /> : <p className="suite-hint">Loading history…</p>;
  return (
    <ul className="core-list selectable">
      {data.map(({ sha, subject, author_name, committed_at }) => (
        <li key={sha} className="core-row">
          <Icon name="git-commit" size={15} />
          <span className="core-row-text">
            <span>{subject}</span>
            <span className="core-row-more">
              {author_name} · {coreTimeAgo(committed_at)}
            </span>
          </span>
          <code>{sha.slice(0, 7)}</code>
        </li>
      ))}
    </ul>
  );
}
