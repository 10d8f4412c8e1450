import { accessSync, constants, existsSync, statSync } from "node:fs";
import path from "node:path";
import { accountShell } from "../../system/accountShell.ts";

export function defaultShell(): string {
  if (process.env.SHELL) return process.env.SHELL;
  if (process.platform === "win32") return "powershell.exe";
  return accountShell() ?? (existsSync("/bin/zsh") ? "/bin/zsh" : "/bin/sh");
}

export const isFolder = (place: string): boolean =>
  statSync(place, { throwIfNoEntry: false })?.isDirectory() ?? false;

/**
 * Throws when the program or its folder doesn't exist. The terminal library starts a process first and fails
 * inside it, which would look like a program that ended at once.
 */
export function assertCanStart(program: string, cwd: string, env: Record<string, string>): void {
  if (!isFolder(cwd)) throw new Error(`ENOENT: no such folder, '${cwd}'`);
  if (process.platform === "win32") return;
  const places = program.includes("/") ? [cwd] : (env.PATH ?? "/usr/bin:/bin").split(path.delimiter);
  if (!places.some((place) => isExecutable(path.resolve(cwd, place, program)))) {
    throw new Error(`spawn ${program} ENOENT`);
  }
}

function isExecutable(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return statSync(file).isFile();
  } catch {
    return false;
  }
}
