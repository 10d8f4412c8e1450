/** Pull requests as the user's own `gh` login sees them. */

import { readGithubRefusal } from "../../lib/githubRefusal.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { getCurrentBranch } from "./branchNames.ts";
import { askGh, askGhJson, askGhPages, findGhJson } from "./ghJson.ts";
import { findHostedPull, isHostedClone } from "./hostedRepository.ts";
import { runQuery } from "./run.ts";

/**
 * The literal `true` in `exists` is what tells the two halves of PullRequestStatus apart: after a
 * test of that one field, the compiler lets a caller read the others.
 */
export interface PullRequest {
  exists: true;
  number: number;
  state: string;
  title: string;
  url: string;
  mergeable: string;
  reviewDecision: string;
  isDraft: boolean;
  additions: number;
  deletions: number;
  changedFiles: number;
  author: string;
  headRef: string;
  baseRef: string;
}
export type PullRequestStatus = PullRequest | { exists: false };

export interface PullRequestSummary {
  number: number;
  title: string;
  state: string;
  isDraft: boolean;
  author: string;
  headRef: string;
  baseRef: string;
  url: string;
  updatedAt: string;
  /**
   * Missing, never empty: listPullRequests turns an empty decision into undefined.
   */
  reviewDecision?: string;
}
export interface PullRequestFile {
  path: string;
  additions: number;
  deletions: number;
  status: string;
}
export interface PullRequestCheck {
  name: string;
  state: string;
  conclusion?: string;
}
export interface PullRequestDetail extends PullRequest {
  /** Where its branch stood when it was read. */
  headCommit: string;
  body: string;
  files: PullRequestFile[];
  /** Null: GitHub doesn't show them to this sign-in. */
  checks: PullRequestCheck[] | null;
}
export interface PullRequestCommit {
  sha: string;
  message: string;
  author: string;
  authoredDate?: string;
}

interface GhUser {
  login?: string;
}
/**
 * The shape of gh's JSON; the four omitted fields are renamed or flattened by toPullRequest. Only
 * the fields that a command names are there at run time: `updatedAt` comes with LIST_FIELDS alone,
 * and `headRefOid`, `body` and `files` only with what getPullRequest asks for.
 */
interface GhPullRequest extends Omit<PullRequest, "exists" | "author" | "headRef" | "baseRef"> {
  author?: GhUser;
  headRefName: string;
  headRefOid?: string;
  baseRefName: string;
  updatedAt: string;
  body?: string;
  files?: (Partial<PullRequestFile> & { path: string })[];
  /**
   * Holds two kinds of entries: check runs bring `name`, `status` and `conclusion`, commit
   * statuses bring `context` and `state`.
   */
  statusCheckRollup?: {
    name?: string;
    context?: string;
    status?: string;
    state?: string;
    conclusion?: string;
  }[];
}
interface RestCommit {
  sha: string;
  author?: GhUser | null;
  commit: { message: string; author?: { name?: string }; committer?: { date?: string } };
}

/**
 * Has to name each field that toPullRequest reads, as gh returns nothing that isn't asked for.
 */
const STATUS_FIELDS =
  "number,state,title,url,mergeable,reviewDecision,isDraft,additions,deletions,changedFiles,author,headRefName,baseRefName";
const LIST_FIELDS = "number,title,state,isDraft,author,headRefName,baseRefName,url,updatedAt,reviewDecision";
/**
 * Tried in this order by getPullRequestTemplate; the first one with text wins.
 */
const TEMPLATES = [
  ".github/PULL_REQUEST_TEMPLATE.md",
  ".github/pull_request_template.md",
  "PULL_REQUEST_TEMPLATE.md",
  "docs/PULL_REQUEST_TEMPLATE.md",
];

