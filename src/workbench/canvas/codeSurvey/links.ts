import { resolveRelativeImport } from "./imports.ts";
import { type PackageName, resolvePackageImport } from "./packages.ts";

/** A source file with what it imports, in its own words. */
export interface FileImports {
  path: string;
  specifiers: readonly string[];
}

export interface Link<G> {
  from: G;
  to: G;
  /** Number of imports. */
  weight: number;
}

/** How often the files of one group import from another group; the most frequent first. */
export function countLinks<G extends string>(
  files: readonly FileImports[],
  packages: readonly PackageName[],
  groupOf: (path: string) => G,
): Link<G>[] {
  const links = new Map<string, Link<G>>();
  for (const { path, specifiers } of files) {
    const from = groupOf(path);
    for (const specifier of specifiers) {
      const place = specifier.startsWith(".")
        ? resolveRelativeImport(path, specifier)
        : resolvePackageImport(packages, specifier);
      const to = place === null ? from : groupOf(place);
      if (to === from) continue;
      const link = links.get(`${from}\0${to}`) ?? { from, to, weight: 0 };
      link.weight += 1;
      links.set(`${from}\0${to}`, link);
    }
  }
  return [...links.values()].sort((a, b) => b.weight - a.weight);
}
