/*
 * Finds the files of one folder whose path contains the query, then narrows them by the include
 * and exclude globs. Query, globs and paths are all lower-cased first, so case never matters.
 */
import { globMatcher } from "../../agents/rules/index.ts";
import { filesOf, isCutList } from "../../services/search/filesOf.ts";
import { parseFilesField } from "../../services/search/globs.ts";

/** Of one folder. */
const MAX_FOUND_FILES = 2000;

interface FileNameSearch {
  query: string;
  include: string;
  exclude: string;
}

export async function searchFileNames(search: FileNameSearch, root: string) {
  const wanted = search.query.trim().toLowerCase();
  if (!wanted) return { hits: [], isCut: false };
  const include = parseFilesField(search.include.toLowerCase());
  // An empty include field admits every file, whereas an empty exclude field shuts out none.
  const isIncluded = include.length > 0 ? globMatcher(include) : () => true;
  const isExcluded = globMatcher(parseFilesField(search.exclude.toLowerCase()));
  const paths = await filesOf(root);
  const found = paths.filter((path) => {
    const name = path.toLowerCase();
    return name.includes(wanted) && isIncluded(name) && !isExcluded(name);
  });
  return {
    hits: found.slice(0, MAX_FOUND_FILES).map((path) => ({ path, root })),
    isCut: found.length > MAX_FOUND_FILES || isCutList(paths),
  };
}
