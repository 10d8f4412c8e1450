import { useState } from "react";
import { type RepositoryProps, useRepositoryState } from "../repository/useRepository.ts";
import { PullRequestsView } from "./PullRequestsView.tsx";

/** Begins with the pull request of the branch, if it has one. */
export function RepositoryPullRequests({ repository, onClose }: RepositoryProps & { onClose(): void }) {
  const { pullRequest } = useRepositoryState(repository);
  const [number] = useState(pullRequest.exists ? pullRequest.number : undefined);
  return (
    <PullRequestsView
      root={repository.root}
      number={number}
      onClose={() => {
        onClose();
        void repository.refresh();
        void repository.refreshPullRequest();
      }}
    />
  );
}
