/** Turns everything that a prompt mentions into blocks of text for a model. */
import { extractSymbols, findWordOccurrences, type SourceFile } from "../../lib/codeSymbols.ts";
import { languageForPath } from "../../lib/languageIds.ts";
import { indexQuery } from "../../services/controlPlane/index.ts";
import { getHeadDiff } from "../../services/git/diff.ts";
import { getNumstat } from "../../services/git/status.ts";
import { readFile } from "../../services/orchestrator/index.ts";
import { filesOf } from "../../services/search/filesOf.ts";
import { getWorkspaceRoot } from "../../services/workspace/root.ts";
import { buildBranchAndChatContext } from "./branchAndChat.ts";
import { parseMentions, searchQueryOf } from "./mentions.ts";
import { buildWebContext } from "./webContext.ts";

const FILE_TEXT = 6000;
/** Of files that were not named one by one. */
const PART_TEXT = 3500;
const GIT_DIFF_TEXT = 8000;
const INDEX_HITS = 8;
const INDEX_TIMEOUT_MS = 8000;
/**
 * Only files from disk count here; those open in the editor are read on top.
 */
const SYMBOL_FILES = 60;
const SYMBOL_LINES = 30;
const SYMBOL_REFERENCES = 20;

/** The file's text in the active root; null when it can't be read. */
export const readMentionFile = (path: string): Promise<string | null> =>
  readFile(path).then(
    ({ content }) => content,
    () => null,
  );

/** Three points for each word that the path holds. */
export const scorePathForWords = (path: string, words: readonly string[]): number =>
  3 * words.filter((word) => path.toLowerCase().includes(word)).length;

/** Files for one prompt: what is open in the editor counts before what is on disk, and each is shown once. */
class MentionedFiles {
  /**
   * Blocks stand in the order in which they were pushed, by add or by the functions below that
   * write to the list directly.
   */
  readonly blocks: string[] = [];
  /**
   * Holds paths and, for index hits, keys of path and chunk number, so a chunk can still appear
   * after its whole file was shown.
   */
  private readonly added = new Set<string>();
  private readonly openFiles: SourceFile[];

  constructor(openFiles: SourceFile[]) {
    this.openFiles = openFiles;
  }

  async read(path: string): Promise<string | null> {
    // An open file with empty text stays empty: only a file that isn't open falls through to the
    // disk.
    return this.openFiles.find((file) => file.path === path)?.content ?? readMentionFile(path);
  }

  async readAll(paths: string[]): Promise<SourceFile[]> {
    const files = await Promise.all(paths.map(async (path) => ({ path, content: await this.read(path) })));
    return files.filter((file): file is SourceFile => file.content !== null);
  }

  /** Answers true the first time. */
  claim(key: string): boolean {
    if (this.added.has(key)) return false;
    this.added.add(key);
    return true;
  }

  async add(label: string, paths: string[], limit: number): Promise<void> {
    // Paths are claimed before the reads start, so a path that comes twice in one list is read
    // once. The first label to claim a file keeps it, even if the reading fails.
    const fresh = await this.readAll(paths.filter((path) => this.claim(path)));
    for (const { path, content } of fresh) {
      if (content)
        this.blocks.push(`// ${label} ${path} (${languageForPath(path)})\n${content.slice(0, limit)}`);
    }
  }
}

/**
 * Goes from strict to loose: for "app.ts", src/app.ts wins over an earlier src/myapp.ts, which
 * only the third test would accept.
 */
const matchFile = (paths: string[], name: string): string =>
  paths.find((path) => path === name) ??
  paths.find((path) => path.endsWith(`/${name}`)) ??
  paths.find((path) => path.endsWith(name)) ??
  // Perhaps ignored by git, or beyond what is listed of a large repository.
  name;

const filesOfFolder = (paths: string[], folder: string) => {
  const name = folder.replace(/\/+$/, "");
  // A folder also matches deeper down: "src" takes in packages/a/src/b.ts. The first twelve in the
  // order of the list are kept.
  return paths
    .filter((path) => path === name || path.startsWith(`${name}/`) || path.includes(`/${name}/`))
    .slice(0, 12);
};

/**
 * Only paths are compared, not the text of the files, and case doesn't count: "api" finds
 * docs/API.md.
 */
const docsFor = (paths: string[], query: string) =>
  paths
    .filter((path) => /\.mdx?$/i.test(path) || path.toLowerCase().includes("docs"))
    .filter((path) => path.toLowerCase().includes(query.toLowerCase()))
    .slice(0, 8);

