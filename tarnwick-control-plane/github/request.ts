import { githubApi } from "../../src/lib/githubAddresses.ts";
import type { Settings } from "../settings.ts";
import { isBusy, PassingFailure } from "../shared/errors.ts";

const TIMEOUT_MS = 30_000;

/** For work that is tried again: fails when GitHub is busy or wants no more requests for a while. */
export function requireTime(reply: Response): Response {
  const { status, headers } = reply;
  const isLimited =
    status === 403 && (headers.has("retry-after") || headers.get("x-ratelimit-remaining") === "0");
  if (!isLimited && !isBusy(status)) return reply;
  const reset = Number(headers.get("x-ratelimit-reset"));
  const until = isLimited && reset ? new Date(reset * 1000).toUTCString() : null;
  throw new PassingFailure(
    502,
    `GitHub is busy (${status}). Try again in a while.`,
    headers.get("retry-after") ?? until,
  );
}

const PAUSE_S = 60;

/** Of a limit for requests in quick succession GitHub may speak in the text alone, which otherwise reads as a refusal. */
async function markLimit(reply: Response): Promise<Response> {
  const { status, headers } = reply;
  if (status !== 403 || headers.has("retry-after")) return reply;
  const text = await reply.text();
  const marked = new Headers(headers);
  if (/rate limit|abuse detection/i.test(text)) marked.set("retry-after", String(PAUSE_S));
  return new Response(text, { status, headers: marked });
}

export type GithubSettings = Pick<Settings, "github">;

/** `path` of the API, with a slash in front. */
export async function requestGithub(
  { github: { host } }: GithubSettings,
  token: string,
  path: string,
  init: RequestInit = {},
): Promise<Response> {
  const headers = new Headers(init.headers);
  headers.set("authorization", `Bearer ${token}`);
  headers.set("user-agent", "Tarnwick");
  headers.set("x-github-api-version", "2022-11-28");
  if (!headers.has("accept")) headers.set("accept", "application/vnd.github+json");
  const timeout = AbortSignal.timeout(TIMEOUT_MS);
  const signal = init.signal ? AbortSignal.any([init.signal, timeout]) : timeout;
  try {
    return await markLimit(await fetch(githubApi(host) + path, { ...init, headers, signal }));
  } catch {
    init.signal?.throwIfAborted();
    throw new PassingFailure(502, `${host} can't be reached.`);
  }
}
