import { pathOnHost } from "../../lib/folderAddress.ts";
import { parentPath, pathWithin } from "../../lib/paths.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";
import { restoreScript } from "./checkpoints.ts";
import { type GitActionResult, runAction, runScript } from "./run.ts";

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
  const file = pathWithin(pathOnHost(root || getWorkspaceRoot()), path);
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
  return runAction(`${removeScript(file)} && git --literal-pathspecs reset -q -- ${quoted} 2>&1`, root);
}

/** Folders that hold nothing any more go with the file. */
function removeScript(file: string): string {
  const folder = parentPath(file);
  const tidy = folder && ` && { rmdir -p -- ${quoteShellArg(folder)} 2>/dev/null || true; }`;
  return `rm -f -- ${quoteShellArg(file)} 2>&1${tidy}`;
}

/** A file's text as it was; null when there was none, undefined when the snapshot can't tell. */
export async function readSnapshotFile(
  path: string,
  root: string,
  ref: string,
): Promise<string | null | undefined> {
  const file = pathWithin(pathOnHost(root), path);
  if (!file) return undefined;
  const [commit, name] = [quoteShellArg(`${ref}^{commit}`), quoteShellArg(`${ref}:./${file}`)];
  const { code, stdout } = await runScript(
    `git rev-parse --verify --quiet ${commit} >/dev/null || exit ${NO_SNAPSHOT}
git cat-file -e ${name} 2>/dev/null || exit ${NOT_IN_SNAPSHOT}
git cat-file --filters ${name}`,
    root,
  );
  if (code === 0) return stdout;
  return code === NOT_IN_SNAPSHOT ? null : undefined;
}
