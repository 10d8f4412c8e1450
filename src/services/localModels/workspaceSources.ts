/** Finds the places in the open workspace that a question is about. */
import type { Target } from "../../lib/target.ts";
import { readFile } from "../orchestrator/index.ts";
import { searchText } from "../search/textSearch.ts";
import { getWorkspaceRoot } from "../workspace/index.ts";

/** One numbered source as the assistant lists it. */
export interface WorkspaceSourceEntry {
  n: number;
  title: string;
  source: "workspace";
  source_id: string;
  module: "build";
  url: null;
  snippet: string;
  target: Target;
}
export interface WorkspaceSource {
  entry: WorkspaceSourceEntry;
  text: string;
}

/**
 * Needs no words of one or two letters, because `workspaceKeywords` takes none shorter than three
 * characters. All stand in lower case, as the question does when it is compared.
 */
export const WORKSPACE_STOP_WORDS: ReadonlySet<string> = new Set(
  "the and for with that this what when where which who how does our your from into about have has are was were will would should could can you they them their there here then than also just only some any all not but".split(
    " ",
  ),
);
const MAX_KEYWORDS = 6;
const MAX_FILES = 6;
const MAX_HITS = 200;
const ENTRY_SNIPPET = 200;

export function workspaceKeywords(question: string): string[] {
  // "Where does the user_id come from?" gives where, does, the, user_id, come and from; after the
  // stop words, user_id and come are left. Letters of any script count, and a question without
  // such words gives an empty list.
  const words = question.toLowerCase().match(/[\p{L}\p{N}][\p{L}\p{N}_-]{2,}/gu) ?? [];
  // The limit applies after repeats and stop words are gone, so these use up none of the six
  // places. The order is that of the question.
  return [...new Set(words)].filter((word) => !WORKSPACE_STOP_WORDS.has(word)).slice(0, MAX_KEYWORDS);
}

export interface SearchHit {
  path: string;
  line: number;
}

/** The files in which most of the keywords stand, with the lines. `hits` holds one list a keyword. */
export function rankSearchHits(hits: readonly SearchHit[][]): { path: string; lines: number[] }[] {
  const files = new Map<string, { path: string; keywords: Set<number>; lines: number[] }>();
  // The index of a list stands for its keyword, so a keyword found many times in a file still
  // counts once in the set.
  for (const [keyword, found] of hits.entries()) {
    for (const { path, line } of found) {
      const file = files.get(path) ?? { path, keywords: new Set(), lines: [] };
      files.set(path, file);
      file.keywords.add(keyword);
      // A line that holds two keywords is added twice, and both count where files are tied on
      // keywords.
      file.lines.push(line);
    }
  }
  // A file with two keywords on two lines comes before one with a single keyword on fifty. Full
  // ties stay in the order in which the files were first found.
  return [...files.values()]
    .sort((a, b) => b.keywords.size - a.keywords.size || b.lines.length - a.lines.length)
    .slice(0, MAX_FILES);
}

const AROUND = 6;
const MAX_PLACES = 4;
const MAX_SNIPPET = 1500;

/** The lines around the first hits; "…" stands for what was left out between them. */
export function snippetAround(content: string, hitLines: readonly number[]): string {
  const lines = content.split(/\r?\n/);
  // Sorted as a copy, so the ranked hits stay as they are. The earliest places win, and a line
  // listed twice takes two of the four.
  const places = hitLines.toSorted((a, b) => a - b).slice(0, MAX_PLACES);
  let snippet = "";
  let last = 0;
  for (const place of places) {
    const end = Math.min(lines.length, place + AROUND);
    for (let number = Math.max(last + 1, place - AROUND); number <= end; number++) {
      if (last && number > last + 1) snippet += "…\n";
      snippet += `${lines[number - 1]}\n`;
      last = number;
    }
  }
  return snippet.slice(0, MAX_SNIPPET);
}

export async function gatherWorkspaceSources(question: string): Promise<WorkspaceSource[]> {
  const root = getWorkspaceRoot();
  // The lists come back in the order of the keywords, whichever search ends first. A search that
  // fails counts as one without hits and doesn't spoil the others.
  const hits = await Promise.all(
    workspaceKeywords(question).map((word) =>
      searchText({ query: word, max: MAX_HITS }, root).then(
        ({ hits }) => hits,
        () => [],
      ),
    ),
  );
  const sources: WorkspaceSource[] = [];
  for (const { path, lines } of rankSearchHits(hits)) {
    const file = await readFile(path, root).catch(() => null);
    if (!file) continue;
    const text = snippetAround(file.content, lines);
    // Counted from what was really added: a file that can't be read leaves no gap in the numbers.
    const n = sources.length + 1;
    const snippet = text.slice(0, ENTRY_SNIPPET);
    sources.push({
      entry: {
        n,
        title: path,
        source: "workspace",
        source_id: path,
        module: "build",
        url: null,
        snippet,
        target: { module: "build", kind: "workspace-file", id: path },
      },
      text,
    });
  }
  return sources;
}
