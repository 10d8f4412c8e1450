/**
 * Programs that the user has installed for themselves are on the PATH of their login shell, which an application that
 * was started from the desktop doesn't get.
 */
import { execFile } from "node:child_process";
import path from "node:path";
import { userEnvironment } from "./shell.ts";

const LONGEST_MS = 5000;
/** Start-up files may print what they like around it. */
const MARK = "\u0002tarnwick-path\u0002";

function askShell(shell: string): Promise<string> {
  return new Promise((resolve) => {
    const command = `printf '%s' '${MARK}'; printenv PATH; printf '%s' '${MARK}'`;
    const child = execFile(
      shell,
      ["-lic", command],
      // Start-up files may start programs that stay.
      { env: userEnvironment(), timeout: LONGEST_MS, killSignal: "SIGKILL" },
      (_error, stdout) => resolve(stdout.split(MARK)[1]?.trim() ?? ""),
    );
    child.stdin?.end();
  });
}

/** Adds what the shell knows behind what this process was started with. */
export async function takeLoginPath(env: NodeJS.ProcessEnv = process.env): Promise<void> {
  if (process.platform === "win32" || !env.SHELL) return;
  const own = (env.PATH ?? "").split(path.delimiter).filter(Boolean);
  const more = (await askShell(env.SHELL)).split(path.delimiter).filter((folder) => path.isAbsolute(folder));
  env.PATH = [...new Set([...own, ...more])].join(path.delimiter);
}
