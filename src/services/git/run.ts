import type { CommandResult } from "../../lib/orchestratorApi.ts";
import { exec } from "../orchestrator/workspace.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";

export interface GitActionResult {
  /** The command ended with exit code 0. */
  ok: boolean;
  /** All that it printed. */
  output: string;
}

/** One argument of a POSIX shell command line. */
export function quoteShellArg(text: string): string {
  return `'${text.replaceAll("'", `'\\''`)}'`;
}

/**
 * Runs a shell line in a repository. No root, or "", means the active root. With nothing open at all the
 * service would pick a folder of its own, so then nothing runs.
 */
export async function runScript(script: string, root?: string): Promise<CommandResult> {
  const at = root || getWorkspaceRoot();
  if (!at) return { code: 1, stdout: "", stderr: "No folder is open." };
  return exec(script, "", at);
}

export async function runAction(script: string, root?: string): Promise<GitActionResult> {
  const { code, stdout, stderr } = await runScript(script, root);
  return { ok: code === 0, output: `${stdout ?? ""}${stderr ?? ""}` };
}

/** What a query printed; null when it failed. */
export async function runQuery(script: string, root?: string): Promise<string | null> {
  const { code, stdout } = await runScript(script, root);
  return code === 0 ? (stdout ?? "") : null;
}

/** An action, given by its arguments as shell text: `runGit("add -A")`. */
export const runGit = (args: string, root?: string) => runAction(`git ${args} 2>&1`, root);
export const runGh = (args: string, root?: string) => runAction(`gh ${args} 2>&1`, root);

/** A query, given likewise; null when it failed. */
export const readGit = (args: string, root?: string) => runQuery(`git ${args} 2>/dev/null`, root);
export const readGh = (args: string, root?: string) => runQuery(`gh ${args} 2>/dev/null`, root);
