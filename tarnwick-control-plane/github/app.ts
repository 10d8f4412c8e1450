/** The owner's GitHub App: what it is installed on, and the short-lived tokens that it gives out. */
import { createSign } from "node:crypto";
import { failure } from "../shared/errors.ts";
import { type GithubSettings, nullIfSignedOut, requestGithub } from "./request.ts";

/** GitHub takes at most ten minutes, and its clock may go before ours. */
const PROOF_S = 540;
const CLOCK_DIFFERENCE_S = 60;

const encode = (value: object) => Buffer.from(JSON.stringify(value)).toString("base64url");

function proveApp({ github: { app } }: GithubSettings): string {
  if (!app) throw failure(409, "This control plane has no GitHub App set up.");
  const now = Math.floor(Date.now() / 1000);
  const claims = { iat: now - CLOCK_DIFFERENCE_S, exp: now + PROOF_S, iss: app.id };
  const content = `${encode({ alg: "RS256", typ: "JWT" })}.${encode(claims)}`;
  const signature = createSign("RSA-SHA256").update(content).sign(app.private_key, "base64url");
  return `${content}.${signature}`;
}

export const refusedApp = ({ github: { host } }: GithubSettings, status: number) =>
  failure(502, `${host} refuses this control plane's GitHub App (${status}).`);

export async function requestAsApp(
  settings: GithubSettings,
  path: string,
  init?: RequestInit,
): Promise<Response> {
  const reply = await requestGithub(settings, proveApp(settings), path, init).catch(nullIfSignedOut);
  if (!reply) throw refusedApp(settings, 401);
  return reply;
}

const tokens = new Map<string, { token: string; until: number }>();
/** A push that begins with a token must also end with it. */
const SPARE_MS = 10 * 60_000;

/** Answers whether it was one of an installation. */
export function forgetToken(refused: string): boolean {
  const found = [...tokens].find(([, { token }]) => token === refused);
  return found !== undefined && tokens.delete(found[0]);
}

/** What it opens may have changed. */
export function forgetInstallation({ github: { host } }: GithubSettings, id: number): void {
  for (const key of tokens.keys()) if (key.startsWith(`${host} ${id} `)) tokens.delete(key);
}

const OUT_OF_REACH = [403, 404, 422];

/** For one repository of an installation, or for all that it covers; null when it doesn't reach there. */
export async function installationToken(
  settings: GithubSettings,
  installationId: number,
  repository?: string,
): Promise<string | null> {
  const key = [settings.github.host, installationId, repository].join(" ");
  const known = tokens.get(key);
  if (known && known.until > Date.now() + SPARE_MS) return known.token;
  tokens.delete(key);
  const reply = await requestAsApp(settings, `/app/installations/${installationId}/access_tokens`, {
    method: "POST",
    body: JSON.stringify(repository ? { repositories: [repository] } : {}),
  });
  if (OUT_OF_REACH.includes(reply.status)) return null;
  if (!reply.ok) throw refusedApp(settings, reply.status);
  const { token, expires_at } = (await reply.json()) as { token: string; expires_at: string };
  tokens.set(key, { token, until: Date.parse(expires_at) });
  return token;
}
