import { createState } from "../lib/createState.ts";
import { changedPath } from "../services/git/paths.ts";
import { getGitStatus } from "../services/git/status.ts";
import { getWorkspaceRoot } from "../services/workspace/index.ts";
import { openEditorTab, wholeRoot } from "../workbench/index.ts";
import { showMainView } from "./mainView.ts";

/** The changed file that is looked at, as git names it. */
export const changedFile = createState<{ file: { path: string; root: string } | null }>({ file: null });

const normalized = (path: string) => path.replaceAll("\\", "/").replace(/^\.\//, "").replace(/\/+$/, "");

/** Equal, or one is absolute and ends with the other. */
export function pathsMatchLoose(a: string, b: string): boolean {
  const [one, other] = [normalized(a), normalized(b)];
  if (!one || !other) return false;
  const endsWith = (whole: string, end: string) =>
    whole.startsWith("/") && !end.startsWith("/") && whole.endsWith(`/${end}`);
  return one === other || endsWith(one, other) || endsWith(other, one);
}

/** A file that a conversation names: its changes when it has some, else the file in the editor. */
export async function openFromAgents(path: string, root = ""): Promise<void> {
  const at = wholeRoot(root) || getWorkspaceRoot();
  const status = await getGitStatus(at).catch(() => null);
  const change = status?.changes.find((other) => pathsMatchLoose(changedPath(other.path), path));
  if (change) {
    changedFile.set({ file: { path: change.path, root: at } });
    return;
  }
  openEditorTab(path, root);
  showMainView("editor");
}
