/** Definitions by name in the open folder, for languages and places where no language server answers. */
import { extractSymbols, type SymbolEntry } from "../../lib/codeSymbols.ts";
import { escapeRegExp } from "../../lib/escapeRegExp.ts";
import { languageForPath } from "../../lib/languageIds.ts";
import { rememberFor } from "../../lib/recentAnswers.ts";
import { readFile } from "../../services/orchestrator/index.ts";
import { isVirtualRoot } from "../../services/orchestrator/virtualFiles.ts";
import { searchText } from "../../services/search/textSearch.ts";
import { getWorkspaceRoot, listAllFiles } from "../../services/workspace/index.ts";

const MAX_PATHS = 4000;
const MAX_FILES = 800;
const KEPT_MS = 30_000;
const SOURCE_FILE = /\.(tsx?|jsx?|py|rs|go|java|cc?|cpp|h|hpp|rb|php|swift|kt|cs|sh|bash|zsh)$/;
const DEFINING_WORDS = "fn|function|def|func|fun|class|struct|enum|interface|trait|type|const|define";
/** Whose functions may be called like another file's without having to do with it. */
const SEPARATE_FILES = ["c", "shell"];

/** Lines that may define the name: after a word that says so, at the start of a line, or behind its type. */
const linesDefining = (name: string) =>
  [
    `\\b(${DEFINING_WORDS})\\s+(\\([^)]*\\)\\s*)?${name}\\b`,
    `^\\s*${name}\\s*\\(\\s*\\)`,
    `^([A-Za-z_][^=;(]*[ *&:])?${name}\\s*\\(`,
    `^\\s*(public|private|protected|internal|static|override)\\s[^=;(]*${name}\\s*\\(`,
  ].join("|");

/** Only for a repository on GitHub, in whose files nothing can search. */
async function buildSymbolIndex(root: string): Promise<Map<string, SymbolEntry[]>> {
  const paths = (await listAllFiles(MAX_PATHS, root)).filter((path) => SOURCE_FILE.test(path));
  const read = await Promise.allSettled(paths.slice(0, MAX_FILES).map((path) => readFile(path, root)));
  const symbols = read.flatMap((file) => (file.status === "fulfilled" ? extractSymbols(file.value) : []));
  return Map.groupBy(symbols, ({ name }) => name);
}

const recent = rememberFor(KEPT_MS, buildSymbolIndex);

async function searchDefinitions(name: string, root: string): Promise<SymbolEntry[]> {
  const query = linesDefining(escapeRegExp(name));
  const { hits } = await searchText({ query, regex: true, caseSensitive: true }, root);
  return hits
    .filter(({ path }) => SOURCE_FILE.test(path))
    .flatMap(({ path, line, text }) =>
      extractSymbols({ path, content: text }).map((symbol) => ({ ...symbol, lineNo: line })),
    )
    .filter((symbol) => symbol.name === name);
}

/** One in another file before one in the same, except where each file has names of its own. */
export async function findSymbolDefinition(
  name: string,
  currentPath: string,
): Promise<SymbolEntry | undefined> {
  const root = getWorkspaceRoot();
  const found = isVirtualRoot(root)
    ? (await recent.get(root)).get(name)
    : await searchDefinitions(name, root).catch(() => []);
  const isOwnFirst = SEPARATE_FILES.includes(languageForPath(currentPath));
  return found?.find(({ path }) => (path === currentPath) === isOwnFirst) ?? found?.[0];
}
