import { runHooks } from "../../agents/hooks/runHooks.ts";
import { checkShellCommand } from "../../agents/permissions/gate.ts";
import type { CommandResult } from "../../lib/orchestratorApi.ts";
import { type ExecOptions, exec } from "../../services/orchestrator/index.ts";
import { type SshTarget, sshWrapCommand } from "../../services/ssh.ts";

export interface OutputLine {
  kind: "cmd" | "out" | "err";
  text: string;
}

/** More than that makes the page slow. */
const KEPT_LINES = 500;
/** Each piece of output is drawn anew as it grows. */
const FULL_LINE = 20_000;

export const withLine = (lines: readonly OutputLine[], added: OutputLine): readonly OutputLine[] =>
  [...lines, added].slice(-KEPT_LINES);

/** More output goes on where the last left off. */
export function withOutput(lines: readonly OutputLine[], added: OutputLine): readonly OutputLine[] {
  const last = lines.at(-1);
  if (last?.kind !== added.kind || last.text.length > FULL_LINE) return withLine(lines, added);
  return lines.with(-1, { ...last, text: last.text + added.text });
}

/** Progress bars write over their line again and again. The last break only ends the text. */
export const shownOutput = (text: string): string =>
  text.replace(/\r?\n$/, "").replace(/[^\n]*\r(?=[^\n])/g, "");

/** Asks the user's rules and hooks; throws the reason of a refusal. */
async function askLeave(command: string): Promise<void> {
  const check = await checkShellCommand(command);
  if (!check.allowed) throw new Error(check.reason || "Command not permitted.");
  const hooks = await runHooks("beforeShellExecution", { command });
  if (!hooks.allow) throw new Error(hooks.userMessage || "Blocked by a beforeShellExecution hook.");
}

interface CommandPlace {
  /** A host in place of this computer. */
  target?: SshTarget | undefined;
  root?: string | undefined;
}

/** Runs one command to its end in a folder, or on a host. */
export async function runCommandLine(
  command: string,
  { target, root }: CommandPlace,
  io: Pick<ExecOptions, "signal" | "onOutput">,
): Promise<CommandResult> {
  const options = { ...io, tty: true };
  if (target) return exec(sshWrapCommand(target, command, { isUsers: true }), "", undefined, options);
  await askLeave(command);
  io.signal?.throwIfAborted();
  const result = await exec(command, "", root, options);
  void runHooks("afterShellExecution", { command, exit_code: result.code, stdout: result.stdout }).catch(
    () => {},
  );
  return result;
}
