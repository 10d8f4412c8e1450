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
  detail: PullRequestDetail;
  files: DiffFile[];
  reviewComments: ReviewComment[];
  reviews: PullRequestReview[];
  conversation: IssueComment[];
  commits: PullRequestCommit[];
}

export async function loadPullRequest(number: number): Promise<LoadedPullRequest | null> {
  const [detail, diff, reviewComments, reviews, conversation, commits] = await Promise.all([
    getPullRequest(number),
    getPullRequestDiff(number),
    listReviewComments(number),
    listReviews(number),
    listIssueComments(number),
    listPullRequestCommits(number),
  ]);
  return detail && { detail, files: parseUnifiedDiff(diff), reviewComments, reviews, conversation, commits };
}
