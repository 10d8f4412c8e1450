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

interface HostedElsewhere {
  host: Exclude<PullRequestHost, "github">;
  repo: string;
  /** Of the repository. */
  page: URL;
}

/** null for GitHub. A server that isn't known by its name is taken for the kind that the user prefers. */
function findOtherHost(origin: string, preferred: PullRequestHost): HostedElsewhere | null {
  const page = URL.parse(remoteWebUrl(origin));
  const repo = remoteRepoPath(origin);
  if (!page?.protocol.startsWith("http") || !repo || hostedRepoName(origin) || isOnGitHub(origin))
    return null;
  const host = PUBLIC_HOSTS[page.hostname] ?? preferred;
  if (host === "github") return null;
  return { host, repo, page };
}

const LIST = { gitlab: "/-/merge_requests", bitbucket: "/pull-requests" };

/** Where the host shows a repository's pull requests; null for GitHub. */
export function pullRequestsPage(origin: string, preferred: PullRequestHost): string | null {
  const found = findOtherHost(origin, preferred);
  return found && found.page.href + LIST[found.host];
}

/** null for GitHub. */
export function newPullRequestPage(
  origin: string,
  preferred: PullRequestHost,
  branch: string,
  { title, body, base, draft }: PullRequestText,
): string | null {
  const found = findOtherHost(origin, preferred);
  if (!found) return null;
  const { host, repo, page } = found;
  const fields: Record<string, string> =
    host === "gitlab"
      ? {
          "merge_request[source_branch]": branch,
          "merge_request[target_branch]": base,
          "merge_request[title]": draft ? `Draft: ${title}` : title,
          "merge_request[description]": body.slice(0, MAX_DESCRIPTION),
        }
      : { source: branch, dest: `${repo}::${base}` };
  page.pathname += `${LIST[host]}/new`;
  page.search = new URLSearchParams(fields).toString();
  return page.href;
}
