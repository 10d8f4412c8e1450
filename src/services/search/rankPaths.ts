import { withoutAccents } from "../../lib/withoutAccents.ts";

/** Most paths have none of the letters for which the longer way is there. */
const folded = (text: string) => (/[^\0-\x7f]/.test(text) ? withoutAccents(text) : text.toLowerCase());

/**
 * How well typed letters fit a path that has them in order; -1 when it doesn't. Letters that stand together count
 * more than scattered ones, and those at the beginning of a name more again.
 */
export function fuzzyPathScore(query: string, candidate: string): number {
  const wanted = folded(query);
  const given = folded(candidate);
  let score = 0;
  let matched = 0;
  let run = 0;
  for (let at = 0; at < given.length && matched < wanted.length; at += 1) {
    if (given[at] !== wanted[matched]) {
      run = 0;
      continue;
    }
    matched += 1;
    run += 1;
    score += 2 * run + (at === 0 || given[at - 1] === "/" || given[at - 1] === "." ? 5 : 0);
  }
  return matched === wanted.length ? score : -1;
}

/** The best first, of equal ones the shorter. The file's own name counts before the folders around it. */
export function rankPaths<T>(query: string, items: readonly T[], pathOf: (item: T) => string): T[] {
  const wanted = query.replace(/\s+/g, "");
  if (!wanted) return [...items];
  const ranked: { item: T; score: number; length: number }[] = [];
  for (const item of items) {
    const path = pathOf(item);
    const score = fuzzyPathScore(wanted, path);
    if (score < 0) continue;
    const ofName = fuzzyPathScore(wanted, path.slice(path.lastIndexOf("/") + 1));
    ranked.push({ item, score: score + 2 * Math.max(0, ofName), length: path.length });
  }
  return ranked.sort((a, b) => b.score - a.score || a.length - b.length).map(({ item }) => item);
}
