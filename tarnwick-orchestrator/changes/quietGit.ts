import { runAlone, runTogether } from "./gitRuns.ts";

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

export function quietGit(
  folder: string,
  args: readonly string[],
  { index, repository, input, timeout }: GitOptions = {},
): Promise<Buffer> {
  const env = {
    LC_ALL: "C",
    ...(index ? { GIT_INDEX_FILE: index } : { GIT_OPTIONAL_LOCKS: "0" }),
    ...(repository && { GIT_DIR: repository, GIT_WORK_TREE: folder }),
  };
  const run = { folder, args: [...QUIET, ...args], env };
  return input || timeout ? runAlone(run, { input, timeout }) : runTogether(run);
}
