/** Where no program opens pull requests, the host's own page does, filled in. */
import type { AppSettings } from "../settings/appSettings.ts";
import { hostedRepoName, isOnGitHub, remoteRepoPath, remoteWebUrl } from "./remoteUrls.ts";

export type PullRequestHost = AppSettings["prDestination"];

const PUBLIC_HOSTS: Record<string, PullRequestHost> = {
  "gitlab.com": "gitlab",
  "bitbucket.org": "bitbucket",
};

/** Servers refuse longer addresses. */
const MAX_DESCRIPTION = 2000;

export interface PullRequestText {
  title: string;
  body: string;
  base: string;
  draft: boolean;
}

/** null for GitHub. A server that isn't known by its name is taken for the kind that the user prefers. */
export function newPullRequestPage(
  origin: string,
  preferred: PullRequestHost,
  branch: string,
  { title, body, base, draft }: PullRequestText,
): string | null {
  const page = URL.parse(remoteWebUrl(origin));
  const repo = remoteRepoPath(origin);
  if (!page?.protocol.startsWith("http") || !repo || hostedRepoName(origin) || isOnGitHub(origin))
    return null;
  const host = PUBLIC_HOSTS[page.hostname] ?? preferred;
  if (host === "github") return null;
  // An address may hold a password.
  page.username = "";
  page.password = "";
  const fields: Record<string, string> =
    host === "gitlab"
      ? {
          "merge_request[source_branch]": branch,
          "merge_request[target_branch]": base,
          "merge_request[title]": draft ? `Draft: ${title}` : title,
          "merge_request[description]": body.slice(0, MAX_DESCRIPTION),
        }
      : { source: branch, dest: `${repo}::${base}` };
  page.pathname += host === "gitlab" ? "/-/merge_requests/new" : "/pull-requests/new";
  page.search = new URLSearchParams(fields).toString();
  return page.href;
}
