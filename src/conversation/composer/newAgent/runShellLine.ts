import { runHooks } from "../../../agents/hooks/runHooks.ts";
import { checkShellCommand } from "../../../agents/permissions/gate.ts";
import type { CommandResult } from "../../../lib/orchestratorApi.ts";
import { runScript } from "../../../services/git/run.ts";

const NOT_PERMITTED = 126;
const refused = (stderr: string): CommandResult => ({ code: NOT_PERMITTED, stdout: "", stderr });

/** A command that the user types into the composer: asked about and watched like those of agents. */
export async function runShellLine(command: string): Promise<CommandResult> {
  try {
    const check = await checkShellCommand(command);
    if (!check.allowed) return refused(check.reason || "Command not permitted.");
    const hooks = await runHooks("beforeShellExecution", { command });
    if (!hooks.allow) return refused(hooks.userMessage || "Blocked by a beforeShellExecution hook.");
    const result = await runScript(command);
    void runHooks("afterShellExecution", { command, exit_code: result.code, stdout: result.stdout });
    return result;
  } catch (error) {
    return { code: 1, stdout: "", stderr: String(error) };
  }
}
