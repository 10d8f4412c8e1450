import { failure } from "../shared/errors.ts";

const TIMEOUT_MS = 30_000;

export async function requestGithub(url: string, token: string, init: RequestInit = {}): Promise<Response> {
  const headers = new Headers(init.headers);
  headers.set("authorization", `Bearer ${token}`);
  headers.set("user-agent", "Tarnwick");
  headers.set("x-github-api-version", "2022-11-28");
  if (!headers.has("accept")) headers.set("accept", "application/vnd.github+json");
  const timeout = AbortSignal.timeout(TIMEOUT_MS);
  const signal = init.signal ? AbortSignal.any([init.signal, timeout]) : timeout;
  try {
    return await fetch(url, { ...init, headers, signal });
  } catch {
    init.signal?.throwIfAborted();
    throw failure(502, `${new URL(url).host} can't be reached.`);
  }
}
