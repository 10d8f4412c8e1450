import { LIST_ALL_FILES, MAX_DEPTH, readAllFiles, SKIPPED_FOLDERS } from "../../lib/fileListing.ts";
import type { TreeEntry } from "../../lib/orchestratorApi.ts";
import { isVirtualRoot, virtualFiles } from "../orchestrator/virtualFiles.ts";
import { exec, listTree } from "../orchestrator/workspace.ts";
import { asSettings, getWorkspaceModel } from "./model.ts";
import { getWorkspaceRoot } from "./root.ts";

const HIDDEN_NAMES = [".git", ".svn", ".hg", "CVS", ".DS_Store", "Thumbs.db"];

/** Names that file views leave out. Only plain names of the workspace's "files.exclude" count, no patterns. */
export function getExcludedNames(): string[] {
  const excluded = new Map(HIDDEN_NAMES.map((name) => [name, true]));
  for (const [pattern, value] of Object.entries(asSettings(getWorkspaceModel().settings["files.exclude"]))) {
    const name = pattern
      .replace(/^\*\*\//, "")
      .replace(/\/\*\*$/, "")
      .replace(/\/$/, "");
    if (name && !/[/*]/.test(name)) excluded.set(name, Boolean(value));
  }
  return [...excluded].flatMap(([name, isExcluded]) => (isExcluded ? [name] : []));
}

interface ListedFiles {
  own: string[];
  /** By git. */
  ignored: string[];
  /** There are more of them. */
  isCut?: boolean;
}

/** In few processes for the whole tree; null where that can't be had. */
async function listWithRipgrep(root: string): Promise<ListedFiles | null> {
  if (!root) return null;
  const result = await exec(LIST_ALL_FILES, "", root).catch(() => null);
  if (result?.code !== 0 || !result.stdout) return null;
  const { own, ignored } = readAllFiles(result.stdout);
  return { own: upperFirst(own), ignored: upperFirst(ignored) };
}

const FOLDERS_AT_ONCE = 16;

/**
 * Paths of the files in the root and in the folders that `enter` lets in, level by level. Folders that can't
 * be read are left out. Links that lead in a circle make folders without end: of those, too, it looks at no more than about
 * as many.
 */
export async function walkTree(
  enter: (folder: TreeEntry) => boolean,
  limit: number,
  root?: string,
): Promise<string[]> {
  const files: string[] = [];
  let level = [""];
  let looked = 0;
  while (level.length > 0 && looked < limit) {
    looked += level.length;
    const next: string[] = [];
    for (let i = 0; i < level.length && files.length < limit; i += FOLDERS_AT_ONCE) {
      const batch = level.slice(i, i + FOLDERS_AT_ONCE);
      const listed = await Promise.all(batch.map((folder) => listTree(folder, root).catch(() => [])));
      for (const entry of listed.flat()) {
        if (!entry.is_dir) files.push(entry.path);
        else if (enter(entry)) next.push(entry.path);
      }
    }
    level = next.slice(0, limit);
  }
  return files.slice(0, limit);
}

const isWalked = ({ name, path }: TreeEntry) =>
  !SKIPPED_FOLDERS.has(name) && path.split("/").length <= MAX_DEPTH;

const upperFirst = (paths: readonly string[]) =>
  paths
    .map((path) => ({ path, depth: path.split("/").length }))
    .sort((a, b) => a.depth - b.depth)
    .map(({ path }) => path);

/** So many names can be searched at every key. */
export const MAX_LISTED_FILES = 200_000;

async function listFiles(limit: number, root: string): Promise<ListedFiles> {
  if (isVirtualRoot(root)) {
    const { paths, isCut } = await (await virtualFiles()).listFiles(root);
    return { own: upperFirst(paths), ignored: [], isCut };
  }
  return (await listWithRipgrep(root)) ?? { own: await walkTree(isWalked, limit, root), ignored: [] };
}

/** Paths of the files below the root, those of the upper folders first, and last what git ignores. */
export async function listAllFiles(limit = MAX_LISTED_FILES, root = getWorkspaceRoot()): Promise<string[]> {
  if (limit <= 0) return [];
  const { own, ignored, isCut } = await listFiles(limit, root);
  const paths = [...own, ...ignored].slice(0, limit);
  if (isCut) cutLists.add(paths);
  return paths;
}

/** Lists that GitHub has cut. */
const cutLists = new WeakSet<object>();
/** Whether there are more files than `listAllFiles` has answered. */
export const isCutList = (paths: readonly string[]): boolean =>
  paths.length >= MAX_LISTED_FILES || cutLists.has(paths);

/** What the project itself is made of. */
export async function listOwnFiles(root: string): Promise<string[]> {
  const { own } = await listFiles(MAX_LISTED_FILES, root);
  return own.slice(0, MAX_LISTED_FILES);
}
