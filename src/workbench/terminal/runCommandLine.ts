import { runHooks } from "../../agents/hooks/runHooks.ts";
import { checkShellCommand } from "../../agents/permissions/gate.ts";
import type { CommandResult } from "../../lib/orchestratorApi.ts";
import { exec } from "../../services/orchestrator/index.ts";
import { type SshTarget, sshWrapCommand } from "../../services/ssh.ts";

export interface OutputLine {
  kind: "cmd" | "out" | "err";
  text: string;
}

const withoutLastBreak = (text: string) => text.replace(/\r?\n$/, "");

export function outputLines({ code, stdout, stderr }: CommandResult): OutputLine[] {
  const lines: OutputLine[] = [];
  if (stdout) lines.push({ kind: "out", text: withoutLastBreak(stdout) });
  if (stderr) lines.push({ kind: "err", text: withoutLastBreak(stderr) });
  return lines.length > 0 ? lines : [{ kind: "out", text: `(exit ${code})` }];
}

/** Asks the user's rules and hooks; throws the reason of a refusal. */
async function askLeave(command: string): Promise<void> {
  const check = await checkShellCommand(command);
  if (!check.allowed) throw new Error(check.reason || "Command not permitted.");
  const hooks = await runHooks("beforeShellExecution", { command });
  if (!hooks.allow) throw new Error(hooks.userMessage || "Blocked by a beforeShellExecution hook.");
}

/** Runs one command to its end in a folder, or on a host. */
export async function runCommandLine(
  command: string,
  signal: AbortSignal,
  { target, root }: { target?: SshTarget | undefined; root?: string | undefined } = {},
): Promise<CommandResult> {
  if (target) return exec(sshWrapCommand(target, command), "", undefined, { tty: true, signal });
  await askLeave(command);
  signal.throwIfAborted();
  const result = await exec(command, "", root, { tty: true, signal });
  void runHooks("afterShellExecution", { command, exit_code: result.code, stdout: result.stdout }).catch(
    () => {},
  );
  return result;
}
