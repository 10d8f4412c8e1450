import { listAssignees } from "../../services/git/assignees.ts";
import { getBaseBranch, listLocalBranches } from "../../services/git/branches.ts";
import { getHostedRepository, isHostedClone } from "../../services/git/hostedRepository.ts";
import { listLabels, listMilestones } from "../../services/git/issues.ts";
import { getPullRequestTemplate } from "../../services/git/pullRequests.ts";
import { listCoreBranches } from "../../services/hostedGit/client.ts";

/** What the form of a new pull request offers. */
export interface PullRequestChoices {
  branches: string[];
  logins: string[];
  labels: string[];
  milestones: string[];
  template: string;
  /** The repository's own, where it is known. */
  base?: string;
  /** It is on the hosted git service, which knows no reviewers, labels and the like. */
  isHosted?: boolean;
}

/** What can't be listed, as without a GitHub login, is empty. */
export async function loadPullRequestChoices(root?: string): Promise<PullRequestChoices> {
  if (await isHostedClone(root)) return loadHostedChoices(root);
  const none = () => [];
  const [branches, logins, labels, milestones, template, base] = await Promise.all([
    listLocalBranches(root).catch(none),
    listAssignees(root).catch(none),
    listLabels(root).catch(none),
    listMilestones(root).catch(none),
    getPullRequestTemplate(root).catch(() => ""),
    getBaseBranch(root).catch(() => undefined),
  ]);
  return {
    ...(base && { base }),
    branches: [...new Set([...(base ? [base] : []), ...branches])],
    logins,
    labels: labels.map(({ name }) => name),
    milestones: milestones.map(({ title }) => title),
    template,
  };
}

async function loadHostedChoices(root?: string): Promise<PullRequestChoices> {
  const none = { logins: [], labels: [], milestones: [], isHosted: true };
  const template = await getPullRequestTemplate(root).catch(() => "");
  try {
    const { id, default_branch } = await getHostedRepository(root);
    const branches = (await listCoreBranches(id)).map(({ name }) => name);
    return { ...none, branches, template, base: default_branch };
  } catch {
    // Creating the pull request tells why.
    const base = await getBaseBranch(root).catch(() => undefined);
    const branches = await listLocalBranches(root).catch(() => []);
    return { ...none, branches, template, ...(base && { base }) };
  }
}
