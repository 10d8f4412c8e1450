import type { CoreSearchHit, CoreSearchResult } from "../../src/lib/hostedGit/records.ts";
import { messageOf } from "../../src/lib/messageOf.ts";
import { findBranch } from "./contents.ts";
import { git } from "./git.ts";
import { type FoundLine, isGone, type KeptText, keepText, placeLines } from "./keptText.ts";
import type { OpenRepository } from "./review.ts";

const AT_ONCE = 4;
const LONGEST_MS = 10_000;
/** Of a repository with more text than can be searched, which may be the same text over and over. */
const MOST_OF_TOO_MUCH = 20;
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
    const found = await Promise.all(some.map((repository) => searchOne(repository, query, limit)));
    for (const { hits, truncated } of found) {
      result.hits.push(...hits);
      result.truncated ||= truncated;
    }
  }
  const isMore = left.length > 0 || result.hits.length > limit;
  return { hits: result.hits.slice(0, limit), truncated: result.truncated || isMore };
}

/** A repository that can't be read, or not in time, leaves the others as they are. */
async function searchOne(
  repository: OpenRepository,
  query: string,
  limit: number,
): Promise<CoreSearchResult> {
  const { folder, id, name, default_branch } = repository;
  try {
    const commit = await findBranch(folder, default_branch);
    if (!commit) return { hits: [], truncated: false };
    const kept = await keepText(folder, commit);
    if (!kept) return { hits: [], truncated: true };
    const found = await searchText(kept, query, limit).catch((error: unknown) => {
      if (!isGone(kept)) throw error;
    });
    // A push came in between.
    if (!found || isGone(kept)) return await searchOne(repository, query, limit);
    const hits = found.lines.map(
      (line): CoreSearchHit => ({ repo_id: id, repo_name: name, ...line, text: around(line.text, query) }),
    );
    return { hits, truncated: found.isCut || kept.isCut };
  } catch (error) {
    console.error(`[control-plane] ${id} can't be searched: ${messageOf(error)}`);
    return { hits: [], truncated: true };
  }
}

async function searchText(
  kept: KeptText,
  query: string,
  limit: number,
): Promise<{ lines: FoundLine[]; isCut: boolean }> {
  const most = kept.isCut ? MOST_OF_TOO_MUCH : limit + 1;
  const options = ["-a", "-h", "-n", "-z", "--ignore-case", "--fixed-strings", `--max-count=${most}`];
  const { text, isCut } = await git(
    kept.folder,
    ["grep", "--no-index", ...options, "-e", query, "--", kept.name],
    { answers: [0, 1], maxBytes: MAX_BYTES, timeoutMs: LONGEST_MS },
  );
  const lines = text
    .split("\n")
    .slice(0, -1)
    .map((line) => {
      const end = line.indexOf("\0");
      return { number: Number(line.slice(0, end)), text: line.slice(end + 1) };
    });
  return { lines: await placeLines(kept, lines), isCut };
}

/** The part of a long line where the query stands. */
function around(line: string, query: string): string {
  if (line.length <= MAX_LINE) return line;
  const at = line.toLowerCase().indexOf(query.toLowerCase());
  const start = Math.max(0, at - MAX_LINE / 3);
  return `${start > 0 ? "…" : ""}${line.slice(start, start + MAX_LINE)}…`;
}
