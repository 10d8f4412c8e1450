import { HTTPException } from "hono/http-exception";
import { githubApi } from "../../src/lib/githubAddresses.ts";
import { readGithubRefusal } from "../../src/lib/githubRefusal.ts";
import type { Settings } from "../settings.ts";
import { PassingFailure } from "../shared/errors.ts";

const TIMEOUT_MS = 30_000;
/** Where GitHub names no end of a limit. */
const PAUSE_S = 60;

/** Nothing was refused to this person but the sign-in: it has ended, or their organization wants its own first. */
export class RefusedSignIn extends HTTPException {
  constructor(message: string) {
    super(409, { message });
  }
}

/** For `catch`, where another way is left. */
export function nullIfSignedOut(error: unknown): null {
  if (error instanceof RefusedSignIn) return null;
  throw error;
}

/** What is left says something about what was asked for. */
async function requireAnswer(reply: Response, host: string, path: string, signIn: string): Promise<Response> {
  const { status, headers } = reply;
  if (status < 400) return reply;
  const text = await reply.text();
  const refusal = readGithubRefusal({ status, header: (name) => headers.get(name), text });
  switch (refusal.kind) {
    case "busy":
      throw new PassingFailure(502, `GitHub is busy (${status}). Try again in a while.`);
    case "limited": {
      const until = refusal.until ?? Date.now() + PAUSE_S * 1000;
      const minutes = Math.max(1, Math.ceil((until - Date.now()) / 60_000));
      const end = minutes === 1 ? "a minute" : `${minutes} minutes`;
      const reason = `GitHub's request limit is used up. Try again in ${end}.`;
      throw new PassingFailure(502, reason, new Date(until).toUTCString());
    }
    case "sso": {
      const [, owner = "The organization"] = /^\/(?:repos|orgs)\/([^/]+)/.exec(path) ?? [];
      const address = refusal.address && `: ${refusal.address}`;
      throw new RefusedSignIn(`${owner} wants you to sign in with SSO first${address}`);
    }
    case "signedOut":
      throw new RefusedSignIn(
        `${host} doesn't accept ${signIn} any more. Connect GitHub again: Settings, Cloud Agents.`,
      );
    default:
      return new Response(text, { status, headers });
  }
}

interface Known {
  etag: string;
  text: string;
  headers: Headers;
}
/** By token and path, the latest last. What is asked again costs nothing of an hour's limit while it stays the same. */
const known = new Map<string, Known>();
const MOST_KNOWN = 500;
const LONGEST_KNOWN = 100_000;

function remember(key: string, { ok, headers }: Response, text: string): void {
  const etag = headers.get("etag");
  if (etag && ok && text.length <= LONGEST_KNOWN) known.set(key, { etag, text, headers });
  const [oldest = ""] = known.keys();
  if (known.size > MOST_KNOWN) known.delete(oldest);
}

/** Logs, which are plain text, may be longer than what fits into memory. */
const isStream = ({ headers }: Response) => !headers.get("content-type")?.startsWith("application/");

export type GithubSettings = Pick<Settings, "github">;

/**
 * `path` of the API, with a slash in front. Fails when GitHub says nothing about what was asked for: jobs try again
 * after a `PassingFailure`, and a `RefusedSignIn` is for the user. `signIn` names what the token is.
 */
export async function requestGithub(
  { github: { host } }: GithubSettings,
  token: string,
  path: string,
  init: RequestInit = {},
  signIn = "this sign-in",
): Promise<Response> {
  const headers = new Headers(init.headers);
  headers.set("authorization", `Bearer ${token}`);
  headers.set("user-agent", "Tarnwick");
  headers.set("x-github-api-version", "2022-11-28");
  if (!headers.has("accept")) headers.set("accept", "application/vnd.github+json");
  const timeout = AbortSignal.timeout(TIMEOUT_MS);
  const signal = init.signal ? AbortSignal.any([init.signal, timeout]) : timeout;
  const key = [token, githubApi(host) + path, headers.get("accept")].join(" ");
  const isPlain = (init.method ?? "GET") === "GET" && !headers.has("if-none-match");
  const before = isPlain ? known.get(key) : undefined;
  if (before) headers.set("if-none-match", before.etag);
  known.delete(key);
  try {
    const reply = await fetch(githubApi(host) + path, { ...init, headers, signal });
    if (before && reply.status === 304) {
      known.set(key, before);
      return new Response(before.text, { headers: before.headers });
    }
    const answer = await requireAnswer(reply, host, path, signIn);
    if (isStream(answer)) return answer;
    // Here, so that a connection that ends in the middle of an answer counts as none.
    const text = await answer.clone().text();
    if (isPlain) remember(key, answer, text);
    return answer;
  } catch (error) {
    if (error instanceof HTTPException) throw error;
    init.signal?.throwIfAborted();
    throw new PassingFailure(502, `${host} can't be reached.`);
  }
}
