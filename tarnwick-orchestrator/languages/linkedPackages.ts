/**
 * Packages that node_modules only links to: those of a monorepo, libraries from other folders, and what some package
 * managers keep in a store with a folder for each version.
 */
import { type Dirent, readdirSync } from "node:fs";
import path from "node:path";
import { isInside, realPlace } from "../workspace/roots.ts";

function entriesIn(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

const linksIn = (packages: string): string[] =>
  entriesIn(packages).flatMap((entry) => {
    const place = path.join(packages, entry.name);
    if (entry.isSymbolicLink()) return place;
    return entry.name.startsWith("@") ? linksIn(place) : [];
  });

/**
 * All that files in the given folders can import, through each other too unless it was installed: by its link, the folder
 * that it leads to.
 */
export function linkedPackages(folders: Iterable<string>): Map<string, string> {
  const found = new Map<string, string>();
  const importing = new Set(folders);
  for (const folder of importing) {
    for (const link of linksIn(path.join(folder, "node_modules"))) {
      const place = realPlace(link);
      found.set(link, place);
      if (!place.split(path.sep).includes("node_modules")) importing.add(place);
    }
    importing.add(path.dirname(folder));
  }
  return found;
}

/** What files below `folder` are called by those who import them through the links. */
export function namesByLinks(links: Map<string, string>, folder: string, files: string[]): string[] {
  const top = realPlace(folder);
  const places = files.map((file) => path.join(top, path.relative(folder, file)));
  return [...links].flatMap(([link, linked]) =>
    places
      .filter((place) => isInside(linked, place))
      .map((place) => path.join(link, path.relative(linked, place))),
  );
}
