/*
 * Tells whether the user can act on GitHub, and as whom. The application's own token is tried
 * first and its outcome is final, good or bad; the `gh` login is asked for only where there is no
 * token and the user hasn't disconnected. On both ways an outage alone doesn't turn `authed` off,
 * since it says nothing about the sign-in.
 */
import { readGithubRefusal } from "../../lib/githubRefusal.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { exec } from "../orchestrator/workspace.ts";
import { GitHubRefused } from "./api.ts";
import { getGitHubLogin, getGitHubToken, isGitHubDisconnected } from "./connection.ts";
import { ghAnywhere } from "./ghCli.ts";
import { getGitHubHost } from "./host.ts";
import { fetchGitHubUser } from "./signIn.ts";

export interface GitHubAuthStatus {
  authed: boolean;
  login?: string;
  /** The application's own token is in use, not the `gh` login. */
  viaApp?: boolean;
  /** GitHub takes the stored token no more. */
  ended?: boolean;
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
    try {
      const { login } = await fetchGitHubUser(token);
      return { authed: true, login, viaApp: true };
    } catch (error) {
      // An error that isn't a `GitHubRefused`, such as a failed connection, counts as busy and so
      // ends at the stored login below.
      const refusal = error instanceof GitHubRefused ? error.refusal.kind : "busy";
      if (refusal === "signedOut") return { authed: false, ended: true, error: ENDED };
      if (refusal === "noRight") return { authed: false, error: (error as GitHubRefused).reason };
      // An outage ends no sign-in.
      return { authed: true, login: getGitHubLogin(), viaApp: true };
    }
  }
  // Has to come before `gh` is asked, or its login would sign the user in again right after
  // disconnecting.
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

/** In the words of older versions of `gh`, too. */
const NO_LOGIN = /not logged in|not found among authenticated/i;

/** `gh auth status` calls every token invalid that it couldn't try, so only a refusal of GitHub's own counts. */
async function ghCliStatus(): Promise<GitHubAuthStatus> {
  const { code, stdout, stderr } = await exec(ghAnywhere("api user --jq .login"), "", "");
  const output = `${stdout}${stderr}`;
  if (code === 127 || /command not found|no such file/i.test(output))
    return { authed: false, missing: true, error: NOT_CONNECTED };
  if (code === 0) return { authed: true, login: stdout?.trim(), viaApp: false };
  // The command hands over no HTTP status, hence the 0: the kind of refusal is read from the text.
  if (readGithubRefusal({ status: 0, text: output }).kind === "signedOut")
    return { authed: false, error: NOT_CONNECTED };
  // Reached when the call failed without a clear refusal. `2>&1` is needed because only stdout is
  // searched below.
  const known = await exec(`gh auth status --hostname ${quoteShellArg(getGitHubHost())} 2>&1`, "", "");
  if (NO_LOGIN.test(known.stdout ?? "")) return { authed: false, error: NOT_CONNECTED };
  // `account ada (keyring)` and `as ada (keyring)` both give `ada`. With neither wording the login
  // stays undefined, though `authed` is true.
  const named = /account\s+(\S+)/i.exec(known.stdout ?? "") ?? /\sas\s+(\S+)\s/i.exec(known.stdout ?? "");
  return { authed: true, login: named?.[1], viaApp: false };
}
