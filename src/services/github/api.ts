/** GitHub's REST and GraphQL interfaces, by the page's own client and with the user's sign-in. */
import { decodeBase64 } from "../../lib/base64.ts";
import {
  type GithubRefusal,
  type GithubRefusalBody,
  githubReason,
  readGithubRefusal,
  refusalInWords,
} from "../../lib/githubRefusal.ts";
import { ServiceError } from "../orchestrator/http.ts";
import { getRequestToken } from "./ghCli.ts";
import { githubApiBase, githubGraphqlUrl } from "./host.ts";
import { type GitHubReply, parseJsonOrNull } from "./transport.ts";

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

/** null where there is no such thing; rejects when GitHub doesn't say. */
export async function readGitHub<T>(path: string): Promise<T | null> {
  const reply = await githubFetch(path);
  return reply.ok ? ((await reply.json()) as T) : nullIfNotThere(await githubError("GitHub", reply));
}

export function nullIfNotThere(error: unknown): null {
  if (error instanceof GitHubRefused && error.refusal.kind === "notThere") return null;
  throw error;
}

/** The text of a file or a link, by its id. */
export async function readGitHubBlob(repo: { owner: string; repo: string }, sha: string): Promise<string> {
  const blob = await readGitHub<{ content: string }>(`${repoPath(repo)}/git/blobs/${sha}`);
  return new TextDecoder().decode(decodeBase64(blob?.content ?? ""));
}

interface GraphqlReply<T> {
  data?: T;
  errors?: unknown[];
}

export async function githubGraphql<T>(query: string, variables: Record<string, unknown>): Promise<T> {
  const reply = await fetch(githubGraphqlUrl(), {
    method: "POST",
    headers: { "Content-Type": "application/json", ...(await authorization()) },
    body: JSON.stringify({ query, variables }),
  });
  const text = await reply.text();
  const { data, errors = [] } = parseJsonOrNull<GraphqlReply<T>>(text) ?? {};
  if (reply.ok && data && errors.length === 0) return data;
  const { status, headers } = reply;
  throw refused("GitHub", { status, headers, text }, await isConnected());
}

export async function authorization(): Promise<Record<string, string>> {
  const token = await getRequestToken();
  return token ? { Authorization: `Bearer ${token}` } : {};
}

/** "/owner/repo" as part of an address. */
export const repoPath = (repo: { owner: string; repo: string }): string =>
  `/repos/${encodeURIComponent(repo.owner)}/${encodeURIComponent(repo.repo)}`;

/** Every character but "/" may be part of a file's name. */
export const encodePath = (path: string): string => path.split("/").map(encodeURIComponent).join("/");

/** GitHub has answered, and refuses. */
export class GitHubRefused extends ServiceError {
  readonly refusal: GithubRefusal;
  /** For the user. */
  readonly reason: string;
  /** In GitHub's own words. */
  readonly said: string;

  constructor(
    operation: string,
    status: number,
    message: string,
    why: Pick<GitHubRefused, "refusal" | "reason" | "said">,
  ) {
    super(operation, status, message);
    this.refusal = why.refusal;
    this.reason = why.reason;
    this.said = why.said;
  }
}

/** "<operation> failed: <status>" and what the user can do about it. */
export async function githubError(operation: string, reply: Response): Promise<GitHubRefused> {
  const { status, headers } = reply;
  const text = await reply.text().catch(() => "");
  return refused(operation, { status, headers, text }, await isConnected());
}

const isConnected = async (): Promise<boolean> => Boolean(await getRequestToken());

function refused(
  operation: string,
  { status, headers, text }: GitHubReply,
  connected: boolean,
): GitHubRefused {
  const said = githubReason(parseJsonOrNull<GithubRefusalBody>(text) ?? {}) ?? text;
  const refusal = readGithubRefusal({ status, header: (name) => headers.get(name), text });
  const reason = inWords(refusal, said, connected) ?? said;
  // GraphQL answers so whatever happens.
  const code = status === 200 ? "" : `${status} `;
  const whole = operation ? `${operation} failed: ${code}${reason}`.trim() : reason;
  return new GitHubRefused(operation, status, whole, { refusal, reason, said });
}

/** What was asked with a token, and without the page's own client. */
export function readJson<T extends object>(reply: GitHubReply): T {
  const value = parseJsonOrNull<T>(reply.text);
  if (value && reply.status >= 200 && reply.status < 300) return value;
  throw refused("", reply, true);
}

/** null when GitHub's own words say it best. */
function inWords(refusal: GithubRefusal, said: string, connected: boolean): string | null {
  switch (refusal.kind) {
    case "limited":
      return `${refusalInWords(refusal)}${connected ? "" : " Connect GitHub to get a higher one."}`;
    case "signedOut":
      return connected ? "GitHub rejected the token. Connect GitHub again." : "Connect GitHub first.";
    case "protected":
      return /pull request/i.test(said)
        ? `This branch takes changes by pull request only. Commit them to a new branch. (${said})`
        : `The rules of this branch refuse the commit. Where they want a review or a check, commit to a new branch. (${said})`;
    case "notThere":
      return connected ? null : "Not found. Connect GitHub to open private repositories.";
    default:
      return refusalInWords(refusal);
  }
}