/** The pull request of the branch that is checked out. */
export async function getCurrentPullRequest(root?: string): Promise<PullRequestStatus> {
  if (await isHostedClone(root)) {
    // Where no branch name is found, the lookup goes on with an empty one.
    const branch = (await getCurrentBranch(root)) ?? "";
    return (await findHostedPull(branch, root)) ?? { exists: false };
  }
  const found = await findGhJson<GhPullRequest>(`pr view --json ${STATUS_FIELDS}`, root);
  return found ? toPullRequest(found) : { exists: false };
}

/** So many pull requests or issues are listed, the newest ones. */
export const MOST_LISTED = 50;

export async function listPullRequests(
  state = "open",
  search = "",
  root?: string,
): Promise<PullRequestSummary[]> {
  const found = await askGhList<GhPullRequest>("pr", { state, search, fields: LIST_FIELDS }, root);
  return found.map((pr) => ({
    number: pr.number,
    title: pr.title,
    state: pr.state,
    isDraft: Boolean(pr.isDraft),
    author: pr.author?.login ?? "",
    headRef: pr.headRefName,
    baseRef: pr.baseRefName,
    url: pr.url,
    updatedAt: pr.updatedAt,
    reviewDecision: pr.reviewDecision || undefined,
  }));
}

export async function getPullRequest(number: number, root?: string): Promise<PullRequestDetail> {
  // Kept as a function because the same pull request may have to be read twice, the second time
  // with fewer fields.
  const read = (fields: string) => askGhJson<GhPullRequest>(`pr view ${number} --json ${fields}`, root);
  const fields = `${STATUS_FIELDS},headRefOid,body,files`;
  let hidesChecks = false;
  // One field that the sign-in may not see makes the whole command fail. So a refusal for lack of
  // rights leads to a second read without the checks, while other errors go on to the caller, as
  // does a failure of the second read.
  const found = await read(`${fields},statusCheckRollup`).catch((error: unknown) => {
    hidesChecks = readGithubRefusal({ status: 0, text: messageOf(error) }).kind === "noRight";
    if (!hidesChecks) throw error;
    return read(fields);
  });
  // A check run {name: "build", status: "COMPLETED", conclusion: "SUCCESS"} keeps its values; a
  // commit status {context: "lint", state: "PENDING"} becomes name "lint", state "PENDING" and no
  // conclusion. After the second read this list is empty, which would look like a pull request
  // without checks, hence `hidesChecks`.
  const checks = (found.statusCheckRollup ?? []).map((check) => ({
    name: check.name || check.context || "check",
    state: check.status || check.state || "",
    conclusion: check.conclusion || undefined,
  }));
  return {
    ...toPullRequest(found),
    headCommit: found.headRefOid ?? "",
    body: found.body ?? "",
    files: (found.files ?? []).map(({ path, additions = 0, deletions = 0, status = "" }) => ({
      path,
      additions,
      deletions,
      status,
    })),
    checks: hidesChecks ? null : checks,
  };
}

/** GitHub lists no more of them. */
export const MOST_COMMITS = 250;

/** The oldest first. */
export async function listPullRequestCommits(number: number, root?: string): Promise<PullRequestCommit[]> {
  // gh itself fills in {owner} and {repo} from the repository of the folder.
  const found = await askGhPages<RestCommit>(`repos/{owner}/{repo}/pulls/${number}/commits`, root);
  // Only the subject line is kept: "Fix total\n\nDetails" gives "Fix total". A commit that belongs
  // to no GitHub account has a null author, so the name written in the commit takes its place.
  return found.map(({ sha, author, commit }) => ({
    sha,
    message: commit.message.split("\n")[0] ?? "",
    author: author?.login || commit.author?.name || "",
    authoredDate: commit.committer?.date,
  }));
}

interface RestFile {
  filename: string;
  previous_filename?: string;
  changes: number;
  /** Left out for binary files and large changes. */
  patch?: string;
}

