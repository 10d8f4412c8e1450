/*
 * Draws a button with the number, state and open questions of the branch's pull request, read from
 * the repository's shared state, and opens RepositoryPullRequests on a click. It draws nothing
 * while that state knows of no pull request.
 */
import { useState } from "react";
import { Icon } from "../../app/icons/Icon.tsx";
import { RepositoryPullRequests } from "../pullRequests/RepositoryPullRequests.tsx";
import { inWords } from "../pullRequests/reviews.ts";
import { type RepositoryProps, useRepositoryState } from "../repository/useRepository.ts";

/** The pull request of the branch, if it has one. */
export function PullRequestBanner({ repository }: RepositoryProps) {
  const { pullRequest } = useRepositoryState(repository);
  const [open, setOpen] = useState(false);
  if (!pullRequest.exists) return null;
  const { number, state, title, isDraft, reviewDecision, mergeable } = pullRequest;
  // Conditions that don't hold leave a falsy entry, which is filtered out before the join: an open
  // draft with conflicts and no review decision reads “open · draft · conflicts”.
  const facts = [
    state.toLowerCase(),
    isDraft && "draft",
    reviewDecision && inWords(reviewDecision),
    mergeable === "CONFLICTING" && "conflicts",
  ];
  return (
    <>
      <button
        type="button"
        className={`scm-pr is-${state.toLowerCase()}`}
        data-tip={`Review ${title || "this PR"}`}
        onClick={() => setOpen(true)}
      >
        <Icon name="git-pull-request" size={14} />
        <strong>#{number}</strong>
        <span>{facts.filter(Boolean).join(" · ")}</span>
      </button>
      {open && <RepositoryPullRequests repository={repository} onClose={() => setOpen(false)} />}
    </>
  );
}
