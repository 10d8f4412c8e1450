/** GitHub's REST and GraphQL interfaces, by the page's own client and with the stored token. */
import { getGitHubToken } from "./connection.ts";
import { githubApiBase, githubGraphqlUrl } from "./host.ts";
import { parseJsonOrNull } from "./transport.ts";

export interface GitHubRequest {
  method?: "GET" | "POST" | "PUT" | "DELETE";
  /** Sent as JSON. */
  body?: unknown;
  /** Media type of the answer. */
  accept?: string;
}

/** `path` begins with "/" and is encoded already. */
export async function githubFetch(path: string, request: GitHubRequest = {}): Promise<Response> {
  const { method = "GET", body, accept = "application/vnd.github+json" } = request;
  return fetch(githubApiBase() + path, {
    method,
    // GitHub lets answers be kept for a minute, in which a commit would not show.
    cache: "no-cache",
    headers: {
      Accept: accept,
      "X-GitHub-Api-Version": "2022-11-28",
      ...(await authorization()),
      ...(body === undefined ? {} : { "Content-Type": "application/json" }),
    },
    body: body === undefined ? undefined : JSON.stringify(body),
  });
}

/** Says nothing about what was asked: a failure of GitHub's, or its limit. */
const isOutage = ({ status, headers }: Response): boolean =>
  status >= 500 ||
  status === 429 ||
  (status === 403 && (headers.get("x-ratelimit-remaining") === "0" || headers.has("retry-after")));

/** null where GitHub refuses; rejects when it gives no real answer. */
export async function readGitHub<T>(path: string): Promise<T | null> {
  const reply = await githubFetch(path);
  if (isOutage(reply)) throw await githubError("GitHub", reply);
  return reply.ok ? ((await reply.json()) as T) : null;
}

interface GraphqlReply {
  errors?: { type?: string; message?: string }[];
}

/** Answers the JSON whatever the status, unless GitHub gives no real answer. */
export async function githubGraphql(query: string, variables: Record<string, unknown>): Promise<unknown> {
  const reply = await fetch(githubGraphqlUrl(), {
    method: "POST",
    headers: { "Content-Type": "application/json", ...(await authorization()) },
    body: JSON.stringify({ query, variables }),
  });
  if (isOutage(reply)) throw await githubError("GitHub", reply);
  const answer = parseJsonOrNull<GraphqlReply>(await reply.text());
  const limit = answer?.errors?.find(({ type = "" }) => /^RATE_LIMIT/.test(type));
  if (limit) throw new Error(limit.message ?? "GitHub's request limit is used up for now.");
  return answer;
}

export async function authorization(): Promise<Record<string, string>> {
  const token = await getGitHubToken();
  return token ? { Authorization: `Bearer ${token}` } : {};
}

/** "/owner/repo" as part of an address. */
export const repoPath = (repo: { owner: string; repo: string }): string =>
  `/repos/${encodeURIComponent(repo.owner)}/${encodeURIComponent(repo.repo)}`;

/** Every character but "/" may be part of a file's name. */
export const encodePath = (path: string): string => path.split("/").map(encodeURIComponent).join("/");

const PROTECTED = "This branch takes changes by pull request only. Commit them to a new branch.";

/** "<operation> failed: <status>" and what the user can do about it. */
export async function githubError(operation: string, reply: Response): Promise<Error> {
  const body = await reply.text().catch(() => "");
  const said = parseJsonOrNull<{ message?: string }>(body)?.message ?? body;
  const isProtected = /rule violations|protected branch/i.test(said);
  const reason = (await refusalReason(reply)) ?? (isProtected ? `${PROTECTED} (${said})` : said);
  return new Error(`${operation} failed: ${reply.status} ${reason}`.trim());
}

/** null when GitHub's own words say it best. */
export async function refusalReason(reply: Response): Promise<string | null> {
  const connected = Boolean(await getGitHubToken());
  const limited = reply.headers.get("x-ratelimit-remaining") === "0" || reply.headers.has("retry-after");
  if (limited && (reply.status === 403 || reply.status === 429)) {
    const reset = Number(reply.headers.get("x-ratelimit-reset")) * 1000;
    const until = reset ? ` until ${new Date(reset).toLocaleTimeString()}` : " for now";
    return `GitHub's request limit is used up${until}.${connected ? "" : " Connect GitHub to get a higher one."}`;
  }
  const [, address] = /required; url=(\S+)/.exec(reply.headers.get("x-github-sso") ?? "") ?? [];
  if (address) return `The organization wants you to sign in with SSO first: ${address}`;
  if (reply.status >= 500) return "GitHub has trouble at the moment. Try again in a while.";
  if (reply.status === 401)
    return connected ? "GitHub rejected the token. Connect GitHub again." : "Connect GitHub first.";
  if (reply.status === 404 && !connected) return "Not found. Connect GitHub to open private repositories.";
  return null;
}
