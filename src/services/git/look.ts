/** Shell lines in a repository, and those of them that only look. */
import { projectOf } from "../../lib/agentWorktrees.ts";
import type { GitOrder } from "../../lib/gitOrders.ts";
import { OFFLINE_GIT } from "../../lib/offlineGit.ts";
import { type CommandResult, NEEDS_TRUST } from "../../lib/orchestratorApi.ts";
import { shareRunning } from "../../lib/recentAnswers.ts";
import { exec } from "../orchestrator/workspace.ts";
import { onWorkspaceChanged } from "../workspace/changes.ts";
import { askToTrust, mayRunGitPrograms, mayUseSignIns } from "../workspace/folderTrust.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";

/** Said before git has done anything: an agent, a terminal or a shell's prompt is at work in the repository too. */
const LOCKED = /^\s*(?:fatal|error): Unable to create '[^\n]*index\.lock': File exists/;
/** Others hold it for a moment only; a lock that a crash has left behind is told after this time. */
const LOCK_PATIENCE_MS = 3000;

interface ScriptOptions {
  changesFiles?: boolean;
  /** Git keeps files by it that may come back later: who may read them is noted. */
  keepsFiles?: boolean;
  /** The user wants it: git may run hooks, and where the folder isn't trusted with them, the user is asked. */
  isAction?: boolean;
  /** False for an action at which git runs only hooks that count at a mere look as well. */
  runsHooks?: boolean;
  /** What the line starts by `"$@"`. */
  program?: GitOrder | undefined;
  /** The file of which the line is given text, and prints it. */
  textOf?: string | undefined;
  signal?: AbortSignal | undefined;
}

/** A line that holds sign-ins is made anew once the user trusts the folder: before, it got none. */
export type ScriptLine = string | (() => Promise<string>);
const textOf = async (line: ScriptLine) => (typeof line === "string" ? line : line());

/** With the project, the user trusts all the copies of it that agents have. */
const placeToTrust = (folder: string): string =>
  mayRunGitPrograms(projectOf(folder)) ? folder : projectOf(folder);

/**
 * Runs a shell line in a repository. No root, or "", means the active root. With nothing open at all the
 * service would pick a folder of its own, so then nothing runs.
 */
export async function runScript(
  line: ScriptLine,
  root?: string,
  options?: ScriptOptions,
): Promise<CommandResult> {
  try {
    return await runLine(line, root, options);
  } finally {
    questions.forget();
  }
}

async function runLine(
  line: ScriptLine,
  root?: string,
  {
    changesFiles = false,
    keepsFiles = false,
    isAction = false,
    runsHooks = isAction,
    program,
    textOf: file,
    signal,
  }: ScriptOptions = {},
): Promise<CommandResult> {
  const at = root || getWorkspaceRoot();
  if (!at) return { code: 1, stdout: "", stderr: "No folder is open." };
  let script = await textOf(line);
  const patienceEnds = Date.now() + LOCK_PATIENCE_MS;
  while (true) {
    const untrusted = !mayRunGitPrograms(at);
    const result = await exec(script, "", at, {
      untrusted,
      isUsers: !untrusted || (runsHooks && mayUseSignIns(at)),
      runsHooks,
      changesFiles,
      keepsFiles,
      isAction,
      program,
      textOf: file,
      signal,
    });
    if (isAction && untrusted && result.code === NEEDS_TRUST && (await askToTrust(placeToTrust(at)))) {
      script = await textOf(line);
      continue;
    }
    const isLocked = result.code !== 0 && LOCKED.test(`${result.stdout ?? ""}${result.stderr ?? ""}`);
    if (!isLocked || Date.now() > patienceEnds) return result;
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
}

const STAY_HERE = `export GIT_ALLOW_PROTOCOL=${OFFLINE_GIT.GIT_ALLOW_PROTOCOL}\n`;

/** Runs a shell line that only looks. It reaches nobody's server, unless the user knows the repository. */
export const runLook = (script: string, root?: string, file?: string): Promise<CommandResult> =>
  runLine(mayUseSignIns(root || getWorkspaceRoot()) ? script : STAY_HERE + script, root, { textOf: file });

/** What a query printed; null when it failed. */
export async function runQuery(script: string, root?: string, file?: string): Promise<string | null> {
  const { code, stdout } = await runLook(script, root, file);
  return code === 0 ? (stdout ?? "") : null;
}

/**
 * A query, given by its arguments as shell text; null when it failed. It never locks the index, where a commit may need
 * it. git takes the shell's place: many are asked, and each process more takes its time. `file`: it prints text of that one.
 */
export const readGit = (args: string, root?: string, file = ""): Promise<string | null> =>
  questions.get([root || getWorkspaceRoot(), args, file].join("\0"));

/** Several views ask the same after each change. */
const questions = shareRunning((question) => {
  const [root, args, file] = question.split("\0");
  return runQuery(`export GIT_OPTIONAL_LOCKS=0; exec git ${args} 2>/dev/null`, root, file);
});
onWorkspaceChanged(questions.forget);

/**
 * A call of the `gh` program, given by its arguments as shell text. Its "api" would ask the public service in a clone
 * from an Enterprise host as well, and another repository than the user has chosen for gh, and leave there what is meant
 * for colleagues: so it is told where gh's other commands go. `page`: shell text that tells their repository's address.
 */
export const ghLine = (args: string, page = "$(gh browse --no-browser)"): string =>
  args.startsWith("api ")
    ? `page=${page} && page=\${page#*//} && GH_REPO="$page" gh ${args} --hostname "\${page%%/*}"`
    : `gh ${args}`;
