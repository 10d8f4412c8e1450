import { getGitHubHost } from "../github/host.ts";

const withoutGitSuffix = (url: string) => url.trim().replace(/\.git$/i, "");

/** An address as it may be seen by others: people keep passwords and tokens in those of their clones. */
export const withoutSignIn = (url: string): string => url.replace(/^(https?:\/\/)[^/]*@/i, "$1");

/** The page of a repository in a browser. */
export function remoteWebUrl(url: string): string {
  const plain = withoutGitSuffix(url);
  const [, host, path] = /^git@([^:]+):(.+)$/.exec(plain) ?? [];
  return host
    ? `https://${host}/${path}`
    : withoutSignIn(plain).replace(/^(?:ssh:\/\/git@|git:\/\/)/i, "https://");
}

/** "owner/repo"; null for a folder on disk and other odd remotes. */
export function remoteRepoPath(url: string): string | null {
  const plain = withoutGitSuffix(url);
  const match = /^[^/@]+@[^/:]+:(.+)$/.exec(plain) ?? /^(?:https?|ssh|git):\/\/[^/]+\/(.+)$/.exec(plain);
  return match?.[1] ?? null;
}

/** Of the hosted git service, whose addresses hold the workspace's id in place of an owner; else undefined. */
export const hostedRepoName = (url: string): string | undefined =>
  /[/:]ws_[\w-]+\/([\w.-]+)$/.exec(withoutGitSuffix(url))?.[1];

export function isOnGitHub(url: string): boolean {
  const host = URL.parse(remoteWebUrl(url))?.host ?? "";
  return `.${host}`.endsWith(`.${getGitHubHost()}`);
}
