/** Commits that bring changes once more which another one holds, as a fix that is copied to another branch does. */
import { type Commit, commitsIn, type History, readGit } from "./commitOrigins.ts";

const MOST_COMPARED = 200;
const MOST_BRANCHES = 20;

const WHOLE = ["-p", "-U0", "--binary", "--no-color", "--no-ext-diff", "--no-textconv", "--no-renames"];
const COMPARABLE = [...WHOLE, "--ignore-submodules=none"];

/** "" where that can't be told, as a clone may lack files of old commits. Texts in whatever encoding stay different. */
const readChanges = (top: string, args: readonly string[]): Promise<string> =>
  readGit(top, args, "latin1").catch(() => "");

/** The lines that are changed, wherever they stand. */
const linesOf = (difference: string): string =>
  difference
    .split("\n")
    .filter((line) => !/^(index |@@ |$)/.test(line))
    .join("\n");

/** What each commit changes; a merge, against each of its parents. */
async function changesOf(top: string, ids: readonly string[]): Promise<Map<string, string>> {
  if (ids.length === 0) return new Map();
  const look = ["log", "--no-show-signature", "--no-walk=unsorted", "--format=%x00%H", "-m"];
  const texts = (await readChanges(top, [...look, ...COMPARABLE, ...ids])).split("\0").slice(1);
  const changes = new Map<string, string>();
  for (const text of texts) {
    const end = text.indexOf("\n");
    const id = text.slice(0, end);
    changes.set(id, (changes.get(id) ?? "") + linesOf(text.slice(end)));
  }
  return changes;
}

/** Commits that may be what the copies were made of: these keep the author and the time. */
async function originalsFor(
  top: string,
  copies: readonly [string, Commit][],
  { moves, origins }: History,
  own: readonly string[],
): Promise<Map<string, string[]>> {
  const written = [...moves.values()].flat().filter(({ id }) => origins.get(id)?.way === "written");
  const here = new Set(written.map(({ authorship }) => authorship));
  const elsewhere = copies.filter(([id, { authorship }]) => origins.has(id) && !here.has(authorship));
  const since = Math.min(...elsewhere.map(([, { authorship }]) => Number.parseInt(authorship, 10)));
  const known = elsewhere.length > 0 ? await commitsIn(top, [`--since=${since}`, ...own]) : [];
  const all = [...written, ...[...known].map(([id, { authorship }]) => ({ id, authorship }))];
  const groups = Map.groupBy(all, ({ authorship }) => authorship);
  return new Map([...groups].map(([authorship, commits]) => [authorship, commits.map(({ id }) => id)]));
}

/** For each copy of the project's own work its original. `own`: revisions whose history is the project's own. */
export async function ownCopiesAmong(
  top: string,
  copies: readonly [string, Commit][],
  history: History,
  own: readonly string[],
): Promise<Map<string, string>> {
  const originals = await originalsFor(top, copies, history, own);
  const candidates = copies.flatMap(([id, { authorship }]) => {
    const ids = originals.get(authorship);
    return ids ? [{ id, authorship, originals: ids }] : [];
  });
  const compared = new Set(candidates.flatMap(({ id, originals: ids }) => [id, ...ids]));
  if (compared.size === 0 || compared.size > MOST_COMPARED) return new Map();
  const changes = await changesOf(top, [...compared]);
  // Anybody can name another author and time: then it may be theirs that was adapted.
  const fromElsewhere = copies.filter(([id]) => !history.origins.has(id));
  const doubtful = new Set(fromElsewhere.map(([, { authorship }]) => authorship));
  return new Map(
    candidates.flatMap(({ id, authorship, originals: ids }): [string, string][] => {
      const isAdapted = history.origins.get(id)?.way === "adapted" && !doubtful.has(authorship);
      const change = changes.get(id);
      const original = ids.find(
        (other) => isAdapted || (change !== undefined && change === changes.get(other)),
      );
      return original ? [[id, original]] : [];
    }),
  );
}

/**
 * Which of the commits bring just what a stranger's commit or whole branch does: "merge --squash" and its like leave no
 * other trace.
 */
export async function strangersWorkAmong(
  top: string,
  written: readonly string[],
  strangers: { commits: readonly string[]; branches: readonly string[] },
): Promise<string[]> {
  const suspects = written.slice(-MOST_COMPARED);
  if (suspects.length === 0 || strangers.branches.length === 0) return [];
  const singles = strangers.commits.slice(-MOST_COMPARED);
  const changes = await changesOf(top, suspects);
  const wholes = strangers.branches
    .slice(-MOST_BRANCHES)
    .map(async (id) => linesOf(await readChanges(top, ["diff", ...COMPARABLE, `HEAD...${id}`])));
  const theirs = new Set([...(await Promise.all(wholes)), ...(await changesOf(top, singles)).values()]);
  theirs.delete("");
  return suspects.filter((id) => theirs.has(changes.get(id) ?? ""));
}
