/** Which GitHub the user works with: the public service, or an Enterprise host. */
import { buildSettings } from "../../lib/buildSettings.ts";
import {
  githubApi,
  githubAppPage,
  githubGraphql,
  githubOrigin,
  PUBLIC_GITHUB_HOST,
} from "../../lib/githubAddresses.ts";
import { readStorage, writeStorage } from "../localStore.ts";

const KEY = "tarnwick.github.host";

export const getGitHubHost = (): string => readStorage(KEY)?.trim() || PUBLIC_GITHUB_HOST;

export function setGitHubHost(text: string): void {
  const host = text
    .trim()
    .replace(/^https?:\/\//i, "")
    .replace(/\/+$/, "");
  writeStorage(KEY, host === PUBLIC_GITHUB_HOST ? null : host || null);
}

export const githubWebBase = (): string => githubOrigin(getGitHubHost());
export const githubApiBase = (): string => githubApi(getGitHubHost());

export const githubGraphqlUrl = (): string => githubGraphql(getGitHubHost());

/** Where the application's GitHub App is installed and set up; null in a build without one. */
export function githubAppLinks(): { install: string; settings: string } | null {
  const slug = buildSettings.githubAppSlug;
  if (!slug) return null;
  const settings = `${githubOrigin(PUBLIC_GITHUB_HOST)}/settings/apps/${slug}`;
  return { install: githubAppPage(PUBLIC_GITHUB_HOST, slug), settings };
}
