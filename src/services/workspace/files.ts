import { listTree } from "../orchestrator/workspace.ts";
import { asSettings, getWorkspaceModel } from "./model.ts";

const HIDDEN_NAMES = [".git", ".svn", ".hg", "CVS", ".DS_Store", "Thumbs.db"];
const SKIPPED_FOLDERS = new Set([
  "node_modules",
  ".git",
  "dist",
  "build",
  "target",
  ".next",
  ".venv",
  "__pycache__",
]);
const MAX_DEPTH = 12;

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

/** Paths of the files below the root, folder by folder; folders that can't be read are left out. */
export async function listAllFiles(limit = 4000, root?: string): Promise<string[]> {
  const files: string[] = [];
  const walk = async (folder: string, depth: number): Promise<void> => {
    const entries = await listTree(folder, root).catch(() => []);
    for (const entry of entries) {
      if (files.length >= limit) return;
      if (!entry.is_dir) files.push(entry.path);
      else if (depth < MAX_DEPTH && !SKIPPED_FOLDERS.has(entry.name)) await walk(entry.path, depth + 1);
    }
  };
  if (limit > 0) await walk("", 0);
  return files;
}
