import { baseName, parentPath } from "../../lib/paths.ts";
import type { FilePlace } from "../editor/textDocument.ts";

/** The file's name; with its folder, or more of its path, where another open file has the same. */
export function tabLabel({ path, root }: FilePlace, tabs: readonly FilePlace[]): string {
  const name = baseName(path);
  if (tabs.filter((tab) => baseName(tab.path) === name).length < 2) return name;
  const folderOf = (tab: FilePlace) => baseName(parentPath(tab.path) || tab.root);
  const folder = folderOf({ path, root });
  const alike = tabs.filter((tab) => baseName(tab.path) === name && folderOf(tab) === folder);
  // Two folders of a workspace may be laid out alike.
  const isUnclear = new Set(alike.map((tab) => tab.root)).size > 1 && folder !== baseName(root);
  return `${name} — ${isUnclear ? `${baseName(root)}/` : ""}${folder}`;
}
