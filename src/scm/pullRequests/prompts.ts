/** Requests to the agent about a pull request, which the user can change before sending them. */
import type { PullRequestDetail } from "../../services/git/pullRequests.ts";

/**
 * The user sees `label` on a button; `prompt` is the text meant for the agent.
 */
interface PromptPill {
  label: string;
  prompt: string;
}

/**
 * The first and the last suggestion are there for any pull request. The one on checks stands
 * between them only if a check has failed, since its prompt would otherwise name none.
 */
export function promptPills({ number, title, checks }: PullRequestDetail): PromptPill[] {
  const name = `pull request #${number} (“${title}”)`;
  // Without `checks` the list is empty, just as if none had failed.
  const failed = checks?.filter(({ conclusion }) => conclusion === "FAILURE") ?? [];
  // These go into the prompt by name: “test” and “lint” become “test, lint”.
  const failing = failed.map((check) => check.name);
  return [
    {
      label: "Fix review comments",
      prompt: `Address the open review comments on ${name}. Make each requested change on the pull request's branch and run the relevant tests. Where you disagree with a comment, reply to it instead of changing the code.`,
    },
    ...(failing.length > 0
      ? [
          {
            label: "Fix failing checks",
            prompt: `These checks of ${name} fail: ${failing.join(", ")}. Read the failing logs, find the root cause and fix it on the pull request's branch. If the cause is flaky infrastructure, say so and change nothing.`,
          },
        ]
      : []),
    {
      label: "Explain this PR",
      prompt: `Explain what ${name} changes and why, what its riskiest parts are, and what a reviewer should check first.`,
    },
  ];
}
