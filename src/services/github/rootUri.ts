/** `github://owner/repo[@ref]`: a repository that is shown without cloning it. */
export interface GitHubRootRef {
  owner: string;
  repo: string;
  /** May hold "/"; "" stands for the default branch. */
  ref: string;
}

export const makeGitHubRootUri = (owner: string, repo: string, ref = ""): string =>
  `github://${owner}/${repo}${ref ? `@${ref}` : ""}`;

export function parseGitHubRootUri(root: string): GitHubRootRef | null {
  const [, owner, repo, ref = ""] = /^github:\/\/([^/]+)\/([^@/]+)(?:@(.+))?$/s.exec(root) ?? [];
  return owner && repo ? { owner, repo, ref } : null;
}

export function requireGitHubRoot(root: string): GitHubRootRef {
  const parts = parseGitHubRootUri(root);
  if (!parts) throw new Error("not a github:// root");
  return parts;
}
