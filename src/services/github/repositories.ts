/** Finding repositories on GitHub. */
import { saysNothing } from "../../lib/githubRefusal.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { GitHubRefused, githubError, githubFetch, readJson, repoPath } from "./api.ts";
import { getRequestToken, runGhAnywhere } from "./ghCli.ts";
import { githubApiBase } from "./host.ts";
import { githubGet, parseJsonOrNull } from "./transport.ts";

export interface GitHubRepo {
  nameWithOwner: string;
  name: string;
  description: string;
  isPrivate: boolean;
  updatedAt: string;
  sshUrl: string;
  url: string;
}
export interface GitHubSearchHit {
  nameWithOwner: string;
  description?: string;
  isPrivate: boolean;
  defaultBranch: string;
}
export interface GitHubRepoList {
  repos: GitHubRepo[];
  /** Why some may be missing; "" otherwise. */
  missing: string;
}
export type ValidationResult = { ok: true; defaultBranch: string } | { ok: false; error: string };

interface RestRepo {
  full_name: string;
  name: string;
  description: string | null;
  private: boolean;
  pushed_at: string | null;
  updated_at: string;
  ssh_url: string;
  html_url: string;
  default_branch: string;
}

/** So many repositories are listed: the last changed ones, or for a GitHub App those that GitHub names first. */
export const MAX_REPOS = 200;
const PAGE_SIZE = 100;
const GH_FIELDS = "nameWithOwner,name,description,isPrivate,updatedAt,sshUrl,url";

export async function listGitHubRepos(limit = MAX_REPOS): Promise<GitHubRepoList> {
  // `gh` itself lists only what belongs to the user's own account, and nothing of their organizations.
  const token = await getRequestToken();
  if (token) return listByToken(token, limit);
  const { ok, output } = await runGhAnywhere(`repo list --limit ${limit} --json ${GH_FIELDS}`);
  if (!ok) throw new Error(output || "gh repo list failed");
  const repos = parseJsonOrNull<GitHubRepo[]>(output || "[]");
  if (!repos) throw new Error("Could not parse GitHub repository list.");
  return { repos: Array.isArray(repos) ? repos : [], missing: "" };
}

const LACKS_SSO =
  "Repositories of some organizations are missing: allow your token for their SSO in your settings on GitHub.";

/**
 * What the GitHub App was given access to, newest first. Personal access tokens know no installations: they list what
 * their user can reach.
 */
async function listByToken(token: string, limit: number): Promise<GitHubRepoList> {
  const installations = await listInstallations(token);
  const addresses = installations?.map(({ id }) => `/user/installations/${id}/repositories?`);
  const owners = installations?.map(({ account }) => account?.login);
  // One organization that has suspended the application, or wants SSO, hides no other one's.
  const lists = await Promise.allSettled(
    (addresses ?? ["/user/repos?sort=pushed&"]).map((address) => readPages(token, address, limit)),
  );
  const read = lists.flatMap((list) => (list.status === "fulfilled" ? list.value : []));
  const refused = lists.flatMap((list, at) => {
    if (list.status === "fulfilled") return [];
    const owner = owners?.[at];
    return `${owner ? `${owner}: ` : ""}${messageOf(list.reason)}`;
  });
  if (refused.length > 0 && !read.length) throw new Error(refused.join(" · "));
  const found = read.flatMap(({ repos }) => repos);
  const unique = new Map(found.toReversed().map((repo) => [repo.full_name, repo]));
  const repos = [...unique.values()]
    .map(toGitHubRepo)
    .sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : a.updatedAt > b.updatedAt ? -1 : 0));
  if (refused.length > 0) return { repos, missing: `Some repositories are missing. ${refused.join(" · ")}` };
  return { repos, missing: read.some(({ lacksSso }) => lacksSso) ? LACKS_SSO : "" };
}

