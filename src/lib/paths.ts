/** Path texts, both of folders on this computer and of files relative to a root ("/" between segments). */

export function withoutTrailingSeparators(path: string): string {
  return path.replace(/[/\\]+$/, "");
}

/** Last "/"-segment; trailing "/" don't count. The path itself when nothing else is left. */
export function baseName(path: string): string {
  return path.replace(/\/+$/, "").split("/").pop() || path;
}

/** Last segment of a path that may come from any system, split at "/" and "\". */
export function lastSegment(path: string): string {
  return withoutTrailingSeparators(path).split(/[/\\]/).pop() || path;
}

/** All but the last segment; "" for a top-level name. */
export function parentPath(path: string): string {
  return path.split("/").slice(0, -1).join("/");
}

/** The last `count` segments. */
export function pathTail(path: string, count: number): string {
  return path.split("/").filter(Boolean).slice(-count).join("/") || path;
}

/** Joins with one "/"; an empty root leaves the path as it is. */
export function joinPath(root: string, path: string): string {
  return root ? `${root.replace(/\/+$/, "")}/${path}` : path;
}
