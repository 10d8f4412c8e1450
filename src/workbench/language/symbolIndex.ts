/** Definitions by name in the open folder, for languages and places where no language server answers. */
import { extractSymbols, type SymbolEntry } from "../../lib/codeSymbols.ts";
import { rememberFor } from "../../lib/recentAnswers.ts";
import { readFile } from "../../services/orchestrator/index.ts";
import { getWorkspaceRoot, listAllFiles } from "../../services/workspace/index.ts";

const MAX_PATHS = 4000;
const MAX_FILES = 800;
const KEPT_MS = 30_000;
const SOURCE_FILE = /\.(tsx?|jsx?|py|rs|go|java|cc?|cpp|h|hpp|rb|php|swift|kt|cs)$/;

async function buildSymbolIndex(root: string): Promise<Map<string, SymbolEntry[]>> {
  const paths = (await listAllFiles(MAX_PATHS, root)).filter((path) => SOURCE_FILE.test(path));
  const read = await Promise.allSettled(paths.slice(0, MAX_FILES).map((path) => readFile(path, root)));
  const symbols = read.flatMap((file) => (file.status === "fulfilled" ? extractSymbols(file.value) : []));
  return Map.groupBy(symbols, ({ name }) => name);
}

const recent = rememberFor(KEPT_MS, buildSymbolIndex);

/** One in another file before one in the same. */
export async function findSymbolDefinition(
  name: string,
  currentPath: string,
): Promise<SymbolEntry | undefined> {
  const found = (await recent.get(getWorkspaceRoot())).get(name);
  return found?.find(({ path }) => path !== currentPath) ?? found?.[0];
}
