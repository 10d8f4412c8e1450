import { githubError, githubFetch, readGitHub, repoPath } from "./api.ts";
import { type GitHubRootRef, parseGitHubRootUri } from "./rootUri.ts";

interface Repository {
  /** The repository's present name: it may have been renamed. */
  full_name: string;
  default_branch: string;
  /** Of the user, whatever their sign-in allows. */
  permissions?: { push?: boolean };
}

export async function readGitHubRepository(repo: Pick<GitHubRootRef, "owner" | "repo">): Promise<Repository> {
  const reply = await githubFetch(repoPath(repo));
  if (!reply.ok) throw await githubError("repo lookup", reply);
  return (await reply.json()) as Repository;
}

/** The branch, tag or commit that a root shows. */
export const resolveGitHubRef = async (root: GitHubRootRef): Promise<string> =>
  root.ref || (await readGitHubRepository(root)).default_branch;

/** null where there is no such branch. */
export async function getBranchHeadSha(root: string): Promise<string | null> {
  const parts = parseGitHubRootUri(root);
  if (!parts) return null;
  const branch = await resolveGitHubRef(parts);
  const path = `${repoPath(parts)}/branches/${encodeURIComponent(branch)}`;
  return (await readGitHub<{ commit?: { sha?: string } }>(path))?.commit?.sha ?? null;
}

/** The commit that a root shows now; "" in a repository without any. Many files are read at once: they ask only once. */
export function getShownCommit(root: GitHubRootRef): Promise<string> {
  const path = `${repoPath(root)}/commits/${encodeURIComponent(root.ref || "HEAD")}`;
  const asking = asked.get(path) ?? readCommit(path).finally(() => asked.delete(path));
  asked.set(path, asking);
  return asking;
}

const asked = new Map<string, Promise<string>>();
async function readCommit(path: string): Promise<string> {
  const reply = await githubFetch(path, { accept: "application/vnd.github.sha" });
  if (reply.ok) return (await reply.text()).trim();
  // In no other case does GitHub answer so to a commit.
  if (reply.status === 409) return "";
  // What isn't to be seen as a whole says nothing about a file in it.
  throw await githubError("", reply);
}

/** False when there is one of that name with other commits. */
export async function createGitHubBranch(
  repo: GitHubRootRef,
  name: string,
  commit: string,
): Promise<boolean> {
  const body = { ref: `refs/heads/${name}`, sha: commit };
  const reply = await githubFetch(`${repoPath(repo)}/git/refs`, { method: "POST", body });
  if (reply.ok) return true;
  const path = `${repoPath(repo)}/branches/${encodeURIComponent(name)}`;
  const present = reply.status === 422 ? await readGitHub<{ commit?: { sha?: string } }>(path) : null;
  // An earlier try may have made the branch.
  if (present) return present.commit?.sha === commit;
  throw await githubError("createBranch", reply);
}

/** So many branches are listed, by name. */
export const MOST_BRANCHES = 100;
export async function listGitHubBranches(root: string): Promise<string[]> {
  const parts = parseGitHubRootUri(root);
  const path = parts && `${repoPath(parts)}/branches?per_page=${MOST_BRANCHES}`;
  return ((path && (await readGitHub<{ name: string }[]>(path))) || []).map(({ name }) => name);
}
