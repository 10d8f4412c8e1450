/**
 * The application's own GitHub token. It lives in the shell's secret store, where MCP configurations find
 * it too, and is sent only to the host that issued it. Without one the user's `gh` login serves.
 */
import { getDesktopBridge } from "../desktopBridge.ts";
import { readStorage, writeStorage } from "../localStore.ts";
import { getGitHubHost } from "./host.ts";

const TOKEN_SECRET = "GITHUB_TOKEN";
const KEYS = {
  login: "tarnwick.github.login",
  /** The token's host. */
  tokenHost: "tarnwick.github.tokenHost",
  personalToken: "tarnwick.github.pat",
  disconnected: "tarnwick.github.disconnected",
  /** Earlier versions kept the token itself here. */
  olderToken: "tarnwick.github.token",
};

let current: { token: string; host: string } | null = null;
let loading: Promise<void> | null = null;

/** Called at start-up; whoever needs the token waits for it. */
export function loadGitHubToken(): Promise<void> {
  loading ??= readToken();
  return loading;
}

/** null when there is none for the chosen host. */
export async function getGitHubToken(): Promise<string | null> {
  await loadGitHubToken();
  return current?.host === getGitHubHost() ? current.token : null;
}

export const getGitHubLogin = (): string => readStorage(KEYS.login) ?? "";

/** The user pasted the token, and so it reaches whatever its user does. */
export const isPersonalGitHubToken = (): boolean => readStorage(KEYS.personalToken) === "1";

/** Belongs to the host that is chosen now. A secret store that refuses leaves it for this session only. */
export async function storeGitHubToken(
  token: string,
  login: string,
  { personal = false } = {},
): Promise<void> {
  await loadGitHubToken();
  current = { token, host: getGitHubHost() };
  writeStorage(KEYS.tokenHost, current.host);
  writeStorage(KEYS.login, login);
  writeStorage(KEYS.personalToken, personal ? "1" : null);
  clearGitHubDisconnected();
  await storeSecret(token);
}

export async function disconnectGitHub(): Promise<void> {
  await loadGitHubToken();
  current = null;
  for (const key of [KEYS.login, KEYS.tokenHost, KEYS.personalToken, KEYS.olderToken])
    writeStorage(key, null);
  writeStorage(KEYS.disconnected, "1");
  await getDesktopBridge()?.secrets.delete(TOKEN_SECRET);
}

/** After disconnecting, the `gh` login counts again only when the user says so. */
export const clearGitHubDisconnected = (): void => void writeStorage(KEYS.disconnected, null);
export const isGitHubDisconnected = (): boolean => readStorage(KEYS.disconnected) === "1";

/** Makes sure that what refers to the secret finds the token there. */
export async function mirrorTokenToSecretStore(): Promise<void> {
  await loadGitHubToken();
  if (readStorage(KEYS.olderToken)) await readToken();
}

async function readToken(): Promise<void> {
  const secrets = getDesktopBridge()?.secrets;
  if (!secrets) return;
  try {
    const older = readStorage(KEYS.olderToken);
    const stored = await secrets.get(TOKEN_SECRET);
    const token = stored || older;
    if (!token) return;
    current = { token, host: readStorage(KEYS.tokenHost) ?? getGitHubHost() };
    writeStorage(KEYS.tokenHost, current.host);
    // The older copy is given up only once the secret store has the token.
    if (older && (stored || (await storeSecret(older)))) writeStorage(KEYS.olderToken, null);
  } catch (error) {
    console.error("The GitHub token could not be read:", error);
  }
}

const storeSecret = async (value: string): Promise<boolean> =>
  (await getDesktopBridge()
    ?.secrets.set(TOKEN_SECRET, value)
    .catch(() => false)) ?? false;
