/** Commits that bring the project's own changes once more, as a fix that is copied to another branch does. */
import { type Commit, commitsIn, type History, readGit } from "./commitOrigins.ts";

const MOST_COMPARED = 200;

/** The lines that each commit changes, wherever they stand; of a merge, against each of its parents. */
async function changesOf(top: string, ids: readonly string[]): Promise<Map<string, string>> {
  const look = ["log", "--no-show-signature", "--no-walk=unsorted", "--format=%x00%H", "-m", "-p", "-U0"];
  const whole = ["--binary", "--no-color", "--no-ext-diff", "--no-textconv", "--no-renames"];
  const command = [...look, ...whole, "--ignore-submodules=none", ...ids];
  // Texts in whatever encoding stay different from each other.
  const texts = (await readGit(top, command, "latin1")).split("\0").slice(1);
  const changes = new Map<string, string>();
  for (const text of texts) {
    const [id = "", ...lines] = text.split("\n");
    const changed = lines.filter((line) => !/^(index |@@ |$)/.test(line));
    changes.set(id, [changes.get(id) ?? "", ...changed].join("\n"));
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

/** Which of the commits do so. `own`: revisions whose history is the project's own. */
export async function ownCopiesAmong(
  top: string,
  copies: readonly [string, Commit][],
  history: History,
  own: readonly string[],
): Promise<Set<string>> {
  const originals = await originalsFor(top, copies, history, own);
  const candidates = copies.flatMap(([id, { authorship }]) => {
    const ids = originals.get(authorship);
    return ids ? [{ id, originals: ids }] : [];
  });
  const compared = new Set(candidates.flatMap(({ id, originals: ids }) => [id, ...ids]));
  if (compared.size === 0 || compared.size > MOST_COMPARED) return new Set();
  const changes = await changesOf(top, [...compared]);
  const same = candidates.filter(
    ({ id, originals: ids }) =>
      history.origins.get(id)?.way === "adapted" ||
      ids.some((original) => changes.get(id) === changes.get(original)),
  );
  return new Set(same.map(({ id }) => id));
}
