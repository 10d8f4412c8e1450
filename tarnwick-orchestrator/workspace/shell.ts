import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { constants } from "node:os";
import path from "node:path";
import type { Readable, Writable } from "node:stream";
import { rgPath } from "@vscode/ripgrep";
import { placesIn, withFixedPlaces, withoutProxyToSelf, withoutSecrets } from "../../system/childEnv.ts";
import { lowerPriority } from "../../system/lowerPriority.ts";
import { groupsOfSession, signalGroup } from "../../system/processes.ts";
import { MADE_ENVIRONMENT_VARIABLE, PRIVATE_VARIABLES } from "../settings.ts";
import { endGroup, releaseGroup, trackGroup } from "./processGroups.ts";
import { isInProject } from "./roots.ts";

/**
 * The command text is never an argument: other users of the computer can read arguments, while the text may hold a
 * token. It comes in a variable that the command's own programs don't get, or, when it is too long for one, through
 * a pipe, which costs another process.
 */
const RUN_VARIABLE = 'c=$TARNWICK_COMMAND; unset TARNWICK_COMMAND; eval "$c"';
const RUN_PIPE = 'c=$(cat <&3); exec 3<&-; eval "$c"';
const LONGEST_VARIABLE = 30_000;

/** All that the user's environment holds, but for what is the service's own. */
export function userEnvironment(): NodeJS.ProcessEnv {
  const env = { ...process.env };
  for (const name of PRIVATE_VARIABLES) delete env[name];
  return env;
}

/**
 * What all commands get, with ripgrep at hand where the system has none. `isUsers`: programs are found where the user's
 * own settings say, also in a project, as for commands that they or an agent have written.
 */
export function commandEnvironment({ isUsers = false } = {}): NodeJS.ProcessEnv {
  const given = isUsers ? userEnvironment() : withFixedPlaces(userEnvironment());
  const isMade = process.env[MADE_ENVIRONMENT_VARIABLE] === "1";
  const env: NodeJS.ProcessEnv = withoutProxyToSelf(isMade ? given : withoutSecrets(given));
  // Both together are the service's own address, which a development server must not take for its own.
  if (env.BIND_ADDR) for (const name of ["PORT", "BIND_ADDR"]) delete env[name];
  // A folder of plain files can pass for a repository, with settings that name programs.
  const count = Number(env.GIT_CONFIG_COUNT) || 0;
  env[`GIT_CONFIG_KEY_${count}`] = "safe.bareRepository";
  env[`GIT_CONFIG_VALUE_${count}`] = "explicit";
  env.GIT_CONFIG_COUNT = String(count + 1);
  const places = env.PATH ? placesIn(env.PATH).filter((place) => isUsers || !isInProject(place)) : [];
  env.PATH = [...places, path.dirname(rgPath)].join(path.delimiter);
  return env;
}

/** For what users and models write, who count on bash. Where there is none, most of it works in any other shell. */
export const usersShell = (): string =>
  placesIn(process.env.PATH).some((place) => path.isAbsolute(place) && existsSync(path.join(place, "bash")))
    ? "bash"
    : "sh";

export interface ShellCommand {
  group: number;
  stdout: Readable;
  stderr: Readable;
  /** The shell's exit code, 128 + signal number when it was killed; all output has arrived by then. */
  finished: Promise<number>;
  end: () => void;
}

const SIGNAL_NUMBERS: Partial<Record<NodeJS.Signals, number>> = {
  SIGHUP: 1,
  SIGINT: 2,
  SIGKILL: 9,
  SIGSEGV: 11,
  SIGPIPE: 13,
  SIGTERM: 15,
};

export function exitCode(code: number | null, signal: NodeJS.Signals | null): number {
  return code ?? 128 + (signal ? (SIGNAL_NUMBERS[signal] ?? 0) : 0);
}

/**
 * Ends a command that an earlier process of the service started and that outlived it. The number may belong to
 * another program by now.
 */
