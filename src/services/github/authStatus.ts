import { exec } from "../orchestrator/workspace.ts";
import { getGitHubLogin, getGitHubToken, isGitHubDisconnected } from "./connection.ts";
import { ghCliLogin } from "./ghCli.ts";
import { fetchGitHubUser } from "./signIn.ts";

export interface GitHubAuthStatus {
  authed: boolean;
  login?: string;
  /** The application's own token is in use, not the `gh` login. */
  viaApp?: boolean;
  /** `gh` is not installed. */
  missing?: boolean;
  error?: string;
}

const NOT_CONNECTED = "Not connected. Click “Connect GitHub” to authorize the app.";
const ENDED = "Your GitHub sign-in has ended. Click “Connect GitHub” to renew it.";
const DISCONNECTED = "Disconnected. Click “Connect GitHub” to authorize the app.";

export async function getGitHubAuthStatus(): Promise<GitHubAuthStatus> {
  const token = await getGitHubToken();
  if (token) {
    const user = await fetchGitHubUser(token).catch(() => null);
    if (user?.message === "Bad credentials") return { authed: false, error: ENDED };
    return { authed: true, login: user?.login || getGitHubLogin(), viaApp: true };
  }
  if (isGitHubDisconnected()) return { authed: false, error: DISCONNECTED };
  try {
    return await ghCliStatus();
  } catch (error) {
    return { authed: false, error: String(error) };
  }
}

export async function isGhCliSignedIn(): Promise<boolean> {
  return ghCliStatus().then(
    ({ authed }) => authed,
    () => false,
  );
}

async function ghCliStatus(): Promise<GitHubAuthStatus> {
  const { code, stdout, stderr } = await exec("gh auth status 2>&1", "", "");
  const output = `${stdout}${stderr}`;
  if (code === 127 || /command not found|no such file/i.test(output))
    return { authed: false, missing: true, error: NOT_CONNECTED };
  if (code !== 0 || /not logged in/i.test(output)) return { authed: false, error: NOT_CONNECTED };
  const named = /account\s+(\S+)/i.exec(output) ?? /\sas\s+(\S+)\s/i.exec(output);
  return { authed: true, login: (await ghCliLogin()) || named?.[1], viaApp: false };
}
