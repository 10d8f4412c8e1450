/** `github://` roots as the rest of the application sees them: opened like a folder, read and edited. */
import { provideVirtualFiles } from "../orchestrator/virtualFiles.ts";
import { addRepo } from "../repos/registry.ts";
import { selectRepo } from "../repos/selection.ts";
import { leaveWorkspaceWithout } from "../workspace/folders.ts";
import { listGitHubTree, readGitHubFile } from "./files.ts";
import { getPendingContent, stagePendingEdit } from "./pendingChanges.ts";
import { makeGitHubRootUri } from "./rootUri.ts";

export { isVirtualRoot as isGitHubRoot } from "../orchestrator/virtualFiles.ts";

export function openGitHubRemote(owner: string, repo: string, ref = ""): string {
  const root = makeGitHubRootUri(owner, repo, ref);
  leaveWorkspaceWithout(root);
  addRepo(root);
  selectRepo(root);
  return root;
}

provideVirtualFiles({
  listTree: listGitHubTree,
  async readFile(root, path) {
    const content = getPendingContent(root, path);
    return content === null ? readGitHubFile(root, path) : { path, content };
  },
  writeFile: stagePendingEdit,
});
