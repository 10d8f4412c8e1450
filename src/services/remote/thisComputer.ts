/** Calls of the service on this computer, also while the window works with one on another. */
import type { CommandResult } from "../../lib/orchestratorApi.ts";
import { getOwnOrchestratorUrl } from "../orchestrator/baseUrl.ts";
import { type SshTarget, sshWrapCommand } from "../ssh.ts";

export async function askThisComputer<T>(path: string, body: object = {}): Promise<T> {
  const reply = await fetch(getOwnOrchestratorUrl() + path, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(body),
  });
  const text = await reply.text();
  if (!reply.ok) throw new Error(text);
  return (text ? JSON.parse(text) : undefined) as T;
}

export const execHere = (cmd: string): Promise<CommandResult> =>
  askThisComputer("/v1/workspace/exec", { cmd, cwd: "", root: "" });

export const outputOf = ({ stdout, stderr }: CommandResult): string => (stdout + stderr).trim();

const PROVISIONING_SECONDS = 15;

/** Runs a command on the host and answers all that it printed, and what ssh itself had to say. */
export async function runSshCommand(
  target: SshTarget,
  command: string,
  seconds = PROVISIONING_SECONDS,
): Promise<string> {
  return outputOf(await execHere(sshWrapCommand(target, command, { seconds })));
}
