import type { GitOrder } from "../../lib/gitOrders.ts";
import { createListeners } from "../../lib/listeners.ts";
import type { CommandResult } from "../../lib/orchestratorApi.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";
import { ghLine, runScript, type ScriptLine } from "./look.ts";
import { quotePath, topPath } from "./paths.ts";
import { fileAccess, remoteAccess } from "./remoteAccess.ts";

export { readGit, runLook, runQuery, runScript } from "./look.ts";

export interface GitActionResult {
  /** The command ended with exit code 0. */
  ok: boolean;
  /** All that it printed. */
  output: string;
  /** Said when the action has worked, but not quite as the user may think. */
  remark?: string;
}

/** Said where git has put the user's own changes aside and can't bring them back: it doesn't fail then. */
const OWN_CHANGES_LEFT = /^Applying autostash resulted in conflicts\.$/m;

export function toActionResult({ code, stdout, stderr }: CommandResult): GitActionResult {
  const output = `${stdout ?? ""}${stderr ?? ""}`;
  return { ok: code === 0 && !OWN_CHANGES_LEFT.test(output), output };
}

const actions = createListeners();
/** Called when an action has ended: what git said before may not be true any more. */
export const onGitAction = actions.add;

export interface ActionOptions {
  /** False where only the repository changes, so that agents at work there aren't disturbed. */
  changesFiles?: boolean;
  /** Git keeps files by it that may come back later: who may read them is noted. */
  keepsFiles?: boolean;
  /** The action talks to the remotes. */
  reachesRemotes?: boolean;
  /** The action commits: hooks run, and a key may be asked for. */
  commits?: boolean;
  /** False where git runs no hooks. */
  runsHooks?: boolean;
  /** What the script starts by `"$@"`. */
  program?: GitOrder;
  /** The file of which the script holds text. */
  textOf?: string;
}

/** What may keep a command waiting for ever, and can be stopped without harm. */
export type GitWait = "remote" | "commit";
const STOPPED: Record<GitWait, string> = {
  remote: "Stopped before the remote had answered.",
  commit: "Stopped before the commit was made.",
};

/** Commands that may wait, by folder. */
const waits = new Map<string, Map<AbortController, GitWait>>();
const waitsOf = (root = "") => waits.get(root || getWorkspaceRoot()) ?? new Map<AbortController, GitWait>();

export const getGitWait = (root?: string): GitWait | null => [...waitsOf(root).values()][0] ?? null;
export function stopGitWait(root?: string): void {
  for (const stopper of waitsOf(root).keys()) stopper.abort();
}

export async function runStoppable(
  wait: GitWait,
  script: ScriptLine,
  root: string | undefined,
  options?: Pick<ActionOptions, "changesFiles" | "keepsFiles" | "program">,
): Promise<CommandResult> {
  const stopper = new AbortController();
  const at = root || getWorkspaceRoot();
  const running = waitsOf(at).set(stopper, wait);
  waits.set(at, running);
  try {
    return await runScript(script, root, { ...options, isAction: true, signal: stopper.signal });
  } catch (error) {
    if (!stopper.signal.aborted) throw error;
    return { code: 1, stdout: STOPPED[wait], stderr: "" };
  } finally {
    running.delete(stopper);
  }
}

export async function runAction(
  script: string,
  root?: string,
  {
    changesFiles = true,
    keepsFiles = false,
    reachesRemotes = false,
    commits = false,
    runsHooks = true,
    program,
    textOf,
  }: ActionOptions = {},
): Promise<GitActionResult> {
  try {
    const line = async () => {
      const access = reachesRemotes ? await remoteAccess(root) : changesFiles ? await fileAccess(root) : "";
      // What the script does at its end is its own.
      return access ? `${access}(\n${script}\n)` : script;
    };
    const wait = reachesRemotes ? "remote" : commits ? "commit" : null;
    const options = { changesFiles, keepsFiles, program };
    return toActionResult(
      wait
        ? await runStoppable(wait, line, root, options)
        : await runScript(line, root, { ...options, textOf, isAction: true, runsHooks }),
    );
  } finally {
    actions.notify();
  }
}

/** Speaks English, whatever the user's language: what went wrong is read from its messages. */
export const ENGLISH_GIT = "LANGUAGE=en git";

const LEAVES_FILES =
  /^(?:--literal-pathspecs )?(?:add|branch|commit|fetch|push|remote|reset -q|reset --soft|tag) /;

/** Commands that aren't known to leave the files as they are may change them. */
export const mayChangeFiles = (args: string) => !LEAVES_FILES.test(`${args} `);

/** Adding a remote isn't among them: what the user connects counts as their own from then on, hooks and all. */
const RUNS_NO_HOOKS = /^(?:--literal-pathspecs )?(?:add|reset -q|tag) /;

/**
 * An action, given by its arguments as shell text: `runGit("add -A")`. It writes a large index so that several threads can
 * read it, as the look that follows does.
 */
export const runGit = (args: string, root?: string) =>
  runAction(`${ENGLISH_GIT} -c index.threads=true ${args} 2>&1`, root, {
    changesFiles: mayChangeFiles(args),
    keepsFiles: args.startsWith("stash push"),
    commits: args.startsWith("commit "),
    runsHooks: !RUNS_NO_HOOKS.test(args),
  });
export const runGh = (args: string, root?: string) => runAction(`${ghLine(args)} 2>&1`, root);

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

/** So many paths surely fit into one command line. */
const PATHS_AT_ONCE = 500;

/** Runs git on files that are given by their names from the repository's top, however many. */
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
