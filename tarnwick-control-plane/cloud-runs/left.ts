/** What an agent has made where nothing is pushed from. */
import path from "node:path";
import { splitRecords } from "../hosted-git/git.ts";
import { type Git, gitAt } from "../workplace/gitInside.ts";
import { listMade } from "../workplace/pictures.ts";
import { EMPTY_TREE } from "../workplace/trees.ts";
import type { Site } from "../workplace/workspace.ts";
import type { Sender } from "./delivery.ts";
import type { RunDesk } from "./desk.ts";

const MOST_NAMED = 20;
const MAYBE = { answers: [0, 1, 128, 129] };
const isIn = (inner: string, outer: string) => `${inner}/`.startsWith(`${outer}/`);

export const nameSome = (names: readonly string[]): string =>
  names.slice(0, MOST_NAMED).join(", ") + (names.length > MOST_NAMED ? " …" : "");

/** `id` tells it from another one that is called the same. */
interface Left {
  id: string;
  name: string;
}

/** The folders of all repositories in the workspace, but for those that package managers bring. */
async function findRepositories({ sandbox, signal }: Site): Promise<string[]> {
  const find = `${sandbox.work} -name node_modules -prune -o -name .git -print0`.split(" ");
  const { stdout } = await sandbox.run("find", find, { signal });
  return splitRecords(stdout).map(path.posix.dirname).sort();
}

/** Commits in the newest stash, on other branches, or on none, which the files don't hold. */
async function findCommits(git: Git): Promise<Left[]> {
  const refs = ["for-each-ref", "--no-merged=HEAD", "--format=%(objectname) %(refname:short)"];
  const named = await git([...refs, "refs/heads", "refs/stash"], MAYBE);
  const moves = await git(["log", "--walk-reflogs", "--format=%gs", "HEAD", "--"], MAYBE);
  const all = [
    ...[...named.matchAll(/^(\w+) (.+)$/gm)].map(([, id = "", name = ""]) => ({ id, name, but: [] })),
    // A branch that holds it is named by itself.
    ...[...new Set(moves.match(/(?<=moving from )[0-9a-f]{40,}/g))].map((id) => ({
      id,
      name: id.slice(0, 12),
      but: ["--branches"],
    })),
  ];
  const left: Left[] = [];
  for (const { id, name, but } of all) {
    const missing = await git(["rev-list", "--cherry-pick", "--right-only", `HEAD...${id}`], MAYBE);
    // What was pushed may hold the same as another commit, so those on both sides count above.
    const own = await git(["rev-list", id, "--not", "--remotes", ...but], MAYBE);
    if (own.match(/\w+/g)?.some((commit) => missing.includes(commit))) left.push({ id, name });
  }
  return left;
}

/** Files that the agent has `written` and that git ignores, or that lie in no repository. */
async function findFiles({ sandbox, place, signal }: Site, written: readonly string[]): Promise<Left[]> {
  const script = `for name; do
  if [ ! -e "$name" ]; then continue; fi
  case "$name" in
    ../*) git -C "$(dirname "$name")" rev-parse 2> /dev/null || printf '%s\\0' "$name (beside the repository)" ;;
    *) git ls-files --error-unmatch -- ":(literal)$name" > /dev/null 2>&1 || ! git check-ignore -q -- "$name" || printf '%s\\0' "$name (ignored)" ;;
  esac
done`;
  const { stdout } = await sandbox.run("bash", ["-c", script, "bash", ...written], { cwd: place, signal });
  return splitRecords(stdout).map((name) => ({ id: name, name }));
}

/** What was left where nothing is pushed from, each thing once. */
export async function tellLeft(site: Site, sender: Sender, desk: RunDesk): Promise<string[]> {
  const { told = [], others = [] } = desk.run().progress;
  const left = await findFiles(site, sender.listWritten());
  // A repository that the agent has begun within its own is a folder like any other, but for what its git alone holds.
  for (const folder of await findRepositories(site)) {
    if (!isIn(folder, site.place) || others.some((other) => isIn(folder, other))) continue;
    const where = folder === site.place ? "" : ` in ${path.posix.relative(site.place, folder)}`;
    for (const { id, name } of await findCommits(gitAt(site.sandbox, folder, site.signal)))
      left.push({ id, name: name + where });
  }
  const fresh = left.filter(({ id }) => !told.includes(id));
  if (fresh.length > 0) desk.progress({ told: [...told, ...fresh.map(({ id }) => id)] });
  return fresh.map(({ name }) => name);
}

/** Names of files that a repository's own host doesn't have so. */
async function findChanged(git: Git): Promise<string[]> {
  const own = await git(["rev-list", "--boundary", "HEAD", "--not", "--remotes", "--tags"], MAYBE);
  const known = own ? (/^-(.+)/m.exec(own)?.[1] ?? EMPTY_TREE) : "HEAD";
  const changed = await git(["diff", "--name-only", "--no-renames", "-z", known], MAYBE);
  const added = await git(["ls-files", "-z", "--others", "--exclude-standard"], MAYBE);
  return [...new Set([...splitRecords(changed), ...splitRecords(added)])].sort();
}

/** What isn't pushed, and whose absence its user may notice: each thing once. */
export async function nameLeft(site: Site, desk: RunDesk): Promise<void> {
  const { told = [], others = [] } = desk.run().progress;
  const fresh = (await listMade(site)).filter((name) => !told.includes(name));
  if (fresh.length > 0) desk.tell("left_out", {}, nameSome(fresh));
  for (const folder of await findRepositories(site)) {
    if (isIn(folder, site.place) && !others.includes(folder)) continue;
    const files = await findChanged(gitAt(site.sandbox, folder, site.signal));
    const names = files.filter((name) => !told.includes(`${folder}/${name}`));
    if (names.length > 0) desk.tell("not_pushed", {}, `${path.posix.basename(folder)}: ${nameSome(names)}`);
    fresh.push(...names.map((name) => `${folder}/${name}`));
  }
  if (fresh.length > 0) desk.progress({ told: [...told, ...fresh] });
}