function pathsForWords(paths: string[], query: string): string[] {
  const words = query
    .toLowerCase()
    .split(/[^a-z0-9_]+/)
    .filter((word) => word.length >= 2);
  // For "Login form", src/login/form.ts scores 6 and src/login.ts 3. Equal scores keep the order
  // of the list, as the sort is stable.
  return paths
    .map((path) => ({ path, score: scorePathForWords(path, words) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, 6)
    .map(({ path }) => path);
}

async function addCodebase(files: MentionedFiles, paths: string[], query: string, repoId?: string | null) {
  const signal = AbortSignal.timeout(INDEX_TIMEOUT_MS);
  const hits = repoId ? (await indexQuery(repoId, query, INDEX_HITS, signal)).slice(0, INDEX_HITS) : [];
  if (hits.length === 0) return files.add("@codebase", pathsForWords(paths, query), PART_TEXT);
  for (const { path, chunk_idx, content } of hits) {
    // The key holds the chunk's number, so several chunks of one file may appear, but one found by
    // two queries appears once.
    if (files.claim(`${path}#${chunk_idx}`))
      files.blocks.push(`// @codebase ${path}\n${content.slice(0, PART_TEXT)}`);
  }
}

function symbolBlocks(sources: SourceFile[], name: string): string[] {
  const blocks: string[] = [];
  for (const source of sources) {
    // The first source with a definition wins, and fileBlocks puts the open files first.
    const definition = extractSymbols(source).find((symbol) => symbol.name === name);
    if (!definition) continue;
    const { path, lineNo } = definition;
    const lines = source.content.split("\n").slice(lineNo - 1, lineNo - 1 + SYMBOL_LINES);
    blocks.push(`// @symbol ${name} (def) ${path}:${lineNo}\n${lines.join("\n")}`);
    break;
  }
  const uses = findWordOccurrences(sources, name, SYMBOL_REFERENCES);
  if (uses.length > 0) {
    const lines = uses.map(({ path, lineNo, line }) => `${path}:${lineNo}: ${line}`);
    blocks.push([`// @symbol ${name} (references)`, ...lines].join("\n"));
  }
  return blocks.length > 0 ? blocks : [`// @symbol ${name}: no definition or references found`];
}

async function gitBlock(): Promise<string> {
  // Each call has its own fallback, so a failure of one still leaves what the other found.
  const [diff, counts] = await Promise.all([getHeadDiff().catch(() => ""), getNumstat().catch(() => ({}))]);
  const files = Object.entries(counts).map(
    ([path, { additions, deletions }]) => `${path}  +${additions} -${deletions}`,
  );
  const parts = [
    ...(files.length > 0 ? [["Changed files:", ...files].join("\n")] : []),
    ...(diff.trim() ? [`Diff (vs HEAD):\n${diff.slice(0, GIT_DIFF_TEXT)}`] : []),
  ];
  return parts.length > 0
    ? `// @git working tree\n${parts.join("\n\n")}`
    : "// @git: working tree is clean (no changes vs HEAD)";
}

/**
 * Named files go first and so get the longer limit even if a folder, docs or path search covers
 * them too. Each step is awaited before the next, which keeps the blocks in this order.
 */
async function fileBlocks(
  prompt: string,
  openFiles: SourceFile[],
  repoId?: string | null,
): Promise<string[]> {
  const { files: words, folders, docs, codebase: queries, symbols } = parseMentions(prompt);
  // "@codebase" alone searches for the whole prompt.
  const codebase = words.includes("codebase") ? [...queries, searchQueryOf(prompt)] : queries;
  const names = words.filter((word) => word !== "codebase").map((word) => word.replace(/^file:/, ""));
  if ([names, folders, docs, codebase, symbols].every((list) => list.length === 0)) return [];
  // If the listing fails, files named by their full path can still be read, because matchFile
  // hands back a name that it can't match.
  const paths = await filesOf(getWorkspaceRoot()).catch(() => []);
  const files = new MentionedFiles(openFiles);
  await files.add(
    "@file",
    names.map((name) => matchFile(paths, name)),
    FILE_TEXT,
  );
  for (const folder of folders) await files.add("@folder", filesOfFolder(paths, folder), PART_TEXT);
  for (const query of docs) await files.add("@docs", docsFor(paths, query), PART_TEXT);
  for (const query of codebase) await addCodebase(files, paths, query, repoId);
  if (symbols.length > 0) {
    const open = openFiles.map(({ path }) => path);
    const others = paths.filter((path) => !open.includes(path)).slice(0, SYMBOL_FILES);
    // Read without claiming, so that files already shown are searched too, and only once for all
    // the symbols.
    const sources = await files.readAll([...open, ...others]);
    for (const name of symbols) files.blocks.push(...symbolBlocks(sources, name));
  }
  return files.blocks;
}

/** `openFiles` are those of the editor; `repoId` names the repository in the code index. Never fails. */
export async function resolveMentions(
  prompt: string,
  openFiles: SourceFile[],
  repoId?: string | null,
): Promise<string[]> {
  const { web: targets, git: wantsChanges } = parseMentions(prompt);
  // All at once: a slow page or repository must not keep the others waiting.
  const [files, web, git, branchAndChats] = await Promise.all([
    fileBlocks(prompt, openFiles, repoId),
    Promise.all(targets.map(buildWebContext)),
    wantsChanges ? gitBlock() : null,
    buildBranchAndChatContext(prompt),
  ]);
  return [...files, ...web, git, ...branchAndChats].filter((block): block is string => Boolean(block));
}
