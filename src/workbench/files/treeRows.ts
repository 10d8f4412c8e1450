/** The visible rows of a file tree, from what is loaded and what is open. */
import type { TreeEntry } from "../../lib/orchestratorApi.ts";

/** A folder of the tree: its root, and its path in it ("" for the root itself). */
export interface FolderPlace {
  root: string;
  path: string;
}
export type FolderKey = string & { readonly folder?: never };
export const folderKey = ({ root, path }: FolderPlace): FolderKey => `${root}\0${path}`;
export const placeOfKey = (key: FolderKey): FolderPlace => {
  const [root = "", path = ""] = key.split("\0");
  return { root, path };
};

export type FolderContent = { entries: readonly TreeEntry[] } | { error: string };

export type TreeRow = { key: string; root: string; depth: number } & (
  | { kind: "root"; name: string; open: boolean }
  | { kind: "entry"; entry: TreeEntry; open: boolean }
  | { kind: "loading" }
  | { kind: "empty" }
  | { kind: "error"; error: string }
);

interface TreeState {
  roots: readonly { root: string; name: string }[];
  contents: ReadonlyMap<FolderKey, FolderContent>;
  open: ReadonlySet<FolderKey>;
  /** Names left out at every level. */
  excludes: ReadonlySet<string>;
}

export function treeRows({ roots, contents, open, excludes }: TreeState): TreeRow[] {
  const rows: TreeRow[] = [];
  const addLevel = (place: FolderPlace, depth: number) => {
    const { root } = place;
    const key = folderKey(place);
    const content = contents.get(key);
    const note = { key: `${key}\0`, root, depth };
    if (!content) rows.push({ ...note, kind: "loading" });
    else if ("error" in content) rows.push({ ...note, kind: "error", error: content.error });
    else {
      const shown = content.entries.filter(({ name }) => !excludes.has(name));
      if (shown.length === 0 && !place.path) rows.push({ ...note, kind: "empty" });
      for (const entry of shown) {
        const entryKey = folderKey({ root, path: entry.path });
        const isOpen = entry.is_dir && open.has(entryKey);
        rows.push({ kind: "entry", key: entryKey, root, depth, entry, open: isOpen });
        if (isOpen) addLevel({ root, path: entry.path }, depth + 1);
      }
    }
  };
  const hasHeads = roots.length > 1;
  for (const { root, name } of roots) {
    const key = folderKey({ root, path: "" });
    if (hasHeads) rows.push({ kind: "root", key, root, depth: 0, name, open: open.has(key) });
    if (!hasHeads || open.has(key)) addLevel({ root, path: "" }, hasHeads ? 1 : 0);
  }
  return rows;
}

/** A folder that is closed forgets which folders below it were open. */
export function toggleFolder(open: ReadonlySet<FolderKey>, key: FolderKey): Set<FolderKey> {
  if (!open.has(key)) return new Set([...open, key]);
  const below = key.endsWith("\0") ? key : `${key}/`;
  return new Set([...open].filter((other) => other !== key && !other.startsWith(below)));
}
