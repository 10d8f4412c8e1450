/** Where git keeps its records, found as git itself finds them but without starting it. */
import { accessSync, constants, readFileSync, realpathSync, statSync } from "node:fs";
import path from "node:path";
import { repositoryOf } from "../../system/repositoryOf.ts";
import { isInside, realPlace, standingAt } from "./roots.ts";

export interface GitFolder {
  /** Holds HEAD and the index of one work tree. */
  folder: string;
  /** The work tree, unless the settings name another. */
  top: string;
}

const exists = (file: string): boolean => standingAt(file) !== undefined;
const isFile = (file: string): boolean => statSync(file, { throwIfNoEntry: false })?.isFile() ?? false;
export function isExecutable(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return isFile(file);
  } catch {
    return false;
  }
}

/** git also finds names that are no valid text, but we would look elsewhere. */
function checkName(name: string): string {
  if (name.includes("\uFFFD")) throw new Error(`git's records can't be checked: “${name}” is no valid name.`);
  return name;
}

/** The path that a file consists of, but for line ends behind it; null without the file. */
function readPath(file: string): string | null {
  if (!isFile(file)) return null;
  const text = readFileSync(file, "utf8");
  let end = text.length;
  while (end > 0 && /[\r\n]/.test(text.charAt(end - 1))) end--;
  return checkName(text.slice(0, end).split("\0", 1)[0] ?? "");
}

/**
 * Where a path leads that git's records name: behind a link, ".." leads on from the link's own target. The last part is
 * left as it is named, since what lies in a linked file is again seen from the link.
 */
export function placeNamed(from: string, name: string): string {
  const written = path.isAbsolute(name) ? name : `${from}/${name}`;
  const above = path.dirname(written);
  try {
    // Only the native one leaves the path as it is written.
    return path.join(realpathSync.native(above), path.basename(written));
  } catch {
    return path.join(realPlace(above), path.basename(written));
  }
}

/** What several work trees of one repository share; the folder itself for the first of them. */
export const commonFolder = (folder: string): string =>
  placeNamed(folder, readPath(path.join(folder, "commondir")) ?? ".");

/** The records of the work tree with this top folder. */
export function gitFolderIn(top: string): GitFolder | null {
  const entry = path.join(checkName(top), ".git");
  if (exists(path.join(entry, "HEAD"))) return { folder: entry, top };
  const text = readPath(entry);
  return text?.startsWith("gitdir: ")
    ? { folder: placeNamed(top, text.slice("gitdir: ".length)), top }
    : null;
}

/** From the folder upwards, whatever git might take for its records; it may pass some of them over. */
export function gitFoldersAbove(folder: string): GitFolder[] {
  const above = path.dirname(folder);
  const here = [gitFolderIn(folder), exists(path.join(folder, "HEAD")) ? { folder, top: folder } : null];
  return [...here.filter((found) => found !== null), ...(above === folder ? [] : gitFoldersAbove(above))];
}

/**
 * Whether the user has trusted the repository with the folder: it begins there or above, is a copy of such a one or one
 * of its submodules. Nothing belongs to "".
 */
export function belongsTo(known: string): (found: GitFolder) => boolean {
  if (!known) return () => false;
  const trusted = realPlace(known);
  const own = gitFolderIn(trusted);
  return ({ folder, top }) =>
    isInside(top, trusted) || (own !== null && isInside(commonFolder(own.folder), commonFolder(folder)));
}

/** Whether a folder is part of the project that the user trusts above it. Anything else there may have come later. */
export function isPartOf(trusted: string, folder: string): boolean {
  const repository = gitFolderIn(repositoryOf(realPlace(folder)));
  return repository !== null && belongsTo(trusted)(repository);
}
