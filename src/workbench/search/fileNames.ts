import { pathMatchesGlobs } from "../../agents/rules/index.ts";
import { rememberFor } from "../../lib/recentAnswers.ts";
import { parseGlobField } from "../../services/search/globs.ts";
import { listAllFiles } from "../../services/workspace/index.ts";

const MAX_PATHS = 30_000;
const MAX_FOUND = 200;
const KEPT_MS = 5000;

const lists = rememberFor(KEPT_MS, (root) => listAllFiles(MAX_PATHS, root));

/** Paths of the files in a folder. Somebody who types on asks for them at every key. */
export const filesOf = (root: string): Promise<string[]> => lists.get(root);

interface FileNameSearch {
  query: string;
  include: string;
  exclude: string;
}

export async function searchFileNames(search: FileNameSearch, root: string): Promise<string[]> {
  const wanted = search.query.trim().toLowerCase();
  if (!wanted) return [];
  const include = parseGlobField(search.include);
  const exclude = parseGlobField(search.exclude);
  return (await filesOf(root))
    .filter(
      (path) =>
        path.toLowerCase().includes(wanted) &&
        (include.length === 0 || pathMatchesGlobs(include, path)) &&
        !pathMatchesGlobs(exclude, path),
    )
    .slice(0, MAX_FOUND);
}
