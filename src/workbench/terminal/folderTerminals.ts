/**
 * A shell stays where it was started, so each opened folder gets one of its own. Those in which nothing was done go
 * with their folder.
 */
import { useEffect } from "react";
import { lastSegment } from "../../lib/paths.ts";
import { getWorkspaceRoot, onWorkspaceRootChanged } from "../../services/workspace/index.ts";

/** A terminal of another folder than the open one bears that folder's name. */
export const terminalName = (cwd: string, root: string, usual: string): string =>
  cwd === root ? usual : lastSegment(cwd) || "Home";

/**
 * While terminals are on the screen: what is typed next must meet the project that the window shows. `show` turns
 * to a terminal of the open folder; it is called when that may be another one than before.
 */
export function useFolderTerminal(shown: boolean, show: (root: string) => void): void {
  useEffect(() => {
    if (!shown) return;
    show(getWorkspaceRoot());
    return onWorkspaceRootChanged(show);
  }, [shown, show]);
}
