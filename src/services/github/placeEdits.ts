/**
 * What a repository holds may be another thing than what was shown. Of a link, GitHub shows the file that it leads to, but
 * takes a change for one of the link itself; and Git LFS leaves nothing but a pointer there.
 */
import { readGitHub, readGitHubBlob, repoPath } from "./api.ts";
import { isLfsFile, keptByLfs } from "./lfs.ts";
import type { PendingEdit, PendingEdits } from "./pendingChanges.ts";
import type { GitHubRootRef } from "./rootUri.ts";

interface Entry {
  path: string;
  mode: string;
  type: string;
  sha: string;
  size?: number;
}

const LINK = "120000";

/** The edits by the files that they belong to. Rejects where one can't be committed as a text. */
export async function placeEdits(
  root: GitHubRootRef,
  commit: string,
  { files, deletions }: PendingEdits,
): Promise<PendingEdits> {
  const folders = new Map<string, Promise<Entry[]>>();
  const findEntry = async (path: string) => {
    const [, folder = "", name] = /^(?:(.*)\/)?([^/]*)$/.exec(path) ?? [];
    const entries = folders.get(folder) ?? listFolder(root, commit, folder);
    folders.set(folder, entries);
    return (await entries).find((entry) => entry.path === name);
  };
  const placeOf = async (path: string) => {
    const link = await findEntry(path);
    if (link?.mode !== LINK) return path;
    const place = follow(path, await readGitHubBlob(root, link.sha));
    const target = await findEntry(place);
    // Of a link that leads to no file, its own text was shown.
    return target?.type === "blob" && target.mode !== LINK ? place : path;
  };
  const placed = new Map<string, PendingEdit>();
  for (const [path, edit] of files) {
    const place = await placeOf(path);
    const other = placed.get(place) ?? (place === path ? undefined : files.get(place));
    if (other && other.text !== edit.text)
      throw new Error(`${place} was also changed through a link to it. Discard one of the two changes.`);
    placed.set(place, edit);
  }
  const requireText = async (path: string) => {
    const file = await findEntry(path);
    if (file && (await isLfsFile(root, file))) throw keptByLfs(path);
  };
  await Promise.all([...placed.keys()].map(requireText));
  return { files: placed, deletions };
}

async function listFolder(root: GitHubRootRef, commit: string, folder: string): Promise<Entry[]> {
  const place = encodeURIComponent(folder ? `${commit}:${folder}` : commit);
  return (await readGitHub<{ tree: Entry[] }>(`${repoPath(root)}/git/trees/${place}`))?.tree ?? [];
}

function follow(link: string, target: string): string {
  const parts = link.split("/").slice(0, -1);
  for (const part of target.split("/")) {
    if (part === "..") parts.pop();
    else if (part !== ".") parts.push(part);
  }
  return parts.join("/");
}
