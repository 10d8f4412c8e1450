import type { SourceFile } from "../../../lib/codeSymbols.ts";
import { relativeImports } from "./imports.ts";

export interface Link<G> {
  from: G;
  to: G;
  /** Number of imports. */
  weight: number;
}

/** How often the files of one group import from another group; the most frequent first. */
export function countLinks<G extends string>(
  files: readonly SourceFile[],
  groupOf: (path: string) => G,
): Link<G>[] {
  const links = new Map<string, Link<G>>();
  for (const file of files) {
    const from = groupOf(file.path);
    for (const to of relativeImports(file).map(groupOf)) {
      if (to === from) continue;
      const link = links.get(`${from}\0${to}`) ?? { from, to, weight: 0 };
      link.weight += 1;
      links.set(`${from}\0${to}`, link);
    }
  }
  return [...links.values()].sort((a, b) => b.weight - a.weight);
}
