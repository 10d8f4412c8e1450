/**
 * Lists the events that can start a cloud automation, with the label and help text to show for
 * each. The ids are what templates and requests refer to, and "as const" keeps them as literal
 * types instead of plain strings. Whether an event comes from GitHub is told by the id's prefix
 * alone.
 */
export const CLOUD_AUTOMATION_TRIGGERS = [
  { id: "schedule", label: "On a schedule", help: "Five-field cron, in UTC." },
  {
    id: "github_issue_comment",
    label: "GitHub: issue comment",
    help: "A comment on an issue (not a pull request).",
  },
  {
    id: "github_pr_comment",
    label: "GitHub: pull request comment",
    help: "A comment in a pull request's conversation.",
  },
  {
    id: "github_pr_review_comment",
    label: "GitHub: PR review comment",
    help: "An inline comment on a pull request's diff. The run commits onto that PR's branch.",
  },
  {
    id: "github_pr_review",
    label: "GitHub: PR review submitted",
    help: "A review is submitted on a pull request.",
  },
  {
    id: "github_review_thread",
    label: "GitHub: review thread resolved/unresolved",
    help: "A review thread on a pull request is marked resolved or unresolved.",
  },
  {
    id: "github_workflow_run",
    label: "GitHub: workflow run completed",
    help: "A GitHub Actions run finishes on any branch. Only failures count unless you say otherwise.",
  },
  {
    id: "github_ci_failure",
    label: "CI failure on an agent's branch",
    help: "A check fails on a branch a Tarnwick agent opened.",
  },
  {
    id: "slack_reaction",
    label: "Slack: emoji reaction",
    help: "Someone reacts to a Slack message with your emoji (needs Tarnwick added to your Slack).",
  },
  {
    id: "slack_mention",
    label: "Slack: @Tarnwick mention",
    help: "Someone mentions @Tarnwick in a channel it was added to. The run works on the repository below and answers in that thread.",
  },
] as const;

/**
 * A new GitHub event needs an id that begins with "github_" to be counted here. The label plays no
 * part: github_ci_failure counts, though its label doesn't name GitHub.
 */
export const isGitHubTrigger = (id: string): boolean => id.startsWith("github_");
