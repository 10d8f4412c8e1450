import { PUBLIC_GITHUB_HOST } from "../../lib/githubAddresses.ts";
import type { GitHubRootRef } from "../../services/github/index.ts";

const HOST = PUBLIC_GITHUB_HOST.replaceAll(".", "\\.");
/** Web, clone and ssh addresses; what follows the repository's name says nothing about the branch. */
const ADDRESS = new RegExp(`(?:^|[/@.])${HOST}[/:]([^/]+)/([^/#?]+?)(?:\\.git)?(?:[/#?].*)?$`, "i");

/** Reads "owner/repo", "owner/repo@branch" and addresses of the public GitHub. */
export function parseRepoRef(text: string): GitHubRootRef | null {
  const trimmed = text.trim();
  const [, owner, repo] = ADDRESS.exec(trimmed) ?? [];
  if (owner && repo) return { owner, repo, ref: "" };
  const at = trimmed.indexOf("@", 1);
  const name = at === -1 ? trimmed : trimmed.slice(0, at).trim();
  const ref = at === -1 ? "" : trimmed.slice(at + 1).trim();
  const [, plainOwner, plainRepo] = /^([^/\s@]+)\/([^/\s]+?)(?:\.git)?$/.exec(name) ?? [];
  return plainOwner && plainRepo ? { owner: plainOwner, repo: plainRepo, ref } : null;
}
