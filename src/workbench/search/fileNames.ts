import { globMatcher } from "../../agents/rules/index.ts";
import { filesOf } from "../../services/search/filesOf.ts";
import { parseGlobField, parseIncludeField } from "../../services/search/globs.ts";

/** Of one folder. */
export const MAX_FOUND_FILES = 2000;

interface FileNameSearch {
  query: string;
  include: string;
  exclude: string;
}

export async function searchFileNames(search: FileNameSearch, root: string): Promise<string[]> {
  const wanted = search.query.trim().toLowerCase();
  if (!wanted) return [];
  const include = parseIncludeField(search.include.toLowerCase());
  const isIncluded = include.length > 0 ? globMatcher(include) : () => true;
  const isExcluded = globMatcher(parseGlobField(search.exclude.toLowerCase()));
  return (await filesOf(root))
    .filter((path) => {
      const name = path.toLowerCase();
      return name.includes(wanted) && isIncluded(name) && !isExcluded(name);
    })
    .slice(0, MAX_FOUND_FILES);
}
