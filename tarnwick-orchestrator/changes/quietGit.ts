import { execFile } from "node:child_process";
import path from "node:path";
import { promisify } from "node:util";
import { commandEnvironment } from "../workspace/shell.ts";

const run = promisify(execFile);
const MAX_OUTPUT = 512 * 1024 * 1024;
/** Nothing that the repository's settings name is to be started for a look. */
const QUIET = ["-c", "core.fsmonitor=false", "-c", "core.hooksPath=/dev/null", "--literal-pathspecs"];

/** `index`: another one than the user's. */
export async function quietGit(folder: string, args: readonly string[], index?: string): Promise<Buffer> {
  const env = {
    ...commandEnvironment(),
    LC_ALL: "C",
    ...(index ? { GIT_INDEX_FILE: index } : { GIT_OPTIONAL_LOCKS: "0" }),
  };
  const options = { cwd: folder, env, maxBuffer: MAX_OUTPUT, encoding: "buffer" as const };
  return (await run("git", [...QUIET, ...args], options)).stdout;
}

export interface CommittedFile {
  content: Buffer;
  mode: "100644" | "100755" | "120000";
}

/** A file as it would be checked out from a commit; null when that has no such file. */
export async function readCommitted(
  folder: string,
  commit: string,
  file: string,
): Promise<CommittedFile | null> {
  if (!commit) return null;
  const name = `./${path.relative(folder, file)}`;
  const entry = (await quietGit(folder, ["ls-tree", "-z", commit, "--", name])).toString();
  const [, mode, id = ""] = /^(\d+) blob (\w+)\t/.exec(entry) ?? [];
  if (!mode) return null;
  const isLink = mode === "120000";
  const content = await quietGit(folder, [
    "cat-file",
    ...(isLink ? ["blob", id] : ["--filters", `${commit}:${name}`]),
  ]);
  return { content, mode: mode as CommittedFile["mode"] };
}
