/** The user's own `gh` program, for what needs no folder. */
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { exec } from "../orchestrator/workspace.ts";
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
