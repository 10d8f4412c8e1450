import { pathOnHost } from "../../lib/folderAddress.ts";
import { joinPath, withoutTrailingSeparators } from "../../lib/paths.ts";
import { getWorkspaceRoot } from "./root.ts";

/** Where an entry of a file tree lies on disk; also for an agent's worktree, whose path is relative. */
export const absolutePathOf = (entry: { path: string }, root?: string): string =>
  joinPath(root ?? getWorkspaceRoot(), entry.path);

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
