/** Links in a repository: GitHub shows the file that one leads to, but takes a change for one of the link itself. */
import { decodeBase64 } from "../../lib/base64.ts";
import { readGitHub, repoPath } from "./api.ts";
import type { PendingEdit, PendingEdits } from "./pendingChanges.ts";
import type { GitHubRootRef } from "./rootUri.ts";

interface Entry {
  path: string;
  mode: string;
  type: string;
  sha: string;
}

/**
 * The mode by which git marks a symbolic link. Its type is "blob", as for an ordinary file, so
 * only the mode tells them apart.
 */
const LINK = "120000";

/** The edits by the files that they belong to. */
export async function withoutLinks(
  root: GitHubRootRef,
  commit: string,
  { files, deletions }: PendingEdits,
): Promise<PendingEdits> {
  // Holds promises, not finished lists, so that each folder is asked for once however many edits
  // lie in it.
  const folders = new Map<string, Promise<Entry[]>>();
  const findEntry = async (path: string) => {
    // "docs/a/b.md" gives the folder "docs/a" and the name "b.md"; "b.md" alone gives the folder
    // "".
    const [, folder = "", name] = /^(?:(.*)\/)?([^/]*)$/.exec(path) ?? [];
    const entries = folders.get(folder) ?? listFolder(root, commit, folder);
    folders.set(folder, entries);
    return (await entries).find((entry) => entry.path === name);
  };
  const placeOf = async (path: string) => {
    const link = await findEntry(path);
    // A path that the commit doesn't have, such as a new file, also stays where it is.
    if (link?.mode !== LINK) return path;
    const place = follow(path, await readLink(root, link));
    const target = await findEntry(place);
    // Of a link that leads to no file, its own text was shown.
    return target?.type === "blob" && target.mode !== LINK ? place : path;
  };
  const placed = new Map<string, PendingEdit>();
  for (const [path, edit] of files) {
    const place = await placeOf(path);
    // The target's own edit may come later in `files`, so it is looked up there as well as among
    // those already placed. Equal texts don't clash and end up as one edit.
    const other = placed.get(place) ?? (place === path ? undefined : files.get(place));
    if (other && other.text !== edit.text)
      throw new Error(`${place} was also changed through a link to it. Discard one of the two changes.`);
    placed.set(place, edit);
  }
  // Deletions aren't followed: deleting a link removes the link, not its target.
  return { files: placed, deletions };
}

async function listFolder(root: GitHubRootRef, commit: string, folder: string): Promise<Entry[]> {
  const place = encodeURIComponent(folder ? `${commit}:${folder}` : commit);
  return (await readGitHub<{ tree: Entry[] }>(`${repoPath(root)}/git/trees/${place}`))?.tree ?? [];
}

async function readLink(root: GitHubRootRef, { sha }: Entry): Promise<string> {
  const blob = await readGitHub<{ content: string }>(`${repoPath(root)}/git/blobs/${sha}`);
  return new TextDecoder().decode(decodeBase64(blob?.content ?? ""));
}

/**
 * The target is relative to the folder of the link: from "docs/guide.md", "../README.md" drops
 * "docs" and gives "README.md".
 */
function follow(link: string, target: string): string {
  const parts = link.split("/").slice(0, -1);
  for (const part of target.split("/")) {
    if (part === "..") parts.pop();
    else if (part !== ".") parts.push(part);
  }
  return parts.join("/");
}
