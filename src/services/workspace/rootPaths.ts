import { pathOnHost } from "../../lib/folderAddress.ts";
import { joinPath, withoutTrailingSeparators } from "../../lib/paths.ts";
import { getWorkspaceRoot } from "./root.ts";

/**
 * Where an entry of a file tree lies on disk; also for an agent's worktree, whose path is relative, and for a change
 * beside the root, such as "../lib/a.ts".
 */
export function absolutePathOf(entry: { path: string }, root = getWorkspaceRoot()): string {
  let [folder, { path }] = [root, entry];
  while (folder && path.startsWith("../")) {
    folder = withoutTrailingSeparators(folder).replace(/\/[^/]*$/, "");
    path = path.slice(3);
  }
  return joinPath(folder, path);
}

/** The path as the active root's files are named; one outside stays as it is. */
export function toRootRelative(path: string): string {
  const root = withoutTrailingSeparators(getWorkspaceRoot());
  if (!root || (path !== root && !path.startsWith(`${root}/`))) return pathOnHost(path);
  return path.slice(root.length).replace(/^\/+/, "");
}

/** "@src/a.ts @README.md", as a prompt names files. */
export const pathsToMentions = (paths: readonly string[]): string =>
  paths
    .map((path) => toRootRelative(path).trim())
    .filter(Boolean)
    .map((path) => `@${path}`)
    .join(" ");
