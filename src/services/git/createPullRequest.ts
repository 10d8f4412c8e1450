/** From the current branch to a pull request, through a fork where the user may not push. */

import { messageOf } from "../../lib/messageOf.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { openCorePull } from "../hostedGit/client.ts";
import { loadSettings } from "../settings/appSettings.ts";
import { firstWebAddress, repeatedFlag } from "./ghJson.ts";
import { getHostedRepository, hostedPullUrl } from "./hostedRepository.ts";
import { pushToFork } from "./publish.ts";
import { enableAutoMerge, type MergeMethod } from "./pullRequestActions.ts";
import { decideFork, type Fork, findUndecidedFork } from "./pullRequestHome.ts";
import { newPullRequestPage } from "./pullRequestPage.ts";
import { getOriginUrl, getPushedName, getPushUrl, pushCurrentBranch, withSshHost } from "./remotes.ts";
import { hostedRepoName, isOnGitHub, remoteRepoPath } from "./remoteUrls.ts";
import { type GitActionResult, runGh } from "./run.ts";

export interface NewPullRequestOptions {
  reviewers?: string[];
  assignees?: string[];
  labels?: string[];
  milestone?: string;
  /** Merge in this way as soon as the checks allow it. */
  autoMerge?: MergeMethod;
  /** Asks the user whether a fork may be made of a repository to which they may not push. Without it, none is. */
  mayFork?(repository: string): Promise<boolean>;
  /** Asks in which of the two the pull request belongs; null when the user wants none. Without it, it's the fork. */
  chooseHome?(fork: Fork): Promise<string | null>;
}
export type PullRequestResult = GitActionResult & {
  url?: string;
  /** The host's page on which the user completes it. */
  page?: string;
  /** What was asked for and didn't happen. */
  missing?: string;
};

/** Not what a fork can't mend either: an archived repository, a missing sign-in, a protected branch. */
export const isPermissionFailure = (output: string): boolean =>
  /permission to \S+ denied|write access to repository not granted/i.test(output);

export async function createPullRequest(
  title: string,
  body: string,
  base = "main",
  draft = false,
  root?: string,
  options: NewPullRequestOptions = {},
): Promise<PullRequestResult> {
  const origin = await withSshHost(await getPushUrl(root), root);
  const fork = options.chooseHome && isOnGitHub(origin) ? await findUndecidedFork(root) : null;
  if (fork) {
    const chosen = await options.chooseHome?.(fork);
    if (!chosen) return { ok: false, output: "No pull request was opened." };
    await decideFork(fork, chosen, root);
  }
  const pushed = await pushForPullRequest(origin, base, root, options.mayFork);
  if (!pushed.ok) return pushed;
  if (hostedRepoName(origin)) return openHostedPull({ title, body, base, branch: pushed.branch }, root);
  const { prDestination } = loadSettings();
  const text = { title, body, base, draft };
  const page = newPullRequestPage(origin, prDestination, pushed.branch, text);
  if (page) return { ...pushed, page };
  const flags = [
    `--title ${quoteShellArg(title)} --body ${quoteShellArg(body)} --base ${quoteShellArg(base)}`,
    pushed.head ? ` --head ${quoteShellArg(pushed.head)}` : "",
    draft ? " --draft" : "",
    repeatedFlag("--reviewer", options.reviewers),
    repeatedFlag("--assignee", options.assignees),
    repeatedFlag("--label", options.labels),
    repeatedFlag("--milestone", [options.milestone ?? ""]),
  ].join("");
  const result = await runGh(`pr create ${flags}`, root);
  const url = firstWebAddress(result.output);
  const [, refused] = result.ok ? [] : (ONLY_OPENED.exec(result.output) ?? []);
  if (!url || !(result.ok || refused)) return { ...result, url };
  const missing = refused ? [`Without all that you chose for it: ${refused.trim()}`] : [];
  if (options.autoMerge) {
    const merging = await enableAutoMerge(url, options.autoMerge, root);
    if (!merging.ok) missing.push(`It won't merge by itself: ${merging.output.trim()}`);
  }
  return {
    ok: true,
    output: result.output,
    url,
    ...(missing.length > 0 && { missing: missing.join(" · ") }),
  };
}

/** Reviewers, labels and the like come after it, and take more rights. */
const ONLY_OPENED = /pull request update failed: (.*)/s;

async function openHostedPull(
  { title, body, base, branch }: { title: string; body: string; base: string; branch: string },
  root?: string,
): Promise<PullRequestResult> {
  try {
    const repository = await getHostedRepository(root);
    const { number } = await openCorePull(repository.id, {
      title,
      body,
      source_branch: branch,
      target_branch: base,
    });
    return { ok: true, output: "", url: hostedPullUrl(repository, number) };
  } catch (error) {
    return { ok: false, output: messageOf(error) };
  }
}

/** Names the branch for GitHub where it isn't pushed to the repository that it comes from. */
async function headInFork(pushUrl: string, branch: string, root?: string): Promise<string | undefined> {
  const home = remoteRepoPath(await getOriginUrl(root));
  const fork = remoteRepoPath(pushUrl);
  return home && fork && home !== fork ? `${fork.split("/")[0]}:${branch}` : undefined;
}

const intoItself = (branch: string) =>
  `A pull request can’t go from “${branch}” into itself, so nothing was pushed. Create a branch for your commits, or choose another base.`;

/** `head` names the branch when it went to a fork. */
async function pushForPullRequest(
  origin: string,
  base: string,
  root?: string,
  mayFork: NewPullRequestOptions["mayFork"] = async () => false,
): Promise<GitActionResult & { branch: string; head?: string }> {
  const branch = await getPushedName(root);
  const head = await headInFork(origin, branch, root);
  if (branch === base && !head) return { ok: false, output: intoItself(base), branch };
  const pushed = await pushCurrentBranch(root);
  // For an origin that isn't on GitHub, a repository there that is called alike is a stranger's.
  const canFork = !pushed.ok && isPermissionFailure(pushed.output) && isOnGitHub(origin);
  if (!canFork || !(await mayFork(remoteRepoPath(origin) ?? origin))) return { ...pushed, branch, head };
  const { headRef, ...result } = await pushToFork(branch, root);
  return { ...result, branch, head: headRef };
}
