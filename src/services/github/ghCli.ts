/** The user's own `gh` program, for what needs no folder. */
import { exec } from "../orchestrator/workspace.ts";

export async function runGhAnywhere(args: string): Promise<{ ok: boolean; output: string }> {
  const { code, stdout, stderr } = await exec(`gh ${args}`, "", "");
  return { ok: code === 0, output: `${stdout}${stderr}`.trim() };
}

/** "" when nobody is logged in. */
export async function ghCliLogin(): Promise<string> {
  const { ok, output } = await runGhAnywhere("api user --jq .login 2>/dev/null");
  return ok ? output : "";
}
