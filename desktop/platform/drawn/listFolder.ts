import { readdir, stat } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import type { FolderListing } from "./protocol.ts";

export interface ListOptions {
  /** Files are left out when folders are chosen. */
  foldersOnly: boolean;
  /** Without the dot; empty for every file. */
  extensions: string[];
  hidden: boolean;
}

const REASONS: Record<string, string> = {
  ENOENT: "There is no such folder.",
  ENOTDIR: "That is a file, not a folder.",
  EACCES: "You may not read this folder.",
};

/** What a file chooser shows of a folder: folders first, names in natural order. */
export async function listFolder(wanted: string, options: ListOptions): Promise<FolderListing> {
  const home = os.homedir();
  const folder = path.resolve(home, wanted.trim().replace(/^~(?=$|[/\\])/, home));
  const parent = path.dirname(folder);
  const listing = { path: folder, parent: parent === folder ? null : parent, entries: [], error: "" };
  try {
    const entries = (await readdir(folder, { withFileTypes: true })).map(async (entry) => {
      const full = path.join(folder, entry.name);
      // A link to a folder is opened like one; a broken link is shown as the file it is.
      const isFolder = entry.isSymbolicLink()
        ? await stat(full).then(
            (target) => target.isDirectory(),
            () => false,
          )
        : entry.isDirectory();
      return { name: entry.name, path: full, isFolder };
    });
    const extensions = options.extensions.map((extension) => `.${extension.toLowerCase()}`);
    const isShown = (entry: FolderListing["entries"][number]) => {
      if (!options.hidden && entry.name.startsWith(".")) return false;
      if (entry.isFolder) return true;
      if (options.foldersOnly) return false;
      return extensions.length === 0 || extensions.some((end) => entry.name.toLowerCase().endsWith(end));
    };
    const { compare } = new Intl.Collator(undefined, { numeric: true });
    return {
      ...listing,
      entries: (await Promise.all(entries))
        .filter(isShown)
        .sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || compare(a.name, b.name)),
    };
  } catch (error) {
    const { code = "", message } = error as NodeJS.ErrnoException;
    return { ...listing, error: REASONS[code] ?? message };
  }
}
