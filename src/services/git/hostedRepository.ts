/** A clone of a repository that the hosted git service holds: its pull requests are there, and no other program's. */
import type { CorePullRequest, CoreRepository } from "../../lib/hostedGit/records.ts";
import { controlPlaneBase } from "../controlPlane/client.ts";
import { listCorePulls, listCoreRepos } from "../hostedGit/client.ts";
import type { PullRequest } from "./pullRequests.ts";
import { getPushUrl } from "./remotes.ts";
import { hostedRepoName } from "./remoteUrls.ts";
import { readGit } from "./run.ts";

export const isHostedClone = async (root?: string): Promise<boolean> =>
  hostedRepoName(await getPushUrl(root)) !== undefined;

/** Throws when the user can't reach it. */
export async function getHostedRepository(root?: string): Promise<CoreRepository> {
  const origin = await getPushUrl(root);
  const slug = hostedRepoName(origin);
  const found = (await listCoreRepos(true)).find(
    (repository) => repository.slug === slug && origin.includes(`${repository.tenant_id}/`),
  );
  if (!found) throw new Error(`Your workspace has no repository named ${slug ?? origin}.`);
  return found;
}

/** `openExternalUrl` shows it in this window. */
export const hostedPullUrl = ({ id }: CoreRepository, pull: number): string =>
  `${controlPlaneBase()}/core/${id}/pulls/${pull}`;

/** The open pull request of a branch, or the one that ended with its last commit. */
export async function findHostedPull(branch: string, root?: string): Promise<PullRequest | null> {
  const repository = await getHostedRepository(root);
  const [all, head] = await Promise.all([
    listCorePulls(repository.id, "all"),
    readGit("rev-parse HEAD", root),
  ]);
  const pulls = all.filter(({ source_branch }) => source_branch === branch);
  const pull =
    pulls.find(({ state }) => state === "open") ??
    pulls.find(({ source_commit }) => source_commit === head?.trim());
  return pull ? toPullRequest(pull, hostedPullUrl(repository, pull.number)) : null;
}

const toPullRequest = (pull: CorePullRequest, url: string): PullRequest => ({
  exists: true,
  number: pull.number,
  state: pull.state.toUpperCase(),
  title: pull.title,
  url,
  mergeable: pull.mergeable === false ? "CONFLICTING" : "MERGEABLE",
  reviewDecision: "",
  isDraft: false,
  additions: pull.additions,
  deletions: pull.deletions,
  changedFiles: pull.changed_files,
  author: "",
  headRef: pull.source_branch,
  baseRef: pull.target_branch,
});
