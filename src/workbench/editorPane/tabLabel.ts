import type { FilePlace } from "../../app/documents/textDocument.ts";
import { hostOfFolder } from "../../lib/folderAddress.ts";
import { baseName, parentPath } from "../../lib/paths.ts";

/** The file's name, and its computer where the open files lie on several. */
export function tabLabel(tab: FilePlace, tabs: readonly FilePlace[]): string {
  const host = hostOfFolder(tab.root);
  const isAlone = tabs.every(({ root }) => hostOfFolder(root) === host);
  return host && !isAlone ? `${nameAmong(tab, tabs)} · ${host}` : nameAmong(tab, tabs);
}

/** With its folder, or more of its path, where another open file has the same name. */
function nameAmong({ path, root }: FilePlace, tabs: readonly FilePlace[]): string {
  const name = baseName(path);
  if (tabs.filter((tab) => baseName(tab.path) === name).length < 2) return name;
  const folderOf = (tab: FilePlace) => baseName(parentPath(tab.path) || tab.root);
  const folder = folderOf({ path, root });
  const alike = tabs.filter((tab) => baseName(tab.path) === name && folderOf(tab) === folder);
  // Two folders of a workspace may be laid out alike.
  const isUnclear = new Set(alike.map((tab) => tab.root)).size > 1 && folder !== baseName(root);
  return `${name} — ${isUnclear ? `${baseName(root)}/` : ""}${folder}`;
}
