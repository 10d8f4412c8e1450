/**
 * The user's own programs, started without a shell. None comes out of the folder in which the application was started:
 * that may be a stranger's.
 */
import { execFile, spawn } from "node:child_process";
import { accessSync, constants } from "node:fs";
import path from "node:path";
import { placesIn, withFixedPlaces } from "../../../system/childEnv.ts";

export interface Outcome {
  code: number;
  stdout: string;
  stderr: string;
}

export function run(
  program: string,
  args: string[],
  env: NodeJS.ProcessEnv = {},
  started?: (pid: number) => void,
): Promise<Outcome> {
  return new Promise((resolve) => {
    const options = { env: { ...withFixedPlaces(process.env), ...env } };
    const child = execFile(program, args, options, (error, stdout, stderr) => {
      const code = typeof error?.code === "number" ? error.code : error ? -1 : 0;
      resolve({ code, stdout, stderr: stderr.trim() || (error?.message ?? "") });
    });
    if (child.pid) started?.(child.pid);
  });
}

/**
 * Starts a program that outlives the shell; answers its exit code, null when it couldn't be started. Nothing of
 * it is read: it may go on for days, and writing to a shell that has ended would end it too.
 */
export function runDetached(program: string, args: string[]): Promise<number | null> {
  return new Promise((resolve) => {
    const child = spawn(program, args, {
      detached: true,
      stdio: "ignore",
      env: withFixedPlaces(process.env),
    });
    child.unref();
    child.on("error", () => resolve(null));
    child.on("exit", (code) => resolve(code ?? -1));
  });
}

export function isInstalled(program: string): boolean {
  return placesIn(withFixedPlaces(process.env).PATH).some((folder) => {
    try {
      accessSync(path.join(folder, program), constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}
