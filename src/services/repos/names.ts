/** Short names for repositories. */
import { baseName, lastSegment, pathTail } from "../../lib/paths.ts";

/** "repo@ref" for a `github://` root, whose ref may hold "/"; else the folder's name. */
export const repoName = (root: string): string =>
  /^github:\/\/[^/]+\/(.+)$/.exec(root)?.[1] ?? baseName(root);

/** What the window calls a root; null when there is none. */
export function rootDisplayName(root: string | null | undefined): string | null {
  if (!root) return null;
  const virtual = /^github:\/\/[^/]+\/([^/@]+)/.exec(root)?.[1];
  return virtual ?? lastSegment(root.replace(/@[^/\\]*$/, ""));
}

/** The folder that a clone goes into. */
export function repoFolderName(urlOrName: string): string {
  const last = urlOrName
    .trim()
    .replace(/\/+$/, "")
    .replace(/\.git$/i, "")
    .split(/[/:]/)
    .pop();
  const name = last?.replace(/[^\w.-]/g, "") ?? "";
  return /^\.*$/.test(name) ? "repo" : name;
}

const CLASH_DEPTHS = [2, 3, 4, 5, 6];

/** Labels entries by name, and by as much of the path as tells those of one name apart. */
export function labelRepos<T extends { path: string; name: string }>(
  entries: T[],
): (T & { label: string })[] {
  const byName = Map.groupBy(entries, (entry) => entry.name);
  const depthOf = (clashing: T[]) =>
    CLASH_DEPTHS.find(
      (depth) => new Set(clashing.map(({ path }) => pathTail(path, depth))).size === clashing.length,
    ) ?? CLASH_DEPTHS.length + 2;
  return entries.map((entry) => {
    const clashing = byName.get(entry.name) ?? [];
    const label = clashing.length > 1 ? pathTail(entry.path, depthOf(clashing)) : entry.name;
    return { ...entry, label };
  });
}
