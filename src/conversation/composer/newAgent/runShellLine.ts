import { runHooks } from "../../../agents/hooks/runHooks.ts";
import { checkShellCommand } from "../../../agents/permissions/gate.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import {
  addEndedCommand,
  dismissUserCommand,
  getCommandRuns,
  runUserCommand,
} from "../../../services/userCommands.ts";
import { getWorkspaceRoot } from "../../../services/workspace/root.ts";

/** Where such commands come from, in the list of all that the user has started. */
export const SHELL_LINE = "shell";

const NOT_PERMITTED = 126;

/**
 * A command that the user types into the composer: asked about and watched like those of agents. Settles when
 * it runs, or has been refused.
 */
export async function runShellLine(command: string): Promise<void> {
  for (const { id, source, done } of getCommandRuns())
    if (done && source === SHELL_LINE) dismissUserCommand(id);
  const request = { cmd: command, root: getWorkspaceRoot(), cwd: "", source: SHELL_LINE };
  const fail = (code: number, reason: string) => addEndedCommand(request, code, reason);
  try {
    if (!request.root) return fail(1, "No folder is open.");
    const check = await checkShellCommand(command);
    if (!check.allowed) return fail(NOT_PERMITTED, check.reason || "Command not permitted.");
    const hooks = await runHooks("beforeShellExecution", { command });
    if (!hooks.allow)
      return fail(NOT_PERMITTED, hooks.userMessage || "Blocked by a beforeShellExecution hook.");
    const { finished } = await runUserCommand(request);
    void finished.then(({ code, stdout }) =>
      runHooks("afterShellExecution", { command, exit_code: code, stdout }),
    );
  } catch (error) {
    fail(1, messageOf(error));
  }
}
