/**
 * What an agent has made where nothing is pushed from: in a stash, on a branch that it has left, in a folder beside, in
 * files that git ignores or whose content it doesn't hold.
 */
import path from "node:path";
import { EMPTY_FILE, EMPTY_TREE, type Git, readFiles, SETTLED, settle } from "../workplace/ground.ts";
import { gitAt, type Site } from "../workplace/workspace.ts";
import type { RunDesk } from "./desk.ts";

const MOST_NAMED = 20;
/** A program takes only so many names at once. */
const MOST_AT_ONCE = 1000;
const MAYBE = { answers: [0, 1] };
/** A repository without a commit has no HEAD. */
const IF_BEGUN = { answers: [0, 128, 129] };

/** `place`: the repository that is pushed. */
type Where = Pick<Site, "sandbox" | "place" | "signal">;

/** Where something was left. */
export interface Left {
  /** As the agent and its user are told. */
  name: string;
  git: Git;
  /** A commit, or all files of a worktree. */
  object: string;
}

const isIn = (inner: string, outer: string) => inner.startsWith(`${outer}/`);

/** The folders of all repositories in the workspace. `others`: those of which nothing is pushed, as far as known. */
export async function findRepositories(
  { sandbox, place, signal }: Where,
  others: readonly string[],
): Promise<string[]> {
  const isWorktree = ["-type", "f", "-exec", "grep", "-q", "/worktrees/", "{}", ";"];
  const find = [sandbox.work, "-name", ".git", "-prune", "!", "(", ...isWorktree, ")", "-print0"];
  const { stdout } = await sandbox.run("find", find, { signal });
  const found = stdout
    .split("\0")
    .filter(Boolean)
    .map((name) => path.posix.dirname(name))
    .filter((one) => !others.some((other) => isIn(one, other) && !isIn(place, other)))
    .sort();
  // Programs put copies of others' projects where the own one ignores them.
  const made = found.filter((one) => isIn(one, place) && !others.includes(one));
  if (made.length === 0) return found;
  const ask = ["-c", "core.quotePath=false", "check-ignore", "--no-index", "--", ...made];
  const ignored = (await gitAt(sandbox, place, signal)(ask, MAYBE)).split("\n");
  return found.filter((one) => !ignored.includes(one));
}

interface Tip extends Omit<Left, "git"> {
  /** A branch that holds it is named by itself. */
  isLoose?: true;
}

/** Branches, the newest stash, and where the agent was on no branch before it went elsewhere. */
async function listTips(git: Git): Promise<Tip[]> {
  const refs = ["for-each-ref", "--no-merged=HEAD", "--format=%(objectname) %(refname:short)"];
  const named = await git([...refs, "refs/heads", "refs/stash"], IF_BEGUN);
  const moves = await git(["log", "--walk-reflogs", "--format=%gs", "HEAD", "--"], IF_BEGUN);
  const detached = new Set([...moves.matchAll(/moving from ([0-9a-f]{40,}) to/g)].map(([, id = ""]) => id));
  return [
    ...[...named.matchAll(/^(\w+) (.+)$/gm)].map(([, object = "", name = ""]) => ({ object, name })),
    ...[...detached].map((object) => ({ object, name: object.slice(0, 12), isLoose: true as const })),
  ];
}

/** Further worktrees with what isn't committed there. */
async function readWorktrees(git: Git): Promise<Omit<Left, "git">[]> {
  const [, ...others] = (await git(["worktree", "list", "--porcelain"])).split("\n\n");
  const states = others.map(async (entry) => {
    const [, name = ""] = /^worktree (.+)/.exec(entry) ?? [];
    const inner: Git = (args, options) => git(["-C", name, ...args], options);
    // The agent may have removed the folder alone.
    const gitFolder = await inner(["rev-parse", "--absolute-git-dir"], { answers: [0, 128] });
    const head = gitFolder && (await inner(["rev-parse", "--verify", "--quiet", "HEAD^{tree}"], MAYBE));
    const object = head && (await readFiles(inner, gitFolder));
    return object === head ? [] : [{ name, object }];
  });
  return (await Promise.all(states)).flat();
}

