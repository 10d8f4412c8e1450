/** Changes to pull requests. Each answers what `gh` said. */

import { readGithubRefusal } from "../../lib/githubRefusal.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { repeatedFlag, sendByGh } from "./ghJson.ts";
import type { PullRequestDetail } from "./pullRequests.ts";
import { getHomeRemote } from "./remotes.ts";
import { type GitActionResult, runAction, runGh } from "./run.ts";
import { unlessWaiting } from "./waiting.ts";

export type MergeMethod = "merge" | "rebase" | "squash";

const mergeFlag = (method?: string): string =>
  method === "merge" || method === "rebase" ? `--${method}` : "--squash";

const NOT_MERGED: Record<string, string> = {
  OPEN: "GitHub has taken it up, and merges it when its turn comes and its checks pass.",
};
const UNKNOWN = "GitHub has taken it up, but doesn't say at the moment whether it is merged already.";

/**
 * Only as it was looked at: GitHub refuses when its branch has got another commit since. The output tells when it isn't
 * merged yet.
 */
export const mergePullRequest = async (
  { number, headCommit }: Pick<PullRequestDetail, "number" | "headCommit">,
  method?: MergeMethod,
  root?: string,
): Promise<GitActionResult> => {
  const seen = headCommit && ` --match-head-commit ${quoteShellArg(headCommit)}`;
  const result = await runGh(`pr merge ${number} ${mergeFlag(method)}${seen}`, root);
  const mayBeMerged = result.ok || readGithubRefusal({ status: 0, text: result.output }).kind === "busy";
  if (!mayBeMerged) return result;
  const { output: state } = await runGh(`pr view ${number} --json state --jq .state`, root);
  if (!result.ok && state.trim() !== "MERGED") return result;
  return { ok: true, output: state.trim() === "MERGED" ? "" : (NOT_MERGED[state.trim()] ?? UNKNOWN) };
};
const AUTO_MERGE =
  "mutation($pull: ID!, $method: PullRequestMergeMethod!) { enablePullRequestAutoMerge(input: {pullRequestId: $pull, mergeMethod: $method}) { clientMutationId } }";
const AWAITS_NOTHING = /in (?:clean|unstable|has_hooks) status/i;

/**
 * Merges as soon as the required checks and reviews allow it. The "--auto" of `gh pr merge` merges at once where none is
 * required, also while others still run or have failed. `pull`: its number or address.
 */
export async function enableAutoMerge(
  pull: number | string,
  method: MergeMethod = "squash",
  root?: string,
): Promise<GitActionResult> {
  const found = await runGh(`pr view ${quoteShellArg(String(pull))} --json id --jq .id`, root);
  if (!found.ok) return found;
  const fields = { query: AUTO_MERGE, pull: found.output.trim(), method: method.toUpperCase() };
  const flags = Object.entries(fields).map(([name, value]) => `-f ${name}=${quoteShellArg(value)}`);
  const result = await sendByGh(`graphql ${flags.join(" ")}`, root);
  if (result.ok || !AWAITS_NOTHING.test(result.output)) return result;
  return {
    ok: false,
    output:
      "No required check or review is open, so GitHub has nothing to wait for. Merge it yourself when it is ready.",
  };
}
export const disableAutoMerge = (number: number, root?: string): Promise<GitActionResult> =>
  runGh(`pr merge ${number} --disable-auto`, root);
export const closePullRequest = (number: number, root?: string): Promise<GitActionResult> =>
  runGh(`pr close ${number}`, root);
export const markPullRequestReady = (number: number, root?: string): Promise<GitActionResult> =>
  runGh(`pr ready ${number}`, root);

/** `gh pr edit` reads this as well. GitHub has given it up, so that many versions of `gh` then change nothing. */
const FORMER_FIELD = /projectCards/;

/** `instead`: what does the same without it. To GitHub a pull request is an issue, too. */
async function edit(
  number: number,
  flags: string,
  root?: string,
  instead = () => runGh(`issue edit ${number}${flags}`, root),
): Promise<GitActionResult> {
  const result = await runGh(`pr edit ${number}${flags}`, root);
  return !result.ok && FORMER_FIELD.test(result.output) ? instead() : result;
}

const addTo = (flag: string) => async (number: number, names: string[], root?: string) => {
  const flags = repeatedFlag(flag, names);
  return flags ? edit(number, flags, root) : { ok: true, output: "" };
};
export const addPullRequestLabels = addTo("--add-label");
export const addPullRequestAssignees = addTo("--add-assignee");

/** A team is named with its organization. */
export async function addPullRequestReviewers(
  number: number,
  names: string[],
  root?: string,
): Promise<GitActionResult> {
  const wanted = names.map((name) => name.trim()).filter(Boolean);
  if (wanted.length === 0) return { ok: true, output: "" };
  const fields = wanted.map((name) => {
    const [, team] = name.split("/");
    return team ? `team_reviewers[]=${team}` : `reviewers[]=${name}`;
  });
  // Issues have none.
  const request = `repos/{owner}/{repo}/pulls/${number}/requested_reviewers${repeatedFlag("-f", fields)}`;
  const instead = () => sendByGh(request, root);
  return edit(number, repeatedFlag("--add-reviewer", wanted), root, instead);
}

export const setPullRequestMilestone = (
  number: number,
  title: string,
  root?: string,
): Promise<GitActionResult> => edit(number, ` --milestone ${quoteShellArg(title)}`, root);

/** Falls back to GitHub's own ref of the pull request, which exists for every fork too. */
export const checkoutPullRequest = (number: number, root?: string): Promise<GitActionResult> =>
  unlessWaiting(root, async () => {
    const byGh = await runGh(`pr checkout ${number}`, root);
    if (byGh.ok) return byGh;
    const from = quoteShellArg(await getHomeRemote(root));
    const fetchRef = `git fetch -- ${from} pull/${number}/head:pr-${number} 2>&1`;
    const byGit = await runAction(`${fetchRef} && git checkout pr-${number} 2>&1`, root, {
      reachesRemotes: true,
    });
    return { ok: byGit.ok, output: byGh.output + byGit.output };
  });
