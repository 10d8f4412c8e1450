import { addressBeside } from "../../lib/folderAddress.ts";
import { baseName, holdsFile, joinPath, parentPath, pathWithin } from "../../lib/paths.ts";
import { getWorkspaceFolders, getWorkspaceRoot } from "../../services/workspace/index.ts";
import type { FilePlace } from "./textDocument.ts";

/** A place in a file; a new object asks for it again. */
export interface FileRequest {
  path: string;
  /** Default: the open folder. */
  root?: string | undefined;
  /** From 1. */
  line?: number | undefined;
  column?: number | undefined;
}

/** The folder and the path in it for a file that is named by either kind of path. */
export function placeOfFile(path: string, root = getWorkspaceRoot()): FilePlace {
  const address = addressBeside(root, path);
  if (!/^(\/|[a-z]+:\/\/)/.test(address)) return { root, path: path.replace(/^(\.\/)+/, "") };
  const folders = [root, ...getWorkspaceFolders().map((folder) => folder.root)];
  const holding = folders.filter((folder) => folder && holdsFile(folder, address));
  const nearest = holding.sort((a, b) => b.length - a.length)[0];
  return nearest
    ? { root: nearest, path: pathWithin(nearest, address) ?? "" }
    : { root: parentPath(address) || "/", path: baseName(address) };
}

/** A folder of a session may be named relative to the open one. */
export const wholeRoot = (root: string): string =>
  /^\/|:\/\//.test(root) || !root ? root : joinPath(getWorkspaceRoot(), root);
