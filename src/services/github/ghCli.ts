/** The user's own `gh` program, for what needs no folder. */
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { rememberFor } from "../../lib/recentAnswers.ts";
import { exec } from "../orchestrator/workspace.ts";
import { getGitHubToken, isGitHubDisconnected } from "./connection.ts";
import { getGitHubHost } from "./host.ts";

/** Without a folder it would take the public service. */
export const ghAnywhere = (args: string): string => `GH_HOST=${quoteShellArg(getGitHubHost())} gh ${args}`;

export async function runGhAnywhere(args: string): Promise<{ ok: boolean; output: string }> {
  const { code, stdout, stderr } = await exec(ghAnywhere(args), "", "");
  return { ok: code === 0, output: `${stdout}${stderr}`.trim() };
}

/** "" when nobody is logged in. */
export async function ghCliLogin(): Promise<string> {
  const { ok, output } = await runGhAnywhere("api user --jq .login 2>/dev/null");
  return ok ? output : "";
}

/** Whoever logs in or out in a terminal is heard of after a minute. */
const tokens = rememberFor(60_000, async () => {
  const { code, stdout } = await exec(`${ghAnywhere("auth token")} 2>/dev/null`, "", "");
  return (code === 0 && stdout?.trim()) || null;
});

/** null when nobody is logged in, or the user has disconnected GitHub here. */
export const getGhCliToken = async (): Promise<string | null> =>
  isGitHubDisconnected() ? null : tokens.get(getGitHubHost()).catch(() => null);

/** What requests go out with: the application's own token, or else that of the user's `gh` login. */
export const getRequestToken = async (): Promise<string | null> =>
  (await getGitHubToken()) ?? getGhCliToken();
