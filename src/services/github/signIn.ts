/** Connecting GitHub: by a code that the user confirms in the browser, or by a personal access token. */
import { buildSettings } from "../../lib/buildSettings.ts";
import { wait } from "../../lib/wait.ts";
import { GitHubRefused, readJson } from "./api.ts";
import { storeGitHubToken } from "./connection.ts";
import { getGitHubHost, githubApiBase, githubWebBase, setGitHubHost } from "./host.ts";
import { githubGet, githubPost, parseJsonOrNull } from "./transport.ts";

/** Message of the error that says that the GitHub App has this way of signing in switched off. */
export const DEVICE_FLOW_DISABLED = "DEVICE_FLOW_DISABLED";

export interface DeviceCodeReply {
  device_code: string;
  user_code: string;
  verification_uri: string;
  /** Seconds. */
  interval?: number;
  expires_in?: number;
}
interface TokenReply {
  access_token?: string;
  error?: string;
}
interface ErrorReply {
  error?: string;
  error_description?: string;
}

const SHORTEST_INTERVAL_S = 5;
const FORM_HEADERS = { Accept: "application/json", "Content-Type": "application/x-www-form-urlencoded" };
const FATAL_ERRORS: Record<string, string> = {
  expired_token: "The sign-in code expired. Please try again.",
  access_denied: "Authorization was denied.",
};

const postForm = (path: string, fields: Record<string, string>) =>
  githubPost(`${githubWebBase()}${path}`, {
    headers: FORM_HEADERS,
    body: new URLSearchParams({ client_id: buildSettings.githubOAuthClientId, ...fields }).toString(),
  });

export async function startDeviceFlow(): Promise<DeviceCodeReply> {
  if (!buildSettings.githubOAuthClientId) {
    throw new Error(
      "Could not start GitHub sign-in: this build belongs to no GitHub App. Connect with a personal access token instead.",
    );
  }
  const { text } = await postForm("/login/device/code", { scope: "repo read:org read:user" });
  const reply = parseJsonOrNull<DeviceCodeReply & ErrorReply>(text);
  if (reply?.device_code) return reply;
  if (reply?.error === "device_flow_disabled") throw new Error(DEVICE_FLOW_DISABLED);
  const reason = reply?.error_description || reply?.error || text.trim() || "no response";
  throw new Error(`Could not start GitHub sign-in: ${reason}`);
}

export async function pollDeviceFlowToken(code: DeviceCodeReply, signal?: AbortSignal): Promise<string> {
  let intervalMs = Math.max(SHORTEST_INTERVAL_S, code.interval || 0) * 1000;
  const deadline = Date.now() + (code.expires_in || 900) * 1000;
  while (Date.now() < deadline) {
    if (!(await wait(intervalMs, signal))) throw new Error("Connection cancelled.");
    const reply = await requestToken(code.device_code);
    if (reply?.access_token) return reply.access_token;
    const fatal = FATAL_ERRORS[reply?.error ?? ""];
    if (fatal) throw new Error(fatal);
    if (reply?.error === "slow_down") intervalMs += 5000;
  }
  throw new Error("GitHub sign-in timed out. Please try again.");
}

/** Answers the login, "" when it could not be looked up. */
export async function signInWithDeviceFlow(
  onCode: (code: DeviceCodeReply) => void,
  signal?: AbortSignal,
): Promise<string> {
  const code = await startDeviceFlow();
  onCode(code);
  const token = await pollDeviceFlowToken(code, signal);
  const login = (await fetchGitHubUser(token).catch(() => null))?.login ?? "";
  await storeGitHubToken(token, login);
  return login;
}

export async function signInWithToken(token: string, host?: string | null): Promise<string> {
  const trimmed = token.trim();
  if (!trimmed) throw new Error("Paste a Personal Access Token to continue.");
  const hostBefore = getGitHubHost();
  if (host != null) setGitHubHost(host);
  try {
    const login = await requireLogin(trimmed);
    await storeGitHubToken(trimmed, login, { personal: true });
    return login;
  } catch (error) {
    // A mistyped host must not stay: whoever then connects in another way would ask there.
    setGitHubHost(hostBefore);
    throw error;
  }
}

async function requireLogin(token: string): Promise<string> {
  try {
    return (await fetchGitHubUser(token)).login;
  } catch (error) {
    if (!(error instanceof GitHubRefused)) throw error;
    throw new Error(whyNotAccepted(error));
  }
}

function whyNotAccepted({ refusal, said, reason }: GitHubRefused): string {
  if (refusal.kind === "busy" || refusal.kind === "other")
    return "GitHub gives no answer that can be read. It may be down: try again in a while.";
  if (refusal.kind === "limited") return `The token couldn't be checked. ${reason}`;
  return `GitHub rejected the token: ${said}`;
}

export const fetchGitHubUser = async (token: string): Promise<{ login: string }> =>
  readJson(await githubGet(token, `${githubApiBase()}/user`));

async function requestToken(deviceCode: string): Promise<TokenReply | null> {
  const grant_type = "urn:ietf:params:oauth:grant-type:device_code";
  try {
    const fields = { device_code: deviceCode, grant_type };
    return parseJsonOrNull((await postForm("/login/oauth/access_token", fields)).text);
  } catch {
    return null;
  }
}
