/** What happens in a repository at GitHub, in the same form whether GitHub sends it or is asked for it. */
import { z } from "zod";
import type { Trigger } from "../records.ts";

export interface GithubEvent {
  triggers: Trigger[];
  key: string;
  /** Who did it; they must be allowed to write. Null: what happened shows that they are. */
  login: string | null;
  /** Of an issue or a pull request. */
  number: number | null;
  /** Null: not told. */
  branch: string | null;
  title: string;
  text: string;
  /** When it was written. */
  saidAt?: string | undefined;
  /** That was submitted, or that has brought a comment on a line, with others. */
  review?: number | undefined;
  /** Of a workflow run. */
  conclusion?: string;
  /** Of a workflow. */
  workflowRun?: number;
  /** That it ran for. */
  commit?: string | undefined;
  url: string;
}

const person = z.object({ login: z.string(), type: z.string().optional() });
const said = z.object({
  id: z.number(),
  body: z.string().nullish(),
  html_url: z.string().default(""),
  user: person.nullish(),
  created_at: z.string().optional(),
});
export const lineComment = said.extend({
  path: z.string().nullish(),
  diff_hunk: z.string().nullish(),
  pull_request_review_id: z.number().nullish(),
});
const pull = z.object({
  number: z.number(),
  title: z.string().default(""),
  body: z.string().nullish(),
  html_url: z.string().default(""),
  head: z.object({ ref: z.string() }).optional(),
});
const workflowRun = z.object({
  id: z.number(),
  run_attempt: z.number().default(1),
  name: z.string().nullish(),
  event: z.string().default(""),
  conclusion: z.string().nullish(),
  head_branch: z.string().nullish(),
  head_sha: z.string().optional(),
  html_url: z.string().default(""),
  head_repository: z.object({ full_name: z.string() }).nullish(),
});

/** An event's payload, the same in GitHub's calls and in its later lists. */
export const githubPayload = z.looseObject({
  action: z.string().optional(),
  sender: person.optional(),
  repository: z.object({ id: z.number().optional(), full_name: z.string() }).optional(),
  installation: z.object({ id: z.number() }).optional(),
  issue: z
    .object({ number: z.number(), title: z.string().default(""), pull_request: z.unknown().optional() })
    .optional(),
  comment: lineComment.optional(),
  review: said.extend({ state: z.string().optional() }).optional(),
  thread: z.object({ comments: z.array(said).default([]) }).optional(),
  pull_request: pull.optional(),
  workflow_run: workflowRun.optional(),
});
export type GithubPayload = z.output<typeof githubPayload>;

/** Names in the list of events → names in the requests that GitHub sends. */
const LISTED: Record<string, string> = {
  IssueCommentEvent: "issue_comment",
  PullRequestEvent: "pull_request",
  PullRequestReviewEvent: "pull_request_review",
  PullRequestReviewCommentEvent: "pull_request_review_comment",
  PullRequestReviewThreadEvent: "pull_request_review_thread",
};
export const kindOfListed = (type: string): string | undefined => LISTED[type];

/** Of these, whoever set them going may write to the repository. */
const TRUSTED_CAUSES = ["push", "pull_request", "schedule", "workflow_dispatch", "merge_group", "release"];
const FAILED = ["failure", "timed_out", "startup_failure"];

const HUNK_LINES = 12;

/** With its place, which is the end of what GitHub quotes: for a new file, that is all before it. */
export const withPlace = ({ body, path, diff_hunk }: z.output<typeof lineComment>): string =>
  [body, [path, diff_hunk?.split("\n").slice(-HUNK_LINES).join("\n")].filter(Boolean).join("\n")]
    .filter(Boolean)
    .join("\n\n");

/** Null for what no automation waits for. `id`: of a thread's change, which has none of its own. */
export function readGithubEvent(
  kind: string,
  repository: string,
  payload: GithubPayload,
  id: string,
): GithubEvent | null {
  const { action = "", comment, review, issue, thread, pull_request: pull, workflow_run: run } = payload;
  const about = (entry: z.output<typeof said> | undefined, trigger: Trigger, what: string) =>
    entry && {
      triggers: [trigger],
      key: `${trigger} ${entry.id}`,
      login: payload.sender?.login ?? entry.user?.login ?? "",
      number: pull?.number ?? issue?.number ?? null,
      branch: pull?.head?.ref ?? null,
      title: `${what} “${pull?.title ?? issue?.title ?? ""}”`,
      text: entry.body ?? "",
      saidAt: entry.created_at,
      url: entry.html_url,
    };
  if (kind === "issue_comment" && action === "created") {
    const isPull = Boolean(issue?.pull_request);
    const what = isPull ? "Comment on the pull request" : "Comment on the issue";
    return about(comment, isPull ? "github_pr_comment" : "github_issue_comment", what) ?? null;
  }
  if (kind === "pull_request_review_comment" && action === "created") {
    const found = about(comment, "github_pr_review_comment", "Review comment on the pull request");
    const review = comment?.pull_request_review_id ?? undefined;
    return found && comment ? { ...found, text: withPlace(comment), review } : null;
  }
  if (kind === "pull_request_review" && ["submitted", "created"].includes(action)) {
    const found = about(review, "github_pr_review", "Review of the pull request");
    const text = [review?.state, found?.text].filter(Boolean).join("\n\n");
    return found ? { ...found, text, review: review?.id } : null;
  }
  if (kind === "pull_request_review_thread" && ["resolved", "unresolved"].includes(action)) {
    const found = about(thread?.comments[0], "github_review_thread", `Thread ${action} in the pull request`);
    const text = thread?.comments.map(({ body }) => body).join("\n\n") ?? "";
    return found ? { ...found, key: `thread ${id}`, text, login: payload.sender?.login ?? "" } : null;
  }
  if (kind === "pull_request" && action === "opened" && pull) {
    const opened = { id: pull.number, body: pull.body, html_url: pull.html_url };
    return about(opened, "github_pr_opened", "New pull request") ?? null;
  }
  if (kind === "workflow_run" && action === "completed" && run) {
    // The logs of a stranger's fork hold what the stranger wants them to.
    const isOwn = run.head_repository?.full_name.toLowerCase() === repository.toLowerCase();
    if (!isOwn || !TRUSTED_CAUSES.includes(run.event)) return null;
    const conclusion = run.conclusion ?? "";
    return {
      triggers: FAILED.includes(conclusion)
        ? ["github_workflow_run", "github_ci_failure"]
        : ["github_workflow_run"],
      key: `workflow ${run.id} ${run.run_attempt}`,
      login: null,
      number: null,
      branch: run.head_branch ?? null,
      title: `Workflow “${run.name ?? ""}” on ${run.head_branch ?? "no branch"}`,
      text: `It ended with: ${conclusion}`,
      conclusion: FAILED.includes(conclusion) ? "failure" : conclusion,
      workflowRun: run.id,
      commit: run.head_sha,
      url: run.html_url,
    };
  }
  return null;
}
