/**
 * Start-up files of the user's login shell say where their programs are and what these need. An application that was
 * started from the desktop gets none of it, nor does the service on a computer that is reached over SSH.
 */
import { execFile } from "node:child_process";
import path from "node:path";
import { quoteShellArg } from "../../src/lib/quoteShellArg.ts";
import { accountShell } from "../../system/accountShell.ts";
import { placesIn, withoutSecrets } from "../../system/childEnv.ts";
import { userEnvironment } from "./shell.ts";

const LONGEST_MS = 5000;
/** Start-up files may take a while, and whoever lacks a program may never install it. */
const RENEW_MS = 2 * 60_000;
/** Start-up files may print what they like around it. */
const MARK = "\u0002tarnwick-environment\u0002";

type Environment = Record<string, string | undefined>;
let askedAt = Number.NEGATIVE_INFINITY;

function readEnvironment(text: string): Environment {
  try {
    return JSON.parse(text) as Environment;
  } catch {
    // The shell has ended too early.
    return {};
  }
}

/** Asks for the environment of a terminal on a desktop: a login has its own start-up files, and not every shell reads the others, too. */
function askShell(shell: string): Promise<Environment> {
  return new Promise((resolve) => {
    const tell = `${quoteShellArg(process.execPath)} -p 'JSON.stringify(process.env)'`;
    const inTerminal = quoteShellArg(`printf '%s' '${MARK}'; ${tell}; printf '%s' '${MARK}'`);
    const child = execFile(
      shell,
      ["-lc", `exec ${quoteShellArg(shell)} -ic ${inTerminal}`],
      // Start-up files may start programs that stay.
      { env: userEnvironment(), timeout: LONGEST_MS, killSignal: "SIGKILL" },
      (_error, stdout) => resolve(readEnvironment(stdout.split(MARK)[1] ?? "")),
    );
    child.stdin?.end();
  });
}

/** What the shell says of itself, and where libraries are found: this process may need others. */
const LEFT_OUT = /^(PWD|OLDPWD|SHLVL|_|TERM|LD_LIBRARY_PATH|DYLD_\w+)$/;

/**
 * Adds what the shell knows to what this process was started with. Programs are found as in the user's terminal, and first
 * where only this start names places, as from an activated environment.
 */
export async function takeLoginEnvironment(env: NodeJS.ProcessEnv = process.env): Promise<void> {
  const shell = env.SHELL || accountShell();
  if (process.platform === "win32" || !shell) return;
  askedAt = performance.now();
  const ofShell = await askShell(shell);
  const ofUser = placesIn(ofShell.PATH).filter((folder) => path.isAbsolute(folder));
  const own = placesIn(env.PATH).filter((folder) => folder && !ofUser.includes(folder));
  env.PATH = [...new Set([...own, ...ofUser])].join(path.delimiter);
  for (const [name, value] of Object.entries(withoutSecrets(ofShell)))
    if (!LEFT_OUT.test(name)) env[name] ??= value;
}

/** Whoever installs a program may get a new place for it. */
export async function renewLoginEnvironment(): Promise<void> {
  if (performance.now() - askedAt > RENEW_MS) await takeLoginEnvironment();
}
