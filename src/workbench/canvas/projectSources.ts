/** The source files of a project and what they import, for the canvases that draw how it hangs together. */
import { classifyChangedFile } from "../../lib/changeCategory.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { exec, readFiles } from "../../services/orchestrator/index.ts";
import { isVirtualRoot } from "../../services/orchestrator/virtualFiles.ts";
import { listOwnFiles } from "../../services/workspace/index.ts";
import { extractImportSpecifiers } from "./codeSurvey/imports.ts";
import type { FileImports } from "./codeSurvey/links.ts";
import { inTurns } from "./codeSurvey/modules.ts";
import { isPackageFile, type PackageName, packageNames } from "./codeSurvey/packages.ts";

const SOURCE_PATTERN = /\.(?:tsx?|jsx?|mjs|cjs|py|go|rs|rb|java|s?css)$/i;
const MAX_PACKAGE_FILES = 2000;
/** So many files can be read here while somebody waits. */
const MAX_READ = 320;

export interface ProjectSources {
  /** Of all sources. */
  paths: string[];
  /**
   * One entry for each path when ripgrep has answered, otherwise only for the files of the sample.
   */
  files: FileImports[];
  packages: PackageName[];
  /** What to say of it when it isn't the whole. */
  part?: string;
}

export async function surveySources(root: string): Promise<ProjectSources> {
  const all = await listOwnFiles(root);
  const paths = all.filter((path) => SOURCE_PATTERN.test(path));
  // Neither needs the other's result, so they run side by side. A null from `findImports` means
  // that the search wasn't possible, not that nothing is imported.
  const [found, packageFiles] = await Promise.all([
    findImports(root),
    readFiles(all.filter(isPackageFile).slice(0, MAX_PACKAGE_FILES), root),
  ]);
  const packages = packageNames(packageFiles, paths);
  if (found) {
    // Starting from `paths` keeps files without imports in the result, and those whose kind
    // ripgrep isn't asked to search, such as Go or CSS. Hits in files outside `paths` drop out.
    const files = paths.map((path) => ({ path, specifiers: found.get(path) ?? [] }));
    return { paths, files, packages };
  }
  const files = await readSample(paths, root);
  // Counts what really came back, not what was asked for: 320 of 1200 gives “from 320 of 1,200
  // files”. When all were read, `part` is left out.
  return { paths, files, packages, ...partOf(files.length, paths.length) };
}

const partOf = (read: number, all: number) =>
  read < all ? { part: `from ${read} of ${all.toLocaleString("en")} files` } : {};

/**
 * Each alternative has a group of its own and only one of them can match, so `$1$2$3` in the
 * command always yields just the specifier. `from "./a"` fills the first, `require("./b")` the
 * second and Python's `from .pkg import x` the third.
 */
const IMPORTS = String.raw`\bfrom\s*["']([^"']+)["']|\b(?:require|import)\(\s*["']([^"']+)["']|^\s*from\s+(\.[\w.]*)\s+import\b`;
/**
 * 127 tells the caller that ripgrep isn't installed. The closing `|| :` is needed because ripgrep
 * also ends with a failure code when nothing matches, which must count as an empty result.
 */
const FIND_IMPORTS = `command -v rg >/dev/null || exit 127
rg --null --no-heading --no-line-number --no-messages --hidden --color=never -o -r '$1$2$3' -g '*.{ts,tsx,js,jsx,mjs,cjs,py}' -g '!.git' -g '!node_modules' -e ${quoteShellArg(IMPORTS)} . || :`;

/** ripgrep on the folder's computer reads every file in less time than a few would take to get here. */
async function findImports(root: string): Promise<Map<string, string[]> | null> {
  if (!root || isVirtualRoot(root)) return null;
  const { code, stdout } = await exec(FIND_IMPORTS, "", root);
  if (code !== 0) return null;
  const found = new Map<string, string[]>();
  for (const row of stdout.split("\n")) {
    // `--null` ends the path with a NUL, so a colon in a path can't be taken for the separator.
    // The row "./src/a.ts", NUL, "./b" gives the path and "./b"; the empty row after the last line
    // break has no specifier and is skipped.
    const [path = "", specifier] = row.split("\0");
    if (!specifier) continue;
    // Searching `.` puts "./" before each path; without this cut the lookup by listed path would
    // find nothing.
    const own = path.replace(/^\.\//, "");
    const specifiers = found.get(own);
    if (specifiers) specifiers.push(specifier);
    else found.set(own, [specifier]);
  }
  return found;
}

async function readSample(paths: readonly string[], root: string): Promise<FileImports[]> {
  const isMinor = (path: string) => Number(classifyChangedFile(path) !== "core");
  // Core files come first, and among equals the shorter path. The order matters because `inTurns`
  // works on it before the cut to MAX_READ.
  const telling = paths.toSorted((a, b) => isMinor(a) - isMinor(b) || a.length - b.length);
  const files = await readFiles(inTurns(telling).slice(0, MAX_READ), root);
  return files.map(({ path, content }) => ({ path, specifiers: extractImportSpecifiers(content) }));
}
