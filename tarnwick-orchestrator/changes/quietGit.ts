import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { commandEnvironment } from "../workspace/shell.ts";

const run = promisify(execFile);
const MAX_OUTPUT = 512 * 1024 * 1024;
/** Nothing that the repository's settings name is to be started for a look. With threads a large index is there sooner. */
const QUIET = [
  ...["-c", "core.fsmonitor=false", "-c", "core.hooksPath=/dev/null", "-c", "index.threads=true"],
  "--literal-pathspecs",
];

interface GitOptions {
  /** Another one than the user's. */
  index?: string;
  /** A repository that lies elsewhere, as if it were that of the folder. */
  repository?: string | undefined;
  input?: string | Buffer;
  timeout?: number;
}

export async function quietGit(
  folder: string,
  args: readonly string[],
  { index, repository, input = "", timeout = 0 }: GitOptions = {},
): Promise<Buffer> {
  const env = {
    ...commandEnvironment(),
    LC_ALL: "C",
    ...(index ? { GIT_INDEX_FILE: index } : { GIT_OPTIONAL_LOCKS: "0" }),
    ...(repository && { GIT_DIR: repository, GIT_WORK_TREE: folder }),
  };
  const options = { cwd: folder, env, maxBuffer: MAX_OUTPUT, encoding: "buffer" as const, timeout };
  const running = run("git", [...QUIET, ...args], options);
  // It may end without having read all.
  running.child.stdin?.on("error", () => {}).end(input);
  return (await running).stdout;
}
