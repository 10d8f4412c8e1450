/** Which GitHub the user works with: the public service, or an Enterprise host. */
import { buildSettings } from "../../lib/buildSettings.ts";
import { readStorage, writeStorage } from "../localStore.ts";

export const PUBLIC_GITHUB_HOST = "github.com";
const KEY = "tarnwick.github.host";

export const getGitHubHost = (): string => readStorage(KEY)?.trim() || PUBLIC_GITHUB_HOST;

export function setGitHubHost(text: string): void {
  const host = text
    .trim()
    .replace(/^https?:\/\//i, "")
    .replace(/\/+$/, "");
  writeStorage(KEY, host === PUBLIC_GITHUB_HOST ? null : host || null);
}

export const githubWebBase = (): string => originOf(getGitHubHost());

export function githubApiBase(): string {
  const host = getGitHubHost();
  return host === PUBLIC_GITHUB_HOST ? `https://api.${host}` : `${originOf(host)}/api/v3`;
}

export function githubGraphqlUrl(): string {
  const host = getGitHubHost();
  return host === PUBLIC_GITHUB_HOST ? `https://api.${host}/graphql` : `${originOf(host)}/api/graphql`;
}

/** Where the application's GitHub App is installed and set up; null in a build without one. */
export function githubAppLinks(): { install: string; settings: string } | null {
  const slug = buildSettings.githubAppSlug;
  if (!slug) return null;
  const web = `https://${PUBLIC_GITHUB_HOST}`;
  return { install: `${web}/apps/${slug}/installations/new`, settings: `${web}/settings/apps/${slug}` };
}

/** Only a host on this very computer does without encryption. */
const originOf = (host: string) =>
  `${/^(localhost|127\.0\.0\.1)(:\d+)?$/.test(host) ? "http" : "https"}://${host}`;
