/** What is dropped on the window where no part of it takes it: folders and files are opened. */
import { showToast } from "../app/notices/notices.ts";
import { baseName, holdsFile, parentPath } from "../lib/paths.ts";
import { registerDropZone } from "../services/dragAndDrop/index.ts";
import { listTree, registerRoot } from "../services/orchestrator/index.ts";
import { openRepository } from "../services/repos/index.ts";
import { getWorkspaceFolders } from "../services/workspace/index.ts";
import { openEditorTab } from "../workbench/index.ts";
import { showMainView } from "./mainView.ts";

export const takeDroppedPaths = (onFailure: (error: unknown) => void): (() => void) =>
  // What is dragged within the window and let go beside its goal stays where it is.
  registerDropZone(document.body, (paths, files) => files && void openPaths(paths).catch(onFailure));

async function openPaths(paths: readonly string[]): Promise<void> {
  const strange: string[] = [];
  for (const path of paths) {
    const home = getWorkspaceFolders().find(({ root }) => holdsFile(root, path));
    if (home) {
      openEditorTab(path, home.root);
      showMainView("editor");
    } else strange.push(path);
  }
  const [first] = strange;
  if (!first) return;
  await registerRoot(first);
  // Only of a folder there is a list.
  if (await listTree("", first).catch(() => null)) return openRepository(first);
  showToast({
    text: `${baseName(first)} lies outside the open folder.`,
    action: { label: "Open its folder", run: () => openRepository(parentPath(first)) },
  });
}
