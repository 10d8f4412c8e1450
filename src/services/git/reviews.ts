/** Reviews of pull requests and the comments on their lines. */

import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { askGh, askGhPages, sendByGh } from "./ghJson.ts";
import type { GitActionResult } from "./run.ts";

export type ReviewEvent = "APPROVE" | "REQUEST_CHANGES" | "COMMENT";
export interface ReviewComment {
  id: number;
  path: string;
  line: number | null;
  /** The comment was made on a line that has changed since. */
  isOutdated: boolean;
  side: string;
  body: string;
  author: string;
  createdAt: string;
  diffHunk: string;
  /** Id of the comment that this one answers. */
  inReplyTo?: number;
}
export interface PullRequestReview {
  id: number;
  author: string;
  state: string;
  body: string;
  submittedAt: string;
}
export interface NewReviewComment {
  /** In which the line stands there, as the user has seen it. Left out, it is the newest one. */
  commit?: string;
  path: string;
  line: number;
  side?: string;
  body: string;
}

interface RestComment {
  id: number;
  path: string;
  line?: number | null;
  original_line?: number | null;
  side?: string;
  body: string;
  user?: { login?: string } | null;
  created_at: string;
  diff_hunk: string;
  in_reply_to_id?: number;
}
interface RestReview {
  id: number;
  user?: { login?: string } | null;
  state: string;
  body?: string;
  submitted_at?: string;
}

const DEFAULT_SIDE = "RIGHT";
const pullPath = (number: number) => `repos/{owner}/{repo}/pulls/${number}`;

export async function listReviewComments(number: number, root?: string): Promise<ReviewComment[]> {
  const comments = await askGhPages<RestComment>(`${pullPath(number)}/comments`, root);
  return comments.map((comment) => ({
    id: comment.id,
    path: comment.path,
    line: comment.line ?? comment.original_line ?? null,
    isOutdated: comment.line == null && comment.original_line != null,
    side: comment.side ?? DEFAULT_SIDE,
    body: comment.body,
    author: comment.user?.login ?? "",
    createdAt: comment.created_at,
    diffHunk: comment.diff_hunk,
    inReplyTo: comment.in_reply_to_id,
  }));
}

export async function listReviews(number: number, root?: string): Promise<PullRequestReview[]> {
  const reviews = await askGhPages<RestReview>(`${pullPath(number)}/reviews`, root);
  return reviews.map((review) => ({
    id: review.id,
    author: review.user?.login ?? "",
    state: review.state,
    body: review.body ?? "",
    submittedAt: review.submitted_at ?? "",
  }));
}

export async function addReviewComment(
  comment: NewReviewComment & { n: number },
  root?: string,
): Promise<GitActionResult> {
  const { n, body, path, line, side = DEFAULT_SIDE } = comment;
  const commit =
    comment.commit || (await askGh(`pr view ${n} --json headRefOid -q .headRefOid`, root)).trim();
  const fields = { body, commit_id: commit, path, side };
  const flags = Object.entries(fields).map(([name, value]) => `-f ${name}=${quoteShellArg(value)}`);
  return sendByGh(`${pullPath(n)}/comments ${flags.join(" ")} -F line=${line}`, root);
}

export const replyToReviewComment = (
  number: number,
  id: number,
  body: string,
  root?: string,
): Promise<GitActionResult> =>
  sendByGh(`${pullPath(number)}/comments/${id}/replies -f body=${quoteShellArg(body)}`, root);

/** `gh` can't send its standard input once more, to where a renamed repository is now; the page's address tells that. */
const presentPath = (url: string) => `repos${new URL(url).pathname.replace(/\/pull\/(\d+)$/, "/pulls/$1")}`;

export function submitReview(
  review: {
    /** The pull request's page, as GitHub has told it. */
    url: string;
    event: ReviewEvent;
    /** Up to which the user has seen it: others may be there by now. */
    commit?: string;
    body?: string;
    comments?: NewReviewComment[];
  },
  root?: string,
): Promise<GitActionResult> {
  const { url, event, commit, body = "", comments = [] } = review;
  const json = JSON.stringify({
    event,
    commit_id: commit || undefined,
    body,
    comments: comments.map(({ path, line, side = DEFAULT_SIDE, body }) => ({ path, line, side, body })),
  });
  const place = quoteShellArg(`${presentPath(url)}/reviews`);
  return sendByGh(`--method POST ${place} --input -`, root, json);
}
