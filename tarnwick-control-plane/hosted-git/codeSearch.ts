import type { CoreSearchHit, CoreSearchResult } from "../../src/lib/hostedGit/records.ts";
import { findBranch } from "./contents.ts";
import { git } from "./git.ts";
import type { OpenRepository } from "./review.ts";

const AT_ONCE = 4;
const LONGEST_MS = 10_000;
const MAX_BYTES = 4 * 1024 * 1024;
/** Generated files have lines that fill a screen. */
const MAX_LINE = 300;

/** The default branches, in the order given. */
export async function searchCode(
  repositories: readonly OpenRepository[],
  query: string,
  limit: number,
): Promise<CoreSearchResult> {
  const left = [...repositories];
  const result: CoreSearchResult = { hits: [], truncated: false };
  const end = Date.now() + LONGEST_MS;
  while (left.length > 0 && result.hits.length <= limit && Date.now() < end) {
    const some = left.splice(0, AT_ONCE);
    const found = await Promise.all(some.map((repository) => searchOne(repository, query, end - Date.now())));
    for (const { hits, truncated } of found) {
      result.hits.push(...hits);
      result.truncated ||= truncated;
    }
  }
  const isMore = left.length > 0 || result.hits.length > limit;
  return { hits: result.hits.slice(0, limit), truncated: result.truncated || isMore };
}

async function searchOne(
  repository: OpenRepository,
  query: string,
  timeoutMs: number,
): Promise<CoreSearchResult> {
  const { folder, id, name, default_branch } = repository;
  const commit = await findBranch(folder, default_branch);
  if (!commit) return { hits: [], truncated: false };
  const search = [
    "grep",
    "-I",
    "-n",
    "-z",
    "--ignore-case",
    "--fixed-strings",
    "--full-name",
    "-e",
    query,
    commit,
  ];
  const { text, isCut } = await git(folder, search, {
    answers: [0, 1],
    maxBytes: MAX_BYTES,
    timeoutMs,
  });
  const lines = text.split("\n").slice(0, -1);
  const hits = lines.map((line): CoreSearchHit => {
    const [place = "", number, found = ""] = line.split("\0");
    return {
      repo_id: id,
      repo_name: name,
      path: place.slice(commit.length + 1),
      line: Number(number),
      text: around(found, query),
    };
  });
  return { hits, truncated: isCut };
}

/** The part of a long line where the query stands. */
function around(line: string, query: string): string {
  if (line.length <= MAX_LINE) return line;
  const at = line.toLowerCase().indexOf(query.toLowerCase());
  const start = Math.max(0, at - MAX_LINE / 3);
  return `${start > 0 ? "…" : ""}${line.slice(start, start + MAX_LINE)}…`;
}
