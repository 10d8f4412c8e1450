import { type ExecFileException, execFile } from "node:child_process";
import { statSync } from "node:fs";
import path from "node:path";
import { promisify } from "node:util";
import { OFFLINE_GIT } from "../../src/lib/offlineGit.ts";
import { commandEnvironment } from "./shell.ts";

const run = promisify(execFile);
const MAX_OUTPUT = 512 * 1024 * 1024;

/** Views ask every second or two, and git takes a moment: an answer holds while the file stays as it is. */
const answers = new Map<string, { state: string; entries: Promise<string[]> }>();
const NONE: string[] = [];

/** Asks once, and answers the same list as long as the file is the same. */
export async function answerFor(
  file: string,
  ask: () => Promise<string[]>,
  question = file,
): Promise<string[]> {
  const stats = statSync(file, { throwIfNoEntry: false });
  if (!stats) return NONE;
  const state = [stats.ino, stats.size, stats.mtimeMs, stats.ctimeMs].join();
  const known = answers.get(question);
  if (known?.state === state) return known.entries;
  const entries = ask();
  answers.set(question, { state, entries });
  entries.catch(() => answers.delete(question));
  return entries;
}

/** What git lists of a file, asked from where no repository's settings are in force. */
export function askGit(file: string, args: string[]): Promise<string[]> {
  const options = {
    cwd: path.parse(file).root,
    env: { ...commandEnvironment(), ...OFFLINE_GIT },
    maxBuffer: MAX_OUTPUT,
  };
  return run("git", args, options).then(
    ({ stdout }) => stdout.split("\0").filter(Boolean),
    (error: ExecFileException) => {
      // What git can't read keeps it from working there at all. Whatever else ended it says nothing of the settings.
      if (typeof error.code === "number" || String(error.code) === "ENOENT") return [];
      throw error;
    },
  );
}
