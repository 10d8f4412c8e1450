import { listAssignees } from "../../services/git/assignees.ts";
import { getBaseBranch, listLocalBranches } from "../../services/git/branches.ts";
import { getHostedRepository, isHostedClone } from "../../services/git/hostedRepository.ts";
import { listLabels, listMilestones } from "../../services/git/issues.ts";
import { getPullRequestTemplate } from "../../services/git/pullRequests.ts";
import { listCoreBranches } from "../../services/hostedGit/client.ts";

/** What the form of a new pull request needs from the start. */
export interface PullRequestPlan {
  branches: string[];
  template: string;
  /** The repository's own, where it is known. */
  base?: string;
  /** It is on the hosted git service, which knows no reviewers, labels and the like. */
  isHosted: boolean;
}

/** What it suggests. */
export interface PullRequestNames {
  logins: string[];
  labels: string[];
  milestones: string[];
}

const none = () => [];

export async function loadPullRequestPlan(root?: string): Promise<PullRequestPlan> {
  const isHosted = await isHostedClone(root);
  const template = await getPullRequestTemplate(root).catch(() => "");
  const hosted = isHosted && (await readHostedBranches(root).catch(() => null));
  // Where the service doesn't answer, creating the pull request tells why.
  return { template, isHosted, ...(hosted || (await readBranches(root))) };
}

async function readHostedBranches(root?: string) {
  const { id, default_branch } = await getHostedRepository(root);
  return { branches: (await listCoreBranches(id)).map(({ name }) => name), base: default_branch };
}

async function readBranches(root?: string) {
  const [branches, base] = await Promise.all([
    listLocalBranches(root).catch(none),
    getBaseBranch(root).catch(() => undefined),
  ]);
  return base ? { branches: [...new Set([base, ...branches])], base } : { branches };
}

/** What can't be listed, as without a GitHub login, is empty. */
export async function loadPullRequestNames(root?: string): Promise<PullRequestNames> {
  const [logins, labels, milestones] = await Promise.all([
    listAssignees(root).catch(none),
    listLabels(root).catch(none),
    listMilestones(root).catch(none),
  ]);
  return {
    logins,
    labels: labels.map(({ name }) => name),
    milestones: milestones.map(({ title }) => title),
  };
}
