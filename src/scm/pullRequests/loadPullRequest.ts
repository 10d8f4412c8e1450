/*
 * Gathers what the view needs of one pull request into a single object. The six reads start
 * together, and one that rejects makes the whole load reject, so callers never get a half-filled
 * object. Only the diff is processed further, into files.
 */
import { type IssueComment, listIssueComments } from "../../services/git/issues.ts";
import {
  getPullRequest,
  getPullRequestDiff,
  listPullRequestCommits,
  type PullRequestCommit,
  type PullRequestDetail,
} from "../../services/git/pullRequests.ts";
import {
  listReviewComments,
  listReviews,
  type PullRequestReview,
  type ReviewComment,
} from "../../services/git/reviews.ts";
import { type DiffFile, parseUnifiedDiff } from "../../services/git/unifiedDiff.ts";

/** All that the view shows of one pull request. */
export interface LoadedPullRequest {
  /** Of the repository. */
  root: string;
  /**
   * Its `headCommit` is the commit that `useReview` submits a review for.
   */
  detail: PullRequestDetail;
  files: DiffFile[];
  /**
   * Remarks on lines of the diff. Those on the pull request as a whole are in `conversation`.
   */
  reviewComments: ReviewComment[];
  reviews: PullRequestReview[];
  conversation: IssueComment[];
  commits: PullRequestCommit[];
}

export async function loadPullRequest(number: number, root: string): Promise<LoadedPullRequest> {
  const [detail, diff, reviewComments, reviews, conversation, commits] = await Promise.all([
    getPullRequest(number, root),
    getPullRequestDiff(number, root),
    listReviewComments(number, root),
    listReviews(number, root),
    listIssueComments(number, root),
    listPullRequestCommits(number, root),
  ]);
  return { root, detail, files: parseUnifiedDiff(diff), reviewComments, reviews, conversation, commits };
}
