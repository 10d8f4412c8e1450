/**
 * Programs that the user has installed for themselves are on the PATH of their login shell, which an application that
 * was started from the desktop doesn't get.
 */
import { execFile } from "node:child_process";
import { readdirSync } from "node:fs";
import path from "node:path";
import { placesIn } from "../../system/childEnv.ts";
import { userEnvironment } from "./shell.ts";

const LONGEST_MS = 5000;
/** Start-up files may print what they like around it. */
const MARK = "\u0002tarnwick-path\u0002";

interface ShellPlaces {
  PATH?: string | undefined;
  LD_LIBRARY_PATH?: string | undefined;
}
/** As the user's start-up files leave them. */
let ofShell: ShellPlaces = {};

function askShell(shell: string): Promise<ShellPlaces> {
  return new Promise((resolve) => {
    const command = `printf '%s' '${MARK}'; printenv PATH; printf '%s' '${MARK}'; printenv LD_LIBRARY_PATH; printf '%s' '${MARK}'`;
    const child = execFile(
      shell,
      ["-lic", command],
      // Start-up files may start programs that stay.
      { env: userEnvironment(), timeout: LONGEST_MS, killSignal: "SIGKILL" },
      (_error, stdout) => {
        const [, programs, libraries] = stdout.split(MARK);
        resolve({ PATH: programs?.trim(), LD_LIBRARY_PATH: libraries?.replace(/\n$/, "") || undefined });
      },
    );
    child.stdin?.end();
  });
}

/** Adds what the shell knows behind what this process was started with. */
export async function takeLoginPath(env: NodeJS.ProcessEnv = process.env): Promise<void> {
  if (process.platform === "win32" || !env.SHELL) return;
  const own = placesIn(env.PATH).filter(Boolean);
  ofShell = await askShell(env.SHELL);
  const more = placesIn(ofShell.PATH).filter((folder) => path.isAbsolute(folder));
  env.PATH = [...new Set([...own, ...more])].join(path.delimiter);
}

function filesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/**
 * What the user's shell would take out of a folder when its prompt asks git: their lists of places may name whatever
 * folder they are in.
 */
export function findInReach(folder: string): string[] {
  const look = (name: keyof ShellPlaces, wanted: RegExp) =>
    // A terminal begins with this process's own, which a login shell may set anew.
    [...new Set([process.env[name], ofShell[name]].flatMap((list) => (list ? placesIn(list) : [])))]
      .filter((place) => !path.isAbsolute(place))
      .map((place) => path.join(folder, place))
      .flatMap((place) =>
        filesIn(place).flatMap((name) => (wanted.test(name) ? [path.join(place, name)] : [])),
      );
  return [...look("PATH", /^git$/), ...look("LD_LIBRARY_PATH", /\.so(\.\d+)*$/)];
}