export async function searchGitHubRepos(query: string): Promise<GitHubSearchHit[]> {
  if (!query.trim()) return [];
  const reply = await githubFetch(`/search/repositories?per_page=30&q=${encodeURIComponent(query)}`);
  if (!reply.ok) throw await githubError("Searching", reply);
  const { items = [] } = (await reply.json()) as { items?: RestRepo[] };
  return items.map((repo) => ({
    nameWithOwner: repo.full_name,
    description: repo.description || undefined,
    isPrivate: repo.private,
    defaultBranch: repo.default_branch,
  }));
}

/** Whether a repository, and a branch, tag or commit in it, can be opened. */
export async function validateGitHubRepo(owner: string, repo: string, ref = ""): Promise<ValidationResult> {
  const base = repoPath({ owner, repo });
  const reply = await githubFetch(base).catch(() => null);
  if (!reply) return { ok: false, error: "Couldn’t reach GitHub — check your connection." };
  if (!reply.ok) return { ok: false, error: await openingError(reply, `${owner}/${repo}`) };
  const defaultBranch = ((await reply.json()) as RestRepo).default_branch || "main";
  if (!ref || ref === defaultBranch || (await refExists(base, ref))) return { ok: true, defaultBranch };
  return { ok: false, error: `Branch, tag, or commit “${ref}” not found in ${owner}/${repo}.` };
}

const NO_ACCESS = ["signedOut", "noRight"];

async function openingError(reply: Response, name: string): Promise<string> {
  const { refusal, reason } = await githubError("GitHub", reply);
  if (refusal.kind === "notThere") return `Repository ${name} doesn’t exist or you don’t have access to it.`;
  if (NO_ACCESS.includes(refusal.kind))
    return `No access to ${name} — connect GitHub or check the repo’s permissions.`;
  return refusal.kind === "other" ? `GitHub returned ${reply.status} opening ${name}.` : reason;
}

/** True also when it can't be told. */
async function refExists(base: string, ref: string): Promise<boolean> {
  try {
    for (const kind of ["branches", "commits"]) {
      const reply = await githubFetch(`${base}/${kind}/${encodeURIComponent(ref)}`);
      if (reply.ok || saysNothing((await githubError("GitHub", reply)).refusal)) return true;
    }
    return false;
  } catch {
    return true;
  }
}

interface RepoPages {
  repos: RestRepo[];
  /** GitHub has left out organizations that want their own sign-in first. */
  lacksSso: boolean;
}

/** `address` ends in "?" or "&". A refusal must not look like an account without repositories, or with few. */
async function readPages(token: string, address: string, limit: number): Promise<RepoPages> {
  const pages: RepoPages = { repos: [], lacksSso: false };
  for (let page = 1; page <= Math.ceil(limit / PAGE_SIZE); page += 1) {
    const path = `${address}per_page=${PAGE_SIZE}&page=${page}`;
    const reply = await githubGet(token, githubApiBase() + path);
    const value = readJson<RestRepo[] | { repositories: RestRepo[] }>(reply);
    const batch = Array.isArray(value) ? value : value.repositories;
    pages.repos.push(...batch);
    pages.lacksSso ||= reply.headers.get("x-github-sso")?.startsWith("partial-results") ?? false;
    if (batch.length < PAGE_SIZE) break;
  }
  return pages;
}

interface Installation {
  id: number;
  /** Whose repositories it opens. */
  account?: { login?: string } | null;
}

/** null for a token that belongs to no GitHub App. */
async function listInstallations(token: string): Promise<Installation[] | null> {
  try {
    const reply = await githubGet(token, `${githubApiBase()}/user/installations?per_page=100`);
    return readJson<{ installations: Installation[] }>(reply).installations;
  } catch (error) {
    const isOther = error instanceof GitHubRefused && ["noRight", "notThere"].includes(error.refusal.kind);
    if (isOther) return null;
    throw error;
  }
}

const toGitHubRepo = (repo: RestRepo): GitHubRepo => ({
  nameWithOwner: repo.full_name,
  name: repo.name,
  description: repo.description ?? "",
  isPrivate: repo.private,
  updatedAt: repo.pushed_at ?? repo.updated_at,
  sshUrl: repo.ssh_url,
  url: repo.html_url,
});
