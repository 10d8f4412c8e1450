/** Path texts, both of folders on this computer and of files relative to a root ("/" between segments). */
import { hostOfFolder, pathOnHost } from "./folderAddress.ts";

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

/** Whether it is the folder or lies in it; both relative to one root. */
export const isInFolder = (path: string, folder: string): boolean =>
  path === folder || path.startsWith(`${folder}/`);

/** Joins with one "/"; an empty root leaves the path as it is. */
export function joinPath(root: string, path: string): string {
  return root ? `${root.replace(/\/+$/, "")}/${path}` : path;
}

/**
 * The path relative to the root, without "." and ".."; null when it leads outside or to the root itself. An absolute
 * path without a host is one of the root's own computer.
 */
export function pathWithin(root: string, address: string): string | null {
  const host = hostOfFolder(address);
  if (host && host !== hostOfFolder(root)) return null;
  const path = pathOnHost(address);
  const base = withoutTrailingSeparators(pathOnHost(root));
  const isAbsolute = /^([A-Za-z]:)?[/\\]|^[a-z]+:\/\//.test(path);
  if (isAbsolute && !path.startsWith(`${base}/`) && !path.startsWith(`${base}\\`)) return null;
  const segments: string[] = [];
  for (const segment of (isAbsolute ? path.slice(base.length) : path).split("/")) {
    if (segment === "..") {
      if (segments.pop() === undefined) return null;
    } else if (segment && segment !== ".") {
      segments.push(segment);
    }
  }
  return segments.join("/") || null;
}

/** Whether a file or folder, given by its whole address, lies in the folder; the same path on another computer doesn't. */
export const holdsFile = (root: string, address: string): boolean =>
  hostOfFolder(root) === hostOfFolder(address) && pathWithin(root, address) !== null;
