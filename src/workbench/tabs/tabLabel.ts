import { baseName, parentPath } from "../../lib/paths.ts";
import type { FilePlace } from "../editor/textDocument.ts";

/** The file's name; with its folder where another open file has the same. */
export function tabLabel({ path, root }: FilePlace, tabs: readonly FilePlace[]): string {
  const name = baseName(path);
  if (tabs.filter((tab) => baseName(tab.path) === name).length < 2) return name;
  const folder = baseName(parentPath(path) || root);
  return folder ? `${name} — ${folder}` : name;
}
