import { useEffect, useState } from "react";
import { getSelectedRepo, selectRepo } from "../../services/repos/index.ts";
import { type RepositoryProps, useRepositoryState } from "../repository/useRepository.ts";
import { PullRequestsView } from "./PullRequestsView.tsx";

/** The view reads the selected repository: this one becomes it. */
export function RepositoryPullRequests({ repository, onClose }: RepositoryProps & { onClose(): void }) {
  const { pullRequest } = useRepositoryState(repository);
  const [number] = useState(pullRequest.exists ? pullRequest.number : undefined);
  const [isReady, setReady] = useState(false);
  useEffect(() => {
    if (getSelectedRepo() !== repository.root) selectRepo(repository.root);
    setReady(true);
  }, [repository]);
  if (!isReady) return null;
  return (
    <PullRequestsView
      number={number}
      onClose={() => {
        onClose();
        void repository.refresh();
        void repository.refreshPullRequest();
      }}
    />
  );
}
