/** `github://` roots as the rest of the application sees them: opened like a folder, read and edited. */
import { provideVirtualFiles } from "../orchestrator/virtualFiles.ts";
import { addRepo } from "../repos/registry.ts";
import { selectRepo } from "../repos/selection.ts";
import { leaveWorkspaceWithout } from "../workspace/folders.ts";
import { listGitHubTree, readGitHubFile } from "./files.ts";
import { getPendingContent, stagePendingEdit } from "./pendingChanges.ts";
import { getShownCommit } from "./refs.ts";
import { makeGitHubRootUri, requireGitHubRoot } from "./rootUri.ts";

export { isVirtualRoot as isGitHubRoot } from "../orchestrator/virtualFiles.ts";

export function openGitHubRemote(owner: string, repo: string, ref = ""): string {
  const root = makeGitHubRootUri(owner, repo, ref);
  leaveWorkspaceWithout(root);
  addRepo(root);
  selectRepo(root);
  return root;
}

/** The commit in which each file was last looked at. Whoever writes one has looked at it just before. */
const seenIn = new Map<string, string>();
const keyOf = (root: string, path: string) => `${root}\0${path}`;

provideVirtualFiles({
  listTree: listGitHubTree,
  async readFile(root, path) {
    const content = getPendingContent(root, path);
    if (content !== null) return { path, content };
    const parts = requireGitHubRoot(root);
    const commit = await getShownCommit(parts);
    // Also for a file that isn't there: somebody else may create it before this user does.
    return readGitHubFile(parts, path, commit).finally(() => seenIn.set(keyOf(root, path), commit));
  },
  async writeFile(root, path, content) {
    const base = seenIn.get(keyOf(root, path)) ?? (await getShownCommit(requireGitHubRoot(root)));
    stagePendingEdit(root, path, content, base);
  },
});
