/** `github://` roots as the rest of the application sees them: opened like a folder, read and edited. */
import type { FileContent } from "../../lib/orchestratorApi.ts";
import { provideVirtualFiles } from "../orchestrator/virtualFiles.ts";
import { isNotFound } from "../orchestrator/workspace.ts";
import { addRepo } from "../repos/registry.ts";
import { selectRepo } from "../repos/selection.ts";
import { leaveWorkspaceWithout } from "../workspace/folders.ts";
import { listGitHubFiles, listGitHubTree, readGitHubFile } from "./files.ts";
import { joinWithMarks } from "./joinWithMarks.ts";
import { keptByLfs } from "./lfs.ts";
import { getPendingContent, stagePendingEdit } from "./pendingChanges.ts";
import { getShownCommit } from "./refs.ts";
import { makeGitHubRootUri, requireGitHubRoot } from "./rootUri.ts";

export { isVirtualRoot as isGitHubRoot } from "../orchestrator/virtualFiles.ts";

/**
 * One root string passes through all four steps and goes back to the caller, so the registry, the
 * selection and the caller share the same key. The root is registered before it is selected.
 */
export function openGitHubRemote(owner: string, repo: string, ref = ""): string {
  const root = makeGitHubRootUri(owner, repo, ref);
  leaveWorkspaceWithout(root);
  addRepo(root);
  selectRepo(root);
  return root;
}

/** How each file was when somebody last looked at it; null where there was none. */
const seen = new Map<string, { commit: string; text: string | null; isLfs?: boolean }>();
/**
 * The NUL character keeps the halves apart: root "a" with path "bc" and root "ab" with path "c"
 * get different keys.
 */
const keyOf = (root: string, path: string) => `${root}\0${path}`;

/**
 * The commit is settled first and the file read at exactly that commit, so the two remembered
 * values belong together. A missing file is remembered as null and the error still thrown; other
 * failures leave an earlier entry untouched.
 */
async function look(root: string, path: string): Promise<FileContent> {
  const parts = requireGitHubRoot(root);
  const commit = await getShownCommit(parts);
  try {
    const { content, isLfs } = await readGitHubFile(parts, path, commit);
    seen.set(keyOf(root, path), { commit, text: content, isLfs });
    return { path, content };
  } catch (error) {
    if (isNotFound(error)) seen.set(keyOf(root, path), { commit, text: null });
    throw error;
  }
}

provideVirtualFiles({
  listTree: listGitHubTree,
  listFiles: listGitHubFiles,
  async readFile(root, path) {
    const content = getPendingContent(root, path);
    // An unsaved edit wins over the repository. The test is against null, so a file emptied by an
    // edit still counts as edited. This way doesn't update `seen`.
    return content === null ? look(root, path) : { path, content };
  },
  async writeFile(root, path, content, madeFrom) {
    const known = seen.get(keyOf(root, path));
    if (known?.isLfs) throw keptByLfs(path);
    const present = getPendingContent(root, path) ?? known?.text ?? null;
    // An edit stays tied to the commit at which the file was last looked at, even if the branch
    // has moved since. The current commit is asked for just when the file was never looked at.
    const base = known?.commit ?? (await getShownCommit(requireGitHubRoot(root)));
    // True when the text changed after the writer read it. With `madeFrom` "a", a pending "b" and
    // new content "c", "b" differs from "a", so the three are joined instead of "c" replacing "b".
    const isOlder = madeFrom !== undefined && present !== null && madeFrom !== present;
    const { text, inConflict } = isOlder
      ? await joinWithMarks(madeFrom, content, present, "somebody else")
      : { text: content, inConflict: false };
    stagePendingEdit(root, path, { text, base, inConflict });
  },
});
