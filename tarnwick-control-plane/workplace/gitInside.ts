/** Git inside of a sandbox, in repositories with which programs there have done as they liked. */
import type { Sandbox } from "../sandbox/sandbox.ts";
import { failure } from "../shared/errors.ts";

/** In a repository inside the sandbox. */
export type Git = (
  args: readonly string[],
  options?: { environment?: Record<string, string>; answers?: readonly number[] },
) => Promise<string>;

/**
 * What the project's setup has put there, such as a hook, could refuse what the user is to see. Nor can submodules be
 * fetched from in here: only the setup may have had access to them. Tidying up is left to the agent's own commands.
 */
export const SETTINGS = [
  "core.hooksPath=/dev/null",
  "commit.gpgSign=false",
  "core.safecrlf=false",
  "submodule.recurse=false",
  "fetch.recurseSubmodules=false",
  "maintenance.auto=false",
].flatMap((setting) => ["-c", setting]);

/** Large files lie where their host has them, and the copies out here don't hold any. */
export const WITHOUT_LFS = { GIT_LFS_SKIP_SMUDGE: "1" };

/** Runs git inside, where the files' own settings and programs can do no harm. */
export async function gitInside(
  sandbox: Pick<Sandbox, "run">,
  cwd: string,
  args: readonly string[],
  signal?: AbortSignal,
  { environment = {}, answers = [0] }: Parameters<Git>[1] = {},
): Promise<string> {
  const options = { cwd, environment: { ...WITHOUT_LFS, ...environment }, ...(signal && { signal }) };
  const { code, output, stdout } = await sandbox.run("git", [...SETTINGS, ...args], options);
  if (!answers.includes(code))
    throw failure(500, `git ${args[0]} failed: ${output.trim() || `it ended with ${code}`}`);
  return stdout.trim();
}

export const gitAt =
  (sandbox: Pick<Sandbox, "run">, place: string, signal?: AbortSignal): Git =>
  (args, options) =>
    gitInside(sandbox, place, args, signal, options);
