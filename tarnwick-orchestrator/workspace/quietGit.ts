import { OFFLINE_GIT } from "../../src/lib/offlineGit.ts";
import { isNoted, prepareLook } from "./gitLooks.ts";
import { runAlone, runTogether } from "./gitRuns.ts";

/** Of a trusted repository's own programs only its filters: files can't be compared without. Threads read a large index sooner. */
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

/** All looks of the service itself. They start nothing of a repository that the user doesn't trust, and reach no server. */
export async function quietGit(
  folder: string,
  args: readonly string[],
  { index, repository, input, timeout }: GitOptions = {},
): Promise<Buffer> {
  const look = repository ? null : await prepareLook(folder, isNoted);
  const env = {
    ...OFFLINE_GIT,
    LC_ALL: "C",
    ...look?.env,
    // Only an index of its own may be locked, and remember what was seen.
    ...(index ? { GIT_INDEX_FILE: index, GIT_OPTIONAL_LOCKS: "1" } : { GIT_OPTIONAL_LOCKS: "0" }),
    ...(repository && { GIT_DIR: repository, GIT_WORK_TREE: folder }),
  };
  const run = { folder, args: [...QUIET, ...args], env };
  return input || timeout ? runAlone(run, { input, timeout }) : runTogether(run);
}
