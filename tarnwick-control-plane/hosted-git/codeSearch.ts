import path from "node:path";
import type { CoreSearchHit, CoreSearchResult } from "../../src/lib/hostedGit/records.ts";
import { messageOf } from "../../src/lib/messageOf.ts";
import { readBranch } from "./contents.ts";
import { git } from "./git.ts";
import { isGone, type KeptText, keepText, type NumberedLine, placeLines } from "./keptText.ts";
import type { OpenRepository } from "./review.ts";

const AT_ONCE = 4;
/** A frequent word fills the answer from the first few; all others are then looked at together. */
const FIRST = 16;
const LONGEST_MS = 10_000;
/** Of a repository with more text than can be searched, which may be the same text over and over. */
const MOST_OF_TOO_MUCH = 20;
const MAX_BYTES = 4 * 1024 * 1024;
/** Generated files have lines that fill a screen. */
const MAX_LINE = 300;

interface Search {
  query: string;
  limit: number;
  end: number;
}

/** The default branches, in the order given. */
export async function searchCode(
  repositories: readonly OpenRepository[],
  query: string,
  limit: number,
): Promise<CoreSearchResult> {
  const left = [...repositories];
  const result: CoreSearchResult = { hits: [], truncated: false };
  const end = Date.now() + LONGEST_MS;
  let count = FIRST;
  while (left.length > 0 && result.hits.length <= limit && Date.now() < end) {
    const some = left.slice(0, count);
    const { hits, truncated, isTooMuch } = await searchTogether(some, { query, limit, end });
    // Long lines of one must not take the place of what the others have.
    if (isTooMuch && some.length > 1 && Date.now() < end) {
      count = Math.ceil(some.length / FIRST);
      continue;
    }
    result.hits.push(...hits);
    result.truncated ||= truncated || isTooMuch;
    left.splice(0, count);
    count *= FIRST;
  }
  const isMore = left.length > 0 || result.hits.length > limit;
  return { hits: result.hits.slice(0, limit), truncated: result.truncated || isMore };
}

/** Starting a program for each repository takes far longer than all the reading. */
async function searchTogether(
  repositories: readonly OpenRepository[],
  search: Search,
): Promise<CoreSearchResult & { isTooMuch: boolean }> {
  const texts: (KeptText | null | undefined)[] = [];
  for (let at = 0; at < repositories.length; at += AT_ONCE) {
    texts.push(
      ...(await Promise.all(repositories.slice(at, at + AT_ONCE).map((one) => textOf(one, search)))),
    );
  }
  const { lines, isCut } = await findLines(
    texts.filter((text) => !!text),
    search,
  );
  const found = await Promise.all(
    repositories.map(async (repository, index): Promise<CoreSearchResult> => {
      const text = texts[index];
      if (!text) return { hits: [], truncated: text === null };
      const own = lines.get(fileOf(text)) ?? [];
      const most = text.isCut ? MOST_OF_TOO_MUCH : own.length;
      const placed = await placeLines(text, own.slice(0, most)).catch((error: unknown) => {
        if (!isGone(text)) throw error;
        return [];
      });
      if (isGone(text)) {
        // A push came in between.
        const again = await searchTogether([repository], search);
        return { hits: again.hits, truncated: again.truncated || again.isTooMuch };
      }
      const { id: repo_id, name: repo_name } = repository;
      const hits = placed.map(
        (line): CoreSearchHit => ({ repo_id, repo_name, ...line, text: around(line.text, search.query) }),
      );
      return { hits, truncated: text.isCut };
    }),
  );
  return {
    hits: found.flatMap(({ hits }) => hits),
    truncated: found.some(({ truncated }) => truncated),
    isTooMuch: isCut,
  };
}

/** Undefined: there is none. Null: it can't be read, or not in time, which leaves the others as they are. */
async function textOf(
  { folder, id, default_branch }: OpenRepository,
  { end }: Search,
): Promise<KeptText | null | undefined> {
  if (Date.now() >= end) return null;
  try {
    const commit = await readBranch(folder, default_branch);
    return commit ? await keepText(folder, commit) : undefined;
  } catch (error) {
    console.error(`[control-plane] ${id} can't be searched: ${messageOf(error)}`);
    return null;
  }
}

/** Below the folder of all repositories. */
const fileOf = ({ folder, name }: KeptText) =>
  path.join(path.basename(path.dirname(folder)), path.basename(folder), name);

/** By file. */
async function findLines(
  texts: readonly KeptText[],
  { query, limit, end }: Search,
): Promise<{ lines: Map<string, NumberedLine[]>; isCut: boolean }> {
  const [first] = texts;
  if (!first) return { lines: new Map(), isCut: false };
  const options = ["-a", "-n", "-z", "--ignore-case", "--fixed-strings", `--max-count=${limit + 1}`];
  const { text, isCut } = await git(
    path.resolve(first.folder, "../.."),
    ["grep", "--no-index", `--threads=${AT_ONCE}`, ...options, "-e", query, "--", ...texts.map(fileOf)],
    { answers: [0, 1], maxBytes: MAX_BYTES, timeoutMs: Math.max(0, end - Date.now()) },
  );
  const found = text
    .split("\n")
    .filter(Boolean)
    .map((line) => {
      // "<file>\0<number>\0<text>"
      const middle = line.indexOf("\0");
      const last = line.indexOf("\0", middle + 1);
      const number = Number(line.slice(middle + 1, last));
      return { file: line.slice(0, middle), number, text: line.slice(last + 1) };
    });
  return { lines: Map.groupBy(found, ({ file }) => file), isCut };
}

/** The part of a long line where the query stands. */
function around(line: string, query: string): string {
  if (line.length <= MAX_LINE) return line;
  const at = line.toLowerCase().indexOf(query.toLowerCase());
  const start = Math.max(0, at - MAX_LINE / 3);
  return `${start > 0 ? "…" : ""}${line.slice(start, start + MAX_LINE)}…`;
}
