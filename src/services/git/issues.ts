/** Issues, labels and milestones through the user's own `gh` login. */

import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { askGhJson, askGhPages, firstWebAddress, repeatedFlag, sendByGh } from "./ghJson.ts";
import { askGhList, MOST_LISTED } from "./pullRequests.ts";
import { type GitActionResult, runGh } from "./run.ts";

export interface IssueSummary {
  number: number;
  title: string;
  state: string;
  author: string;
  url: string;
  updatedAt: string;
  labels: string[];
}
export interface IssueComment {
  id: number;
  author: string;
  body: string;
  createdAt: string;
}
export interface RepoLabel {
  name: string;
  /** Six hexadecimal digits. */
  color: string;
  description?: string;
}
export interface RepoMilestone {
  number: number;
  title: string;
}

/**
 * An issue as gh prints it: author and labels are still objects, which listIssues flattens to a
 * login and names.
 */
interface GhIssue extends Omit<IssueSummary, "author" | "labels"> {
  author?: { login?: string };
  labels?: { name?: string }[];
}
interface RestComment {
  id: number;
  user?: { login?: string } | null;
  body: string;
  created_at: string;
}

/**
 * gh fills in {owner} and {repo} itself, from the GH_REPO that ghLine sets. The path also goes
 * unquoted into sendByGh's line, where the shell leaves braces without a comma as they are.
 */
const commentsPath = (number: number) => `repos/{owner}/{repo}/issues/${number}/comments`;

/** For completing "#" while somebody types. */
export const listOpenIssues = (root?: string): Promise<IssueSummary[]> => listIssues("open", root, "", 100);

export async function listIssues(
  state = "open",
  root?: string,
  search = "",
  limit = MOST_LISTED,
): Promise<IssueSummary[]> {
  // These have to match the keys of GhIssue: a field added there must be asked for here too.
  const fields = "number,title,state,author,url,updatedAt,labels";
  const found = await askGhList<GhIssue>("issue", { state, search, fields, limit }, root);
  // A missing author becomes "". Labels without a name drop out, as flatMap spreads the empty
  // array: [{ name: "bug" }, {}] gives ["bug"].
  return found.map(({ author, labels, ...issue }) => ({
    ...issue,
    author: author?.login ?? "",
    labels: (labels ?? []).flatMap(({ name }) => name || []),
  }));
}

export async function createIssue(
  title: string,
  body: string,
  root?: string,
  options: { assignees?: string[]; labels?: string[]; milestone?: string } = {},
): Promise<GitActionResult & { url?: string }> {
  // repeatedFlag skips blank names, so a milestone left out adds no flag, and labels ["a", " "]
  // give only " --label 'a'".
  const flags = [
    repeatedFlag("--assignee", options.assignees),
    repeatedFlag("--label", options.labels),
    repeatedFlag("--milestone", [options.milestone ?? ""]),
  ].join("");
  const text = `--title ${quoteShellArg(title)} --body ${quoteShellArg(body)}`;
  const result = await runGh(`issue create ${text}${flags}`, root);
  // The address is picked out of the text gh prints; url is undefined when that holds none.
  return { ...result, url: firstWebAddress(result.output) };
}

export const closeIssue = (number: number, root?: string): Promise<GitActionResult> =>
  runGh(`issue close ${number}`, root);

export async function listIssueComments(number: number, root?: string): Promise<IssueComment[]> {
  // Rejects when gh fails, so an outage doesn't pass for an issue without comments; an answer that
  // isn't a list gives [].
  const comments = await askGhPages<RestComment>(commentsPath(number), root);
  return comments.map(({ id, user, body, created_at }) => ({
    id,
    author: user?.login ?? "",
    body,
    createdAt: created_at,
  }));
}

export const addIssueComment = (number: number, body: string, root?: string): Promise<GitActionResult> =>
  sendByGh(`${commentsPath(number)} -f body=${quoteShellArg(body)}`, root);

export async function listLabels(root?: string): Promise<RepoLabel[]> {
  // gh would stop at 30 labels by itself; those beyond 200 are left out here.
  const found = await askGhJson<RepoLabel[]>("label list --limit 200 --json name,color,description", root);
  return found.map(({ name, color, description }) => ({
    name,
    color: color ?? "",
    description: description || undefined,
  }));
}

export async function listMilestones(root?: string): Promise<RepoMilestone[]> {
  // GitHub lists only open milestones when no state is asked for. Its records hold much more, of
  // which the number and title are kept.
  const found = await askGhPages<RepoMilestone>("repos/{owner}/{repo}/milestones", root);
  return found.map(({ number, title }) => ({ number, title }));
}
