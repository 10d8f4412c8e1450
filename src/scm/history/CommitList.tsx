/*
 * Renders commits as rows of buttons and hands the clicked entry to the caller. It keeps no
 * selection of its own and marks the row whose sha the caller passes in.
 */
import type { CommitLogEntry } from "../../services/git/log.ts";

interface CommitListProps {
  /**
   * Their number is compared with limit: at a limit of 300, 300 commits bring the closing line and
   * 299 don't. Without a limit the default is infinity, so that line never appears.
   */
  commits: readonly CommitLogEntry[];
  selected: string | undefined;
  /** More are not read. */
  limit?: number;
  onSelect(commit: CommitLogEntry): void;
}

/** Newest first, as git orders them. */
export const CommitList = ({
  commits,
  selected,
  limit = Number.POSITIVE_INFINITY,
  onSelect,
}: CommitListProps) => (
  <ol className="history-list" aria-label="Commits">
    {commits.map((commit) => (
      <li key={commit.sha}>
        <button
          type="button"
          className="history-row"
          aria-current={commit.sha === selected ? "true" : undefined}
          onClick={() => onSelect(commit)}
        >
          <span className="history-subject">{commit.subject}</span>
          {commit.refs && <span className="history-refs">{commit.refs}</span>}
          <small>
            {commit.author} · {commit.relative} · {commit.shortSha}
          </small>
        </button>
      </li>
    ))}
    {commits.length >= limit && (
      <li className="history-end">
        These are the newest {limit} commits. <code>git log</code> in a terminal shows the others.
      </li>
    )}
  </ol>
);