/** Changes in these repositories that neither their files hold nor anybody was told of. */
export async function findLeft(
  { sandbox, place, signal }: Where,
  repositories: readonly string[],
): Promise<Left[]> {
  const left: Left[] = [];
  for (const repository of repositories) {
    const git = gitAt(sandbox, repository, signal);
    const where = repository === place ? "" : ` in ${path.posix.relative(sandbox.work, repository)}`;
    const tips = await listTips(git);
    // A merge that the agent hasn't committed is, with the rest of its work.
    const merging = tips.length > 0 && (await git(["rev-parse", "--verify", "--quiet", "MERGE_HEAD"], MAYBE));
    const known = ["--not", "--remotes", `--glob=${SETTLED}/*`, ...(merging ? [merging] : [])];
    for (const { name, object, isLoose } of tips) {
      const own = ["rev-list", "-n1", "--cherry-pick", "--right-only", `HEAD...${object}`];
      if (await git([...own, ...known, ...(isLoose ? ["--branches"] : [])], IF_BEGUN))
        left.push({ name: name + where, git, object });
    }
    for (const { name, object } of await readWorktrees(git))
      if (!(await git(["for-each-ref", `--points-at=${object}`, SETTLED]))) left.push({ name, git, object });
  }
  return left;
}

/** Within a pattern. */
const literally = (name: string) => name.replace(/[\\*?[]/g, "\\$&");
const recordsIn = (text: string) => text.split("\0").filter(Boolean);

async function ignoredAmong(git: Git, patterns: readonly string[]): Promise<string[]> {
  if (patterns.length === 0) return [];
  const list = ["ls-files", "-z", "--others", "--ignored", "--exclude-standard"];
  return recordsIn(await git([...list, "--", ...patterns]));
}

/** Files that git knew at `start` and that are gone now, with the names of their contents. */
async function goneSince(git: Git, start: string): Promise<Map<string, string>> {
  const list = ["diff", "--raw", "--no-abbrev", "--no-renames", "--diff-filter=D", "-z", start];
  const records = start ? recordsIn(await git(list, IF_BEGUN)) : [];
  // Each name follows a record such as ":100644 000000 <content> <none> D".
  return new Map(
    records.flatMap((name, at) => (at % 2 ? [[name, records[at - 1]?.split(" ")[2] ?? ""]] : [])),
  );
}

/**
 * Folders where git ignores files that it knew elsewhere at `start`. What else a command writes can't be told from what a
 * build does.
 */
async function movedInto(git: Git, start: string): Promise<Set<string>> {
  const gone = await goneSince(git, start);
  const contents = new Set(gone.values());
  contents.delete(EMPTY_FILE);
  const names = new Set([...gone.keys()].map((file) => path.posix.basename(file)));
  const patterns = [...names].slice(0, MOST_AT_ONCE).map((name) => `:(glob)**/${literally(name)}`);
  // One that git was told to forget is still where it was.
  const found = (await ignoredAmong(git, patterns)).filter((file) => !gone.has(file));
  const folders = new Set<string>();
  for (let at = 0; at < found.length; at += MOST_AT_ONCE) {
    const some = found.slice(at, at + MOST_AT_ONCE);
    // A link that leads nowhere ends the answer.
    const ids = (await git(["hash-object", "--", ...some], { answers: [0, 128] })).split("\n");
    for (const [index, id] of ids.entries())
      if (contents.has(id)) folders.add(path.posix.dirname(some[index] ?? ""));
  }
  return folders;
}

/**
 * Files of the agent's that git ignores, though others may need them as much as the rest: those that it has `written`,
 * and those in folders to which it has moved others since `start`.
 */
export async function findIgnored(git: Git, written: readonly string[], start: string): Promise<string[]> {
  const inside = written.filter((name) => !path.posix.isAbsolute(name));
  const beside = [...(await movedInto(git, start))].map((folder) => `:(glob)${literally(folder)}/*`);
  return ignoredAmong(git, [...inside.map((name) => `:(literal)${name}`), ...beside]);
}

/** Of the files that the agent has written, those in the workspace that no repository holds. */
export async function findBeside(
  { sandbox, place, signal }: Where,
  written: readonly string[],
): Promise<string[]> {
  const beside = written.filter((name) => isIn(name, sandbox.work) && !isIn(name, place));
  if (beside.length === 0) return [];
  const repositoriesAbove = (name: string): string[] => {
    const folder = path.posix.dirname(name);
    return isIn(folder, sandbox.work) ? [`${folder}/.git`, ...repositoriesAbove(folder)] : [];
  };
  const wanted = new Set([...beside, ...beside.flatMap(repositoriesAbove)]);
  const { stdout } = await sandbox.run("find", [...wanted, "-maxdepth", "0", "-print0"], { signal });
  const there = new Set(recordsIn(stdout));
  return beside.filter((name) => there.has(name) && !repositoriesAbove(name).some((one) => there.has(one)));
}

/**
 * Files changed since `start` of which git commits only a pointer, because the project's setup has turned Git LFS on: what
 * they hold isn't uploaded with the commits.
 */
export async function findInLfs(git: Git, start: string): Promise<string[]> {
  if (!(await git(["config", "--get", "filter.lfs.clean"], MAYBE))) return [];
  // The agent may have begun the repository anew.
  const list = async (args: readonly string[]) => (await git(args, IF_BEGUN)).split("\0").filter(Boolean);
  const pattern = ["--exclude-standard", "--", ":(attr:filter=lfs)"];
  const added = await list(["ls-files", "-z", "--others", ...pattern]);
  const tracked = new Set(await list(["ls-files", "-z", "--cached", ...pattern]));
  if (tracked.size === 0) return added;
  const changed = await list(["diff", "--name-only", "-z", "--diff-filter=d", start || EMPTY_TREE]);
  return [...added, ...changed.filter((name) => tracked.has(name))];
}

/** Nobody needs to hear of it again. */
export async function settleLeft(left: readonly Left[]): Promise<void> {
  for (const { git, object } of left) await settle(git, object);
}

/** What stands in a folder of which nothing is pushed. Null: it isn't there. */
async function readOther(
  { sandbox, place, signal }: Where,
  folder: string,
): Promise<{ git: Git; files: string; isRepository: boolean } | null> {
  const own = gitAt(sandbox, place, signal);
  const top = await own(["-C", folder, "rev-parse", "--show-toplevel"], IF_BEGUN);
  if (top === folder) {
    const git = gitAt(sandbox, folder, signal);
    return { git, files: await readFiles(git, await git(["rev-parse", "--git-dir"])), isRepository: true };
  }
  // Git looks past the folder of a submodule that wasn't fetched.
  const entry = top && (await own(["--literal-pathspecs", "ls-files", "--stage", "--", folder]));
  if (!entry.startsWith("160000")) return null;
  const git: Git = (args, options) => own([`--work-tree=${folder}`, ...args], options);
  return { git, files: await readFiles(git, path.posix.join(place, ".git")), isRepository: false };
}

/** The files in such folders, as git names them all together. */
export async function readOthers(where: Where, folders: readonly string[]): Promise<Record<string, string>> {
  const files: Record<string, string> = {};
  for (const folder of folders) {
    const other = await readOther(where, folder);
    if (other) files[folder] = other.files;
  }
  return files;
}

/** The files of a repository that wasn't there before the agent, as others have them. */
async function publicFiles(git: Git): Promise<string> {
  const head = await git(["rev-parse", "--verify", "--quiet", "HEAD^{tree}"], MAYBE);
  const own = head && (await git(["rev-list", "--boundary", "HEAD", "--not", "--remotes", "--tags"]));
  if (!own) return head || EMPTY_TREE;
  const [, commit] = /^-(.+)/m.exec(own) ?? [];
  return commit ? `${commit}^{tree}` : EMPTY_TREE;
}

export const nameSome = (names: readonly string[]): string =>
  names.slice(0, MOST_NAMED).join(", ") + (names.length > MOST_NAMED ? " …" : "");

/** What was changed in repositories that this run doesn't push is told, since it goes with the run's files. */
export async function nameOthers(
  where: Where,
  repositories: readonly string[],
  desk: RunDesk,
): Promise<void> {
  const { others: before = {} } = desk.run().progress;
  const beside = repositories.filter((one) => !`${one}/`.startsWith(`${where.place}/`));
  const others: Record<string, string> = {};
  for (const folder of new Set([...Object.keys(before), ...beside])) {
    const other = await readOther(where, folder);
    if (!other) continue;
    const { git, files, isRepository } = other;
    others[folder] = files;
    if (before[folder] === files) continue;
    const known = before[folder] ?? EMPTY_TREE;
    const from = known === EMPTY_TREE && isRepository ? await publicFiles(git) : known;
    const changed = await git(["diff-tree", "-r", "--name-only", from, files]);
    const names = changed.split("\n").filter(Boolean);
    if (names.length === 0) continue;
    desk.tell("not_pushed", {}, `${path.basename(folder)}: ${nameSome(names)}`);
  }
  desk.progress({ others });
}
