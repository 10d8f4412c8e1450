/** Multi-root `.code-workspace` files: read leniently, written in one canonical form. */

import { readFile } from "node:fs/promises";
import path from "node:path";
import type {
  WorkspaceFileData,
  WorkspaceFolderEntry,
  WorkspaceSaveModel,
  WorkspaceSaveResult,
} from "../src/lib/bridgeTypes.ts";
import { recordOf } from "../src/lib/isRecord.ts";
import { parseJsonc } from "../src/lib/jsonc.ts";
import { messageOf } from "../src/lib/messageOf.ts";
import { writeFileAtomic } from "../system/atomicFile.ts";

/**
 * Ignores case, so Team.CODE-WORKSPACE is recognised and gets the name Team.
 */
const EXTENSION = /\.code-workspace$/i;
/** Roots that are not folders on this machine are kept as they are. */
const ELSEWHERE = /^(github|ssh):\/\//;

export const isWorkspaceFile = (file: string): boolean => EXTENSION.test(file);
/**
 * The first matching argument wins; whether the file exists is not looked at here.
 */
export const workspaceFromArgv = (args: readonly string[]): string | undefined => args.find(isWorkspaceFile);
export const workspaceNameFromFile = (file: string): string => path.basename(file).replace(EXTENSION, "");

/**
 * Problems come back as an error text instead of a rejection, so callers must look for the error
 * field.
 */
export async function readWorkspaceFile(file: string): Promise<WorkspaceFileData | { error: string }> {
  try {
    const stored = parseJsonc(await readFile(file, "utf8")) as { folders?: unknown; settings?: unknown };
    // The cast above checks nothing. If the file holds just null, this access throws, and the
    // catch below turns it into an error text.
    const settings = stored.settings;
    return {
      file,
      name: workspaceNameFromFile(file),
      folders: readFolders(stored.folders, path.dirname(file)),
      settings: recordOf(settings),
    };
  } catch (error) {
    return { error: messageOf(error) };
  }
}

/**
 * Keyed by the resolved path: the first entry for a folder wins, its name included, and the order
 * of the file is kept.
 */
function readFolders(stored: unknown, base: string): WorkspaceFolderEntry[] {
  const folders = new Map<string, WorkspaceFolderEntry>();
  for (const entry of Array.isArray(stored) ? stored : []) {
    if (typeof entry?.path !== "string" || entry.path === "") continue;
    // Relative paths count from the workspace file's own folder: with base /w/team, "../sibling"
    // becomes /w/sibling. Resolving also drops a trailing slash, which lets duplicates be found.
    const folder = ELSEWHERE.test(entry.path) ? entry.path : path.resolve(base, entry.path);
    if (folders.has(folder)) continue;
    const name = typeof entry.name === "string" && entry.name ? entry.name : path.basename(folder);
    folders.set(folder, { path: folder, name });
  }
  return [...folders.values()];
}

export async function writeWorkspaceFile(
  file: string,
  model: WorkspaceSaveModel,
): Promise<WorkspaceSaveResult> {
  try {
    const base = path.dirname(file);
    const stored: Record<string, unknown> = {
      folders: (model.folders ?? []).map((folder) => writeFolder(folder, base)),
    };
    // Empty settings are left out; reading such a file gives an empty object again.
    if (model.settings && Object.keys(model.settings).length > 0) stored.settings = model.settings;
    await writeFileAtomic(file, `${JSON.stringify(stored, null, "\t")}\n`);
    return { ok: true, file, name: workspaceNameFromFile(file) };
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}

function writeFolder(folder: WorkspaceFolderEntry, base: string): { path: string; name?: string } {
  // With base /w, /w/src/web becomes src/web, and /w itself gives an empty string, written as ".".
  // Separators become slashes on every system, so the file can be moved between them.
  const written = ELSEWHERE.test(folder.path)
    ? folder.path
    : path.relative(base, folder.path).split(path.sep).join("/") || ".";
  // The same default as in readFolders, so a name left out here is restored on reading.
  const named = folder.name && folder.name !== path.basename(folder.path);
  return named ? { path: written, name: folder.name } : { path: written };
}
