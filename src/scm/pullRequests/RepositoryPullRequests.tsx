import { useEffect, useState } from "react";
import { useLatest } from "../../app/popup/dismiss.ts";
import { failureNote } from "../../app/work/failureNote.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { getHostedRepository, isHostedClone } from "../../services/git/hostedRepository.ts";
import { openInside, openTarget } from "../../services/targets.ts";
import { type RepositoryProps, useRepositoryState } from "../repository/useRepository.ts";
import { PullRequestsView } from "./PullRequestsView.tsx";

/** Begins with the pull request of the branch, if it has one. Those of the hosted service have their own page. */
export function RepositoryPullRequests({ repository, onClose }: RepositoryProps & { onClose(): void }) {
  const { pullRequest } = useRepositoryState(repository);
  const [shown] = useState(pullRequest);
  const [isHosted, setHosted] = useState<boolean | null>(null);
  const close = useLatest(onClose);
  useEffect(() => {
    const { root } = repository;
    const look = async () => {
      if (!(await isHostedClone(root))) return setHosted(false);
      if (!shown.exists || !openInside(shown.url))
        openTarget({ module: "core", kind: "repository", id: (await getHostedRepository(root)).id });
      close.current();
    };
    look().catch((error: unknown) => {
      repository.setNote(failureNote(messageOf(error)));
      close.current();
    });
  }, [repository, shown, close]);
  if (isHosted !== false) return null;
  return (
    <PullRequestsView
      root={repository.root}
      number={shown.exists ? shown.number : undefined}
      onClose={() => {
        onClose();
        void repository.refresh();
        void repository.refreshPullRequest();
      }}
    />
  );
}
