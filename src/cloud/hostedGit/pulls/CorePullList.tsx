/*
 * Lists the pull requests of one repository by state and opens the form for a new one. The chosen
 * tab is part of the query key, so changing it asks the server for another list. Opening a row is
 * left to the parent through onOpen. A newly made pull request takes the same path, after onAdded
 * has told the parent that the repository has one more.
 */
import { useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { EmptyState } from "../../../app/controls/EmptyState.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { SuiteTabs } from "../../../app/suite/SuiteTabs.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import {
  type CoreBranch,
  type CorePullFilter,
  type CorePullRequest,
  type CoreRepository,
  PULL_STATES,
} from "../../../lib/hostedGit/records.ts";
import { listCorePulls } from "../../../services/hostedGit/client.ts";
import { coreTimeAgo } from "../coreTimeAgo.ts";
import { ChangedLines } from "./ChangedLines.tsx";
import { CoreNewPullForm } from "./CoreNewPullForm.tsx";
import { PullStateIcon } from "./PullStateIcon.tsx";

interface CorePullListProps {
  repository: CoreRepository;
  /**
   * Offered as source and target in the form, and counted to see whether a pull request is
   * possible at all.
   */
  branches: readonly CoreBranch[];
  onOpen(pull: CorePullRequest): void;
  /** A new one was made. */
  onAdded(): void;
}

export function CorePullList({ repository, branches, onOpen, onAdded }: CorePullListProps) {
  // Starts with the open ones each time the list is mounted; the choice isn't kept elsewhere.
  const [filter, setFilter] = useState<CorePullFilter>("open");
  const [isProposing, setProposing] = useState(false);
  // The filter has to be in the key as well as in the request, or the answer for one tab would be
  // taken for another.
  const { data, error } = useCloudQuery(["core-pulls", repository.id, filter], () =>
    listCorePulls(repository.id, filter),
  );
  // The reason why no pull request can be made, or false. Being archived goes first, so an
  // archived repository with one branch shows that text. The same value disables the button and
  // fills its tip.
  const obstacle = repository.archived
    ? "This repository is archived: it takes no pull requests."
    : branches.length < 2 && "A pull request needs a second branch to propose.";
  return (
    <>
      <div className="core-pulls-bar">
        <SuiteTabs
          label="State"
          tabs={PULL_STATES.map((state) => [state, state] as const)}
          value={filter}
          onChange={setFilter}
        />
        <span data-tip={obstacle || undefined}>
          <Button
            variant="primary"
            icon="git-pull-request"
            disabled={Boolean(obstacle)}
            aria-expanded={isProposing}
            onClick={() => setProposing(!isProposing)}
          >
            New pull request
          </Button>
        </span>
      </div>
      {isProposing && (
        <CoreNewPullForm
          repository={repository}
          branches={branches}
          onCancel={() => setProposing(false)}
          onOpened={(pull) => {
            // The parent hears of the addition before it is asked to show the new pull request.
            onAdded();
            onOpen(pull);
          }}
        />
      )}
      <SuiteError text={error} />
      {!data && !error && <p className="suite-hint">Loading pull requests…</p>}
      {data?.length === 0 && (
        <EmptyState
          icon="git-pull-request"
          title={filter === "all" ? "No pull requests." : `No ${filter} pull requests.`}
        />
      )}
      {data && data.length > 0 && (
        <ul className="core-list">
          {data.map((pull) => (
            <li key={pull.id}>
              <PullRow pull={pull} onOpen={() => onOpen(pull)} />
            </li>
          ))}
        </ul>
      )}
    </>
  );
}

/**
 * The spread hands the whole pull request to ChangedLines, which reads only additions and
 * deletions. Renaming either in the record would break this row.
 */
const PullRow = ({ pull, onOpen }: { pull: CorePullRequest; onOpen(): void }) => (
  <button type="button" className="core-row" onClick={onOpen}>
    <PullStateIcon state={pull.state} />
    <span className="core-row-text">
      <span className="core-row-title">
        <strong>{pull.title}</strong>
        <span className="core-row-more">#{pull.number}</span>
      </span>
      <span className="core-row-more">
        {pull.source_branch} → {pull.target_branch} · {coreTimeAgo(pull.created_at)}
      </span>
    </span>
    <ChangedLines {...pull} />
  </button>
);
