import { createState } from "../lib/createState.ts";
import { readHeadVersion } from "../services/git/diff.ts";
import { changedPath } from "../services/git/paths.ts";
import { getGitStatus } from "../services/git/status.ts";
import { readFileIfExists } from "../services/orchestrator/index.ts";
import { getWorkspaceRoot } from "../services/workspace/index.ts";
import { openEditorTab, wholeRoot } from "../workbench/index.ts";
import { showMainView } from "./mainView.ts";

export interface ChangedFile {
  /** The file's name in git. */
  path: string;
  root: string;
  /** Commit before the changes, when they are in the last one already. */
  base?: string;
}
/** The one that is looked at. */
export const changedFile = createState<{ file: ChangedFile | null }>({ file: null });

const normalized = (path: string) => path.replaceAll("\\", "/").replace(/^\.\//, "").replace(/\/+$/, "");

/** Equal, or one is absolute and ends with the other. */
export function pathsMatchLoose(a: string, b: string): boolean {
  const [one, other] = [normalized(a), normalized(b)];
  if (!one || !other) return false;
  const endsWith = (whole: string, end: string) =>
    whole.startsWith("/") && !end.startsWith("/") && whole.endsWith(`/${end}`);
  return one === other || endsWith(one, other) || endsWith(other, one);
}

/** Whether the file is another than in the commit. */
async function differsFrom(base: string, path: string, root: string): Promise<boolean> {
  const [before, now] = await Promise.all([
    readHeadVersion(path, root, base).catch(() => null),
    readFileIfExists(path, root).catch(() => null),
  ]);
  return now !== null && now !== (before ?? "");
}

/**
 * A file that a conversation names: its changes when it has some, else the file in the editor. `base` is the
 * commit from before the conversation.
 */
export async function openFromAgents(path: string, root = "", base?: string): Promise<void> {
  const at = wholeRoot(root) || getWorkspaceRoot();
  const status = await getGitStatus(at).catch(() => null);
  const change = status?.changes.find((other) => pathsMatchLoose(changedPath(other.path), path));
  if (change) {
    changedFile.set({ file: { path: change.path, root: at } });
    return;
  }
  if (base && (await differsFrom(base, path, at))) {
    changedFile.set({ file: { path, root: at, base } });
    return;
  }
  openEditorTab(path, root);
  showMainView("editor");
}
