import { pathWithin } from "../../lib/paths.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";
import { restoreScript } from "./checkpoints.ts";
import { type GitActionResult, quoteShellArg, runAction, runScript } from "./run.ts";

const NOT_IN_SNAPSHOT = 4;
const NO_SNAPSHOT = 5;

/**
 * Undoes what an agent did to one file. A file that the snapshot lacks is deleted only when the agent
 * created it; otherwise it was the user's, and nothing could bring it back.
 */
export async function revertFileToSnapshot(
  path: string,
  created: boolean,
  root?: string,
  ref = "HEAD",
): Promise<GitActionResult> {
  const file = pathWithin(root || getWorkspaceRoot(), path);
  if (!file) return { ok: false, output: `${path} lies outside the folder.` };
  const quoted = quoteShellArg(file);
  const { code } = await runScript(
    `git cat-file -e ${quoteShellArg(`${ref}:./${file}`)} 2>/dev/null && exit 0
git rev-parse --verify --quiet ${quoteShellArg(`${ref}^{commit}`)} >/dev/null && exit ${NOT_IN_SNAPSHOT}
[ ${quoteShellArg(ref)} = HEAD ] && git rev-parse --git-dir >/dev/null && exit ${NOT_IN_SNAPSHOT}
exit ${NO_SNAPSHOT}`,
    root,
  );
  if (code === 0) return runAction(restoreScript(ref, quoted), root);
  if (code !== NOT_IN_SNAPSHOT) return { ok: false, output: `The snapshot ${ref} no longer exists.` };
  if (!created) {
    return {
      ok: false,
      output: `${path} was untracked when this session started, so there is no snapshot of it to restore. Undo it by hand, or restore a checkpoint.`,
    };
  }
  return runAction(
    `rm -f -- ${quoted} 2>&1 && git --literal-pathspecs reset -q -- ${quoted} 2>&1 && echo reverted`,
    root,
  );
}
