/** The visible rows of a file tree, from what is loaded and what is open. */
import type { TreeEntry } from "../../lib/orchestratorApi.ts";
import { parentPath } from "../../lib/paths.ts";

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

export type FolderContent = { entries: readonly TreeEntry[] } | { failure: FolderFailure };

/** Why a folder's content isn't shown, and what to make of it. */
export interface FolderFailure {
  title: string;
  text: string;
}

export type TreeRow = { key: string; root: string; depth: number } & (
  | { kind: "root"; name: string; open: boolean }
  | { kind: "entry"; entry: TreeEntry; open: boolean }
  | { kind: "loading" }
  | { kind: "empty" }
  /** Here the user writes a name. */
  | { kind: "naming"; naming: Naming }
  | { kind: "failure"; failure: FolderFailure }
);

/** A name that the user is about to give. */
export interface Naming extends FolderPlace {
  /** "file" and "folder" are new and come into the place; "rename" is about what lies there. */
  what: "file" | "folder" | "rename";
  /** What gets the name. */
  isFolder: boolean;
}

/** The rows with a field for the name. */
export function withNameField(rows: readonly TreeRow[], naming: Naming | null): readonly TreeRow[] {
  if (!naming) return rows;
  const place = rows.findIndex(
    ({ key, kind }) => key === folderKey(naming) && (kind === "entry" || kind === "root"),
  );
  const there = rows[place];
  const field = { key: `naming ${naming.what}`, root: naming.root, kind: "naming", naming } as const;
  if (naming.what === "rename") return there ? rows.with(place, { ...field, depth: there.depth }) : rows;
  return rows.toSpliced(place + 1, 0, { ...field, depth: there ? there.depth + 1 : 0 });
}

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
    else if ("failure" in content) rows.push({ ...note, kind: "failure", failure: content.failure });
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

/** The folder with all above it, up to its root. */
export const foldersTo = ({ root, path }: FolderPlace): FolderKey[] =>
  path
    ? [...foldersTo({ root, path: parentPath(path) }), folderKey({ root, path })]
    : [folderKey({ root, path })];

/** A folder that is closed forgets which folders below it were open. */
export function toggleFolder(open: ReadonlySet<FolderKey>, key: FolderKey): Set<FolderKey> {
  if (!open.has(key)) return new Set([...open, key]);
  const below = key.endsWith("\0") ? key : `${key}/`;
  return new Set([...open].filter((other) => other !== key && !other.startsWith(below)));
}
