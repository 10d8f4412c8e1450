/** Definitions by name in the open folder, for languages and places where no language server answers. */
import { extractSymbols, type SymbolEntry } from "../../lib/codeSymbols.ts";
import { escapeRegExp } from "../../lib/escapeRegExp.ts";
import { rememberFor } from "../../lib/recentAnswers.ts";
import { readFile } from "../../services/orchestrator/index.ts";
import { isVirtualRoot } from "../../services/orchestrator/virtualFiles.ts";
import { searchText } from "../../services/search/textSearch.ts";
import { getWorkspaceRoot, listAllFiles } from "../../services/workspace/index.ts";

const MAX_PATHS = 4000;
const MAX_FILES = 800;
const KEPT_MS = 30_000;
const SOURCE_FILE = /\.(tsx?|jsx?|py|rs|go|java|cc?|cpp|h|hpp|rb|php|swift|kt|cs)$/;
const DEFINING_WORDS = "fn|function|def|class|struct|enum|interface|trait|type|const";

/** Only for a repository on GitHub, in whose files nothing can search. */
async function buildSymbolIndex(root: string): Promise<Map<string, SymbolEntry[]>> {
  const paths = (await listAllFiles(MAX_PATHS, root)).filter((path) => SOURCE_FILE.test(path));
  const read = await Promise.allSettled(paths.slice(0, MAX_FILES).map((path) => readFile(path, root)));
  const symbols = read.flatMap((file) => (file.status === "fulfilled" ? extractSymbols(file.value) : []));
  return Map.groupBy(symbols, ({ name }) => name);
}

const recent = rememberFor(KEPT_MS, buildSymbolIndex);

async function searchDefinitions(name: string, root: string): Promise<SymbolEntry[]> {
  const query = `\\b(?:${DEFINING_WORDS})\\s+${escapeRegExp(name)}\\b`;
  const { hits } = await searchText({ query, regex: true, caseSensitive: true }, root);
  return hits
    .filter(({ path }) => SOURCE_FILE.test(path))
    .flatMap(({ path, line, text }) =>
      extractSymbols({ path, content: text }).map((symbol) => ({ ...symbol, lineNo: line })),
    )
    .filter((symbol) => symbol.name === name);
}

/** One in another file before one in the same. */
export async function findSymbolDefinition(
  name: string,
  currentPath: string,
): Promise<SymbolEntry | undefined> {
  const root = getWorkspaceRoot();
  const found = isVirtualRoot(root)
    ? (await recent.get(root)).get(name)
    : await searchDefinitions(name, root).catch(() => []);
  return found?.find(({ path }) => path !== currentPath) ?? found?.[0];
}
