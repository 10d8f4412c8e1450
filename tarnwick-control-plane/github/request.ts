import { githubApi } from "../../src/lib/githubAddresses.ts";
import type { Settings } from "../settings.ts";
import { failure } from "../shared/errors.ts";

const TIMEOUT_MS = 30_000;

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
    return await fetch(githubApi(host) + path, { ...init, headers, signal });
  } catch {
    init.signal?.throwIfAborted();
    throw failure(502, `${host} can't be reached.`);
  }
}
