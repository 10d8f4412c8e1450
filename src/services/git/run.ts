import { createListeners } from "../../lib/listeners.ts";
import { OFFLINE_GIT } from "../../lib/offlineGit.ts";
import type { CommandResult } from "../../lib/orchestratorApi.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { exec } from "../orchestrator/workspace.ts";
import { isTrustedRoot, mayUseSignIns } from "../workspace/folderTrust.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";
import { quotePath, topPath } from "./paths.ts";

export interface GitActionResult {
  /** The command ended with exit code 0. */
  ok: boolean;
  /** All that it printed. */
  output: string;
  /** It may work once the user trusts the folder. */
  needsTrust?: boolean;
}

/** Said before git has done anything: an agent, a terminal or a shell's prompt is at work in the repository too. */
const LOCKED = /^\s*(?:fatal|error): Unable to create '[^\n]*index\.lock': File exists/;
/** Others hold it for a moment only; a lock that a crash has left behind is told after this time. */
const LOCK_PATIENCE_MS = 3000;

/**
 * Runs a shell line in a repository. No root, or "", means the active root. With nothing open at all the
 * service would pick a folder of its own, so then nothing runs.
 */
export async function runScript(
  script: string,
  root?: string,
  { changesFiles = false } = {},
): Promise<CommandResult> {
  const at = root || getWorkspaceRoot();
  if (!at) return { code: 1, stdout: "", stderr: "No folder is open." };
  const patienceEnds = Date.now() + LOCK_PATIENCE_MS;
  while (true) {
    const result = await exec(script, "", at, { untrusted: !isTrustedRoot(at), changesFiles });
    const isLocked = result.code !== 0 && LOCKED.test(`${result.stdout ?? ""}${result.stderr ?? ""}`);
    if (!isLocked || Date.now() > patienceEnds) return result;
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
}

export const toActionResult = ({ code, stdout, stderr }: CommandResult): GitActionResult => ({
  ok: code === 0,
  output: `${stdout ?? ""}${stderr ?? ""}`,
});

const actions = createListeners();
/** Called when an action has ended: what git said before may not be true any more. */
export const onGitAction = actions.add;

/** `changesFiles`: false where only the repository changes, so that agents at work there aren't disturbed. */
export async function runAction(
  script: string,
  root?: string,
  { changesFiles = true } = {},
): Promise<GitActionResult> {
  try {
    return toActionResult(await runScript(script, root, { changesFiles }));
  } finally {
    actions.notify();
  }
}

const STAY_HERE = `export GIT_ALLOW_PROTOCOL=${OFFLINE_GIT.GIT_ALLOW_PROTOCOL}\n`;

/** Runs a shell line that only looks. It reaches nobody's server, unless the user knows the repository. */
export const runLook = (script: string, root?: string): Promise<CommandResult> =>
  runScript(mayUseSignIns(root || getWorkspaceRoot()) ? script : STAY_HERE + script, root);

/** What a query printed; null when it failed. */
export async function runQuery(script: string, root?: string): Promise<string | null> {
  const { code, stdout } = await runLook(script, root);
  return code === 0 ? (stdout ?? "") : null;
}

/** Speaks English, whatever the user's language: what went wrong is read from its messages. */
export const ENGLISH_GIT = "LANGUAGE=en git";

const LEAVES_FILES =
  /^(?:--literal-pathspecs )?(?:add|branch|commit|fetch|push|remote|reset -q|reset --soft|tag) /;

/** Commands that aren't known to leave the files as they are may change them. */
export const mayChangeFiles = (args: string) => !LEAVES_FILES.test(`${args} `);

/** An action, given by its arguments as shell text: `runGit("add -A")`. */
export const runGit = (args: string, root?: string) =>
  runAction(`${ENGLISH_GIT} ${args} 2>&1`, root, { changesFiles: mayChangeFiles(args) });
export const runGh = (args: string, root?: string) => runAction(`gh ${args} 2>&1`, root);

/** A query, given likewise; null when it failed. It never locks the index, where a commit may need it. */
export const readGit = (args: string, root?: string) =>
  runQuery(`GIT_OPTIONAL_LOCKS=0 git ${args} 2>/dev/null`, root);
export const readGh = (args: string, root?: string) => runQuery(`gh ${args} 2>/dev/null`, root);

/**
 * An action on a branch, tag or commit that the user, or a remote, has named. git would read a name such as
 * "-f" as an option, and drop uncommitted work.
 */
export async function runGitOnRef(
  command: string,
  ref: string,
  root?: string,
  more = "",
): Promise<GitActionResult> {
  if (ref.startsWith("-")) return { ok: false, output: `“${ref}” is no usable name: it begins with “-”.` };
  return runGit(`${command} ${quoteShellArg(ref)}${more}`, root);
}

/** An action on files, by their names alone: "[id].ts" would otherwise also mean "i.ts" and "d.ts". */
export const runGitOnPaths = (command: string, paths: readonly string[], root?: string) =>
  runGit(`--literal-pathspecs ${command} -- ${paths.map(quotePath).join(" ")}`, root);

/** As much as one command line surely takes. */
const PATHS_AT_ONCE = 500;

/** The same by their names from the repository's top, however many. */
export async function runGitOnTopPaths(
  command: string,
  names: readonly string[],
  root?: string,
): Promise<GitActionResult> {
  let result: GitActionResult = { ok: true, output: "" };
  for (let index = 0; index < names.length && result.ok; index += PATHS_AT_ONCE) {
    const paths = names.slice(index, index + PATHS_AT_ONCE).map((name) => topPath(name));
    result = await runGit(`${command} -- ${paths.join(" ")}`, root);
  }
  return result;
}
