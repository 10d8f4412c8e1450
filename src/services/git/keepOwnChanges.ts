import { type ActionOptions, type GitActionResult, runAction } from "./run.ts";
import type { GitOperation } from "./statusParser.ts";

/**
 * Runs a script that wants all files as they were committed: the user's own changes in `names` wait in a stash meanwhile,
 * and come back if they can. The names are those of files that git knows, from the repository's top.
 */
export const keepOwnChanges = (
  names: readonly string[],
  operation: GitOperation,
  root: string | undefined,
  act: string,
  options?: ActionOptions,
): Promise<GitActionResult> =>
  names.length === 0
    ? runAction(act, root, options)
    : runAction('exec "$@"', root, {
        ...options,
        keepsFiles: true,
        program: { name: "beside", order: { names, operation, act } },
      });