export function endLeftOver(group: number): void {
  const { stdout } = spawnSync("ps", ["-o", "args=", "-p", String(group)], { encoding: "utf8" });
  if (![RUN_VARIABLE, RUN_PIPE].some((script) => stdout?.trimEnd().endsWith(script))) return;
  for (const each of groupsOfSession(group)) signalGroup(each, "SIGKILL");
}

const SILENCE_MS = 200;

/**
 * Settles when both outputs are closed. A background process that the command left behind keeps them open:
 * then the end is a moment of silence after the shell's own exit.
 */
function waitForEnd(child: ChildProcess, stdout: Readable, stderr: Readable): Promise<number> {
  return new Promise((resolve, reject) => {
    let lastOutput = 0;
    let timer: NodeJS.Timeout | undefined;
    const noteOutput = () => {
      lastOutput = performance.now();
    };
    stdout.on("data", noteOutput);
    stderr.on("data", noteOutput);
    child.on("error", reject);
    child.on("exit", (code, signal) => {
      const result = exitCode(code, signal);
      lastOutput = performance.now();
      timer = setInterval(() => {
        // Waiting output is delivered between a timer and setImmediate, also after a long pause of this process.
        setImmediate(() => {
          if (performance.now() - lastOutput < SILENCE_MS) return;
          clearInterval(timer);
          stdout.destroy();
          stderr.destroy();
          resolve(result);
        });
      }, SILENCE_MS / 2);
    });
    child.on("close", (code, signal) => {
      clearInterval(timer);
      resolve(exitCode(code, signal));
    });
  });
}

export interface ShellOptions {
  cwd: string;
  env?: NodeJS.ProcessEnv;
  /** Whether what the command leaves running ends with the service. */
  keepBackground?: boolean;
  /** Whoever types meanwhile goes first. */
  givesWay?: boolean;
  /** See `commandEnvironment`. */
  isUsers?: boolean;
}

interface ShellStart {
  shell: string;
  args: string[];
  env: NodeJS.ProcessEnv;
  /** What the shell reads from its fourth file. */
  piped?: string | Buffer;
}

/** How POSIX shell text is run without a terminal. Bytes are such text in another encoding than UTF-8. */
export function shellOf(text: string | Buffer, options: ShellOptions): ShellStart {
  const isShort = typeof text === "string" && text.length <= LONGEST_VARIABLE && !text.includes("\0");
  return {
    shell: options.isUsers ? usersShell() : "sh",
    args: ["-c", isShort ? RUN_VARIABLE : RUN_PIPE],
    env: {
      ...commandEnvironment(options),
      GIT_TERMINAL_PROMPT: "0",
      // "python3 -m", as in filters that people set up for all repositories, would take modules out of the folder.
      ...(!options.isUsers && { PYTHONSAFEPATH: "1" }),
      ...options.env,
      ...(isShort && { TARNWICK_COMMAND: text }),
    },
    ...(!isShort && { piped: text }),
  };
}

/** Runs POSIX shell text with closed input, so that nothing can wait for an answer. */
export function runShell(text: string | Buffer, options: ShellOptions): ShellCommand {
  const { shell, args, env, piped } = shellOf(text, options);
  const child = spawn(shell, args, {
    cwd: options.cwd,
    env,
    stdio: ["ignore", "pipe", "pipe", ...(piped === undefined ? [] : ["pipe" as const])],
    detached: true,
  });
  // At once: what the shell has started by then keeps its own.
  if (options.givesWay && child.pid) lowerPriority(constants.priority.PRIORITY_BELOW_NORMAL, child.pid);
  const { stdout, stderr } = child as { stdout: Readable; stderr: Readable };
  const script = child.stdio[3] as Writable | undefined;
  // The shell may end before it has read everything, for instance when it is killed.
  script?.on("error", () => {});
  script?.end(piped);
  const group = child.pid ?? 0;
  if (group) trackGroup(group);
  const finished = waitForEnd(child, stdout, stderr).finally(() => {
    if (options.keepBackground) releaseGroup(group);
  });
  return { group, stdout, stderr, finished, end: () => group && endGroup(group) };
}