/** GitHub makes no diff of more than some hundred files, but tells each one's part. */
export async function getPullRequestDiff(number: number, root?: string): Promise<string> {
  // Any failure of the first command leads to the file list, not just a diff that is too large. If
  // the list fails too, the caller gets that second error.
  try {
    return await askGh(`pr diff ${number}`, root);
  } catch {
    const files = await askGhPages<RestFile>(`repos/{owner}/{repo}/pulls/${number}/files`, root);
    return files.map(diffOf).join("");
  }
}

/**
 * Rebuilds the header that a patch from the file list lacks, since such a patch begins at its
 * first hunk. A file moved from a.ts to b.ts gives "diff --git a/a.ts b/b.ts", then the two rename
 * lines. Each piece ends with a line break, because the caller joins them with nothing between.
 */
function diffOf({ filename, previous_filename: before = filename, changes, patch }: RestFile): string {
  const names = `diff --git a/${before} b/${filename}\n`;
  const move = before === filename ? "" : `rename from ${before}\nrename to ${filename}\n`;
  // A missing patch alone doesn't mean binary: a large text file has `changes` above 0 and gets
  // just its header, and a pure rename has 0 changes but is ruled out by `move`.
  const isBinary = patch === undefined && changes === 0 && !move;
  return names + move + (isBinary ? "Binary files differ\n" : patch ? `${patch}\n` : "");
}

/**
 * The Accept header makes the API answer with a diff instead of JSON.
 */
export const getCommitPatch = (sha: string, root?: string): Promise<string> =>
  askGh(
    `api repos/{owner}/{repo}/commits/${quoteShellArg(sha)} -H "Accept: application/vnd.github.v3.diff"`,
    root,
  );

export async function getPullRequestTemplate(root?: string): Promise<string> {
  for (const path of TEMPLATES) {
    // An absent file is normal here, so the complaint of `cat` is dropped and the next path is
    // tried. A template of mere whitespace is passed over as well, but one that is found is
    // returned untrimmed.
    const text = await runQuery(`cat ${quoteShellArg(path)} 2>/dev/null`, root);
    if (text?.trim()) return text;
  }
  return "";
}

/** GitHub's own word for whoever asks is "@me": "me" is somebody's login. */
const BY_ME = /\b(assignee|author|commenter|involves|mentions|review-requested|reviewed-by):me(?=\s|$)/gi;

interface ListQuestion {
  state: string;
  search: string;
  fields: string;
  limit?: number;
}

/** GitHub's search finds nothing by a repository's former name, unlike all else there. */
export async function askGhList<T>(
  kind: "pr" | "issue",
  { state, search, fields, limit = MOST_LISTED }: ListQuestion,
  root?: string,
): Promise<T[]> {
  const words = search.trim() && ` --search ${quoteShellArg(search.replace(BY_ME, "$1:@me"))}`;
  const filter = `--state ${quoteShellArg(state)}${words} --limit ${limit} --json ${fields}`;
  const found = await askGhJson<T[]>(`${kind} list ${filter}`, root);
  if (!words || found.length > 0) return found;
  // An empty search result may come from a former name in the clone's remote, so the repository's
  // present address is looked up and the same question put to it. If that lookup finds nothing,
  // the empty list stands.
  const present = await findGhJson<{ url: string }>("repo view --json url", root);
  return present ? askGhJson(`${kind} list --repo ${quoteShellArg(present.url)} ${filter}`, root) : found;
}

const toPullRequest = (pr: GhPullRequest): PullRequest => ({
  exists: true,
  number: pr.number,
  state: pr.state,
  title: pr.title,
  url: pr.url,
  mergeable: pr.mergeable,
  reviewDecision: pr.reviewDecision,
  isDraft: pr.isDraft,
  additions: pr.additions,
  deletions: pr.deletions,
  changedFiles: pr.changedFiles,
  author: pr.author?.login ?? "",
  headRef: pr.headRefName,
  baseRef: pr.baseRefName,
});
