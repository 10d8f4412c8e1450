/** Finds text in the files of a folder. The local service's ripgrep does the work, or grep where there is none. */
import { compareNames } from "../../lib/format/compareNames.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { exec } from "../orchestrator/index.ts";
import { isVirtualRoot } from "../orchestrator/virtualFiles.ts";
import { parseFilesField } from "./globs.ts";

export interface TextSearch {
  query: string;
  regex?: boolean;
  caseSensitive?: boolean;
  /** Files to search, and files to leave out, as the user types them. */
  include?: string;
  exclude?: string;
  max?: number;
}

export interface TextSearchHit {
  /** Relative to the root. */
  path: string;
  /** From 1. */
  line: number;
  /** The beginning of the line, with the hit where it is not too far behind. */
  text: string;
  root: string;
}

interface FoundText {
  hits: TextSearchHit[];
  /** There are more. */
  isCut: boolean;
}

const MAX_HITS = 500;
const LINE_BYTES = 1000;
const IGNORED_SEARCH_DIRS = ["node_modules", ".git", "dist", "build", "target", ".next"];

/** After the path comes a NUL: a name may hold any other character. */
function searchScript(search: TextSearch, max: number): string {
  const query = `-e ${quoteShellArg(search.query.trim())}`;
  const include = parseFilesField(search.include ?? "");
  const exclude = parseFilesField(search.exclude ?? "");
  const globs = [
    ...include,
    ...exclude.map((glob) => `!${glob}`),
    ...IGNORED_SEARCH_DIRS.map((name) => `!${name}`),
  ];
  const rg = [
    "rg --null --line-number --no-heading --color=never --no-messages --hidden --max-columns 4000 --max-columns-preview",
    search.caseSensitive ? "--case-sensitive" : "--smart-case",
    search.regex ? "" : "--fixed-strings",
    ...globs.map((glob) => `-g ${quoteShellArg(glob)}`),
    query,
    ".",
  ];
  const grep = [
    "grep -rInZs",
    search.caseSensitive ? "" : "-i",
    search.regex ? "-E" : "-F",
    ...IGNORED_SEARCH_DIRS.map((name) => `--exclude-dir=${name}`),
    query,
    ".",
  ];
  const cut = `head -n ${max + 1} | LC_ALL=C cut -b 1-${LINE_BYTES}`;
  return `if command -v rg >/dev/null; then ${words(rg)} | ${cut}; else ${words(grep)} | ${cut}; fi`;
}

const words = (parts: string[]) => parts.filter(Boolean).join(" ");

function readHits(rows: string[], root: string): TextSearchHit[] {
  return rows.flatMap((row) => {
    const [, path, line, text = ""] = /^(?:\.\/)?([^\0]+)\0(\d+):(.*)$/s.exec(row) ?? [];
    return path ? [{ path, line: Number(line), text: text.replace(/\r$/, ""), root }] : [];
  });
}

/** Rejects with the tool's own words for a pattern that is none. */
export async function searchText(search: TextSearch, root: string, signal?: AbortSignal): Promise<FoundText> {
  if (!search.query.trim()) return { hits: [], isCut: false };
  if (isVirtualRoot(root))
    throw new Error("The text of a repository on GitHub can be searched after it was cloned.");
  const max = search.max ?? MAX_HITS;
  const { stdout, stderr } = await exec(searchScript(search, max), "", root, { signal });
  if (!stdout && stderr.trim()) throw new Error(stderr.trim());
  // Some rows only say that a binary file has the text.
  const rows = stdout.trimEnd().split("\n");
  const hits = readHits(rows.slice(0, max), root);
  hits.sort((a, b) => comparePaths(a.path, b.path) || a.line - b.line);
  return { hits, isCut: rows.length > max };
}

const comparePaths = (a: string, b: string) => (a === b ? 0 : compareNames(a, b) || (a < b ? -1 : 1));
