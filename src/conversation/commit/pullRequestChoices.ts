import { listAssignees } from "../../services/git/assignees.ts";
import { listLocalBranches } from "../../services/git/branches.ts";
import { listLabels, listMilestones } from "../../services/git/issues.ts";
import { getPullRequestTemplate } from "../../services/git/pullRequests.ts";

/** What the form of a new pull request offers. */
export interface PullRequestChoices {
  branches: string[];
  logins: string[];
  labels: string[];
  milestones: string[];
  template: string;
}

/** What can't be listed, as without a GitHub login, is empty. */
export async function loadPullRequestChoices(root?: string): Promise<PullRequestChoices> {
  const none = () => [];
  const [branches, logins, labels, milestones, template] = await Promise.all([
    listLocalBranches(root).catch(none),
    listAssignees(root).catch(none),
    listLabels(root).catch(none),
    listMilestones(root).catch(none),
    getPullRequestTemplate(root).catch(() => ""),
  ]);
  return {
    branches,
    logins,
    labels: labels.map(({ name }) => name),
    milestones: milestones.map(({ title }) => title),
    template,
  };
}

export const chooseBaseBranch = (branches: string[]): string | undefined =>
  ["main", "master"].find((name) => branches.includes(name)) ?? branches[0];
