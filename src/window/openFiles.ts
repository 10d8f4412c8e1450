/** Files that the user opens with Tarnwick in another program, or names when they start it. */
import type { OpenedFile } from "../lib/bridgeTypes.ts";
import { holdsFile } from "../lib/paths.ts";
import { openRepository } from "../services/repos/index.ts";
import { getWorkspaceFolders } from "../services/workspace/index.ts";
import { openEditorTab } from "../workbench/index.ts";
import { showMainView } from "./mainView.ts";

/** In the open folder if it holds the first one, else in the project of that. */
export async function openFiles(files: readonly OpenedFile[]): Promise<void> {
  const [first] = files;
  if (!first) return;
  showMainView("editor");
  if (!getWorkspaceFolders().some(({ root }) => holdsFile(root, first.path))) {
    openRepository(first.project);
    // The tabs that were open there come back first.
    await Promise.resolve();
  }
  for (const { path } of files) openEditorTab(path);
}
