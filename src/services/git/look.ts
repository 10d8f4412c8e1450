/** Shell lines in a repository, and those of them that only look. */
import { projectOf } from "../../lib/agentWorktrees.ts";
import type { GitOrder } from "../../lib/gitOrders.ts";
import type { CommandResult } from "../../lib/orchestratorApi.ts";
import { shareRunning } from "../../lib/recentAnswers.ts";
import { exec } from "../orchestrator/workspace.ts";
import { onWorkspaceChanged } from "../workspace/changes.ts";
import { askToTrust, knownAround, mayRunGitPrograms, mayUseSignIns } from "../workspace/folderTrust.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";

/** Said before git has done anything: an agent, a terminal or a shell's prompt is at work in the repository too. */
const LOCKED = /^\s*(?:fatal|error): Unable to create '[^\n]*index\.lock': File exists/;
/** Others hold it for a moment only; a lock that a crash has left behind is told after this time. */
const LOCK_PATIENCE_MS = 3000;

interface ScriptOptions {
  changesFiles?: boolean;
  /** Git keeps files by it that may come back later: who may read them is noted. */
  keepsFiles?: boolean;
  /** The user wants it to change the repository: where they don't trust the folder yet, they are asked first. */
  isAction?: boolean;
  /** False for an action at which git runs no hooks, which may call programs of the folder. */
  runsHooks?: boolean;
  /** What the line starts by `"$@"`. */
  program?: GitOrder | undefined;
  /** The file of which the line is given text, and prints it. */
  textOf?: string | undefined;
  signal?: AbortSignal | undefined;
}

/** A line that holds sign-ins is made once the user trusts the folder: before, it would get none. */
export type ScriptLine = string | (() => Promise<string>);
const textOf = async (line: ScriptLine) => (typeof line === "string" ? line : line());

/** With the project, the user trusts all the copies of it that agents have. */
const placeToTrust = (folder: string): string =>
  mayRunGitPrograms(projectOf(folder)) ? folder : projectOf(folder);

/** Whether git may change something there. Asks the user, once a folder. */
export const letGitChange = async (folder: string): Promise<boolean> =>
  mayUseSignIns(folder) || askToTrust(placeToTrust(folder));

const DECLINED: CommandResult = {
  code: 1,
  stdout: "",
  stderr: "Nothing was done: git waits until you trust this folder.",
};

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
  if (isAction && !(await letGitChange(at))) return DECLINED;
  const script = await textOf(line);
  const isTrusted = mayRunGitPrograms(at);
  const patienceEnds = Date.now() + LOCK_PATIENCE_MS;
  while (true) {
    const result = await exec(script, "", at, {
      trusted: isAction || isTrusted ? undefined : knownAround(at),
      isUsers: isTrusted || (runsHooks && mayUseSignIns(at)),
      runsHooks,
      changesFiles,
      keepsFiles,
      isAction,
      program,
      textOf: file,
      signal,
    });
    const isLocked = result.code !== 0 && LOCKED.test(`${result.stdout ?? ""}${result.stderr ?? ""}`);
    if (!isLocked || Date.now() > patienceEnds) return result;
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
}

/** Runs a shell line that only looks. It starts nothing of a repository that the user doesn't know, and reaches no server. */
export const runLook = (script: string, root?: string, file?: string): Promise<CommandResult> =>
  runLine(script, root, { textOf: file });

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
