/*
 * Decides where the pull requests of a repository are shown. An effect looks at the clone once it
 * is mounted: a hosted clone leads to a target inside the app, another one to an external page if
 * its origin and the settings yield one, and the component then closes itself. PullRequestsView is
 * rendered only where there is no such page. A failure on the way becomes a note on the repository
 * and closes too.
 */
import { useEffect, useState } from "react";
import { useLatest } from "../../app/popup/dismiss.ts";
import { failureNote } from "../../app/work/failureNote.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { getHostedRepository, isHostedClone } from "../../services/git/hostedRepository.ts";
import { pullRequestsPage } from "../../services/git/pullRequestPage.ts";
import { getOriginUrl, withSshHost } from "../../services/git/remotes.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import { loadSettings } from "../../services/settings/appSettings.ts";
import { openInside, openTarget } from "../../services/targets.ts";
import { type RepositoryProps, useRepositoryState } from "../repository/useRepository.ts";
import { PullRequestsView } from "./PullRequestsView.tsx";

/** Begins with the pull request of the branch, if it has one. The hosted service and other hosts have their own pages. */
export function RepositoryPullRequests({ repository, onClose }: RepositoryProps & { onClose(): void }) {
  const { pullRequest } = useRepositoryState(repository);
  // Kept as it was on mounting. The effect depends on it, so a refreshed state would otherwise run
  // it again and open a second page.
  const [shown] = useState(pullRequest);
  const [isShown, setShown] = useState(false);
  // Lets the effect call the newest `onClose` without running again when the parent passes another
  // function.
  const close = useLatest(onClose);
  useEffect(() => {
    const { root } = repository;
    const look = async () => {
      if (await isHostedClone(root)) {
        // The repository itself is opened where the branch has no pull request or `openInside`
        // answers false.
        if (!shown.exists || !openInside(shown.url))
          openTarget({ module: "core", kind: "repository", id: (await getHostedRepository(root)).id });
      } else {
        const origin = await withSshHost(await getOriginUrl(root), root);
        const page = pullRequestsPage(origin, loadSettings().prDestination);
        // Leaves before `close`, so the component stays and renders the view.
        if (!page) return setShown(true);
        await openExternalUrl(page);
      }
      close.current();
    };
    look().catch((error: unknown) => {
      repository.setNote(failureNote(messageOf(error)));
      close.current();
    });
  }, [repository, shown, close]);
  if (!isShown) return null;
  return (
    <PullRequestsView
      root={repository.root}
      number={shown.exists ? shown.number : undefined}
      onClose={() => {
        onClose();
        // Work in the view can create a branch or change the pull request. Closing doesn't wait
        // for these reads.
        void repository.refresh();
        void repository.refreshPullRequest();
      }}
    />
  );
}
