/**
 * The agent's work apart from what the setup has changed in the same files: the state after the setup is a commit that
 * stays in the sandbox, and only the difference to it is carried over to what others know.
 */
import { randomUUID } from "node:crypto";
import { HTTPException } from "hono/http-exception";

/** In the repository inside the sandbox. */
export type Git = (
  args: readonly string[],
  options?: { environment?: Record<string, string>; answers?: readonly number[] },
) => Promise<string>;

/** Commits; empty in a repository that has none yet. */
export interface Ground {
  /** The newest one that others have, too. */
  known: string;
  /** On top of it, with what the setup has left; the same one where that is nothing. */
  start: string;
  /** The newest one that may be others' work: the run itself has pushed what follows it. Without this, `known`. */
  theirs?: string;
}

export const EMPTY_TREE = "4b825dc642cb6eb9a060e54bf8d69288fbee4904";
export const EMPTY_FILE = "e69de29bb2d1d6434b8b29ae775ad8c2e48c5391";
const SETUP = "What the environment's setup has changed";

const treeOf = (commit: string) => (commit ? `${commit}^{tree}` : EMPTY_TREE);
const idOf = async (git: Git, name: string) =>
  /^[0-9a-f]{40,}$/.test(name) ? name : git(["rev-parse", "--verify", name]);
const recordsIn = (text: string) => text.split("\0").filter(Boolean);

function commitTree(
  git: Git,
  tree: string,
  parents: readonly string[],
  message = SETUP,
  environment: Record<string, string> = {},
): Promise<string> {
  const on = parents.filter(Boolean).flatMap((parent) => ["-p", parent]);
  return git(["commit-tree", tree, ...on, "-m", message], { environment });
}

/** Git may not read one of them, or misses the program that it has to go through. */
export class UntakenFiles extends HTTPException {}

/** An index of its own: the agent's stays as it is. */
const ownIndex = (gitFolder: string) => ({ GIT_INDEX_FILE: `${gitFolder}/run-index` });
const OWN_INDEX = { environment: { ...ownIndex(".git"), GIT_LITERAL_PATHSPECS: "1" } };

/**
 * Adds all files as they are. Of a folder with a repository of its own, as many tools begin one, git would take only the
 * name, unless it knows a file in there. A further worktree holds the same project once more.
 */
export async function addAll(git: Git, environment: Record<string, string> = {}): Promise<void> {
  const inner = ["ls-files", "-z", "--others", "--exclude-standard", "--", "*/"];
  const worktrees: string[] = [];
  for (;;) {
    const found = recordsIn(await git(inner, { environment })).filter((name) => !worktrees.includes(name));
    if (found.length === 0) break;
    for (const name of found) {
      const gitFolder = await git(["-C", name, "rev-parse", "--absolute-git-dir"]);
      // Such a file isn't there, so it is gone again as soon as the others are added.
      const entry = ["--cacheinfo", `100644,${EMPTY_FILE},${name}.run`];
      if (/\/worktrees\/[^/]+$/.test(gitFolder)) worktrees.push(name);
      else await git(["update-index", "--add", "--replace", ...entry], { environment });
    }
  }
  const but = worktrees.map((name) => `:(exclude,literal)${name}`);
  const add = (...how: string[]) => git(["add", ...how, "--", ".", ...but], { environment });
  try {
    // In a sparse checkout git refuses new files beside its folders. Those that aren't checked out there aren't gone.
    await add("--all").catch(async () => {
      await add("--sparse", "--ignore-removal");
      await add("--all");
    });
  } catch (error) {
    if (!(error instanceof HTTPException)) throw error;
    throw new UntakenFiles(409, { message: `Git can't take the files as they are. ${error.message}` });
  }
}

/** All files as they are, committed or not. */
export async function readFiles(git: Git, gitFolder = ".git"): Promise<string> {
  const environment = ownIndex(gitFolder);
  const index = { environment };
  await git(["read-tree", "--reset", "HEAD"], index).catch(() => git(["read-tree", "--empty"], index));
  await addAll(git, environment);
  return git(["write-tree"], index);
}

/** Whatever needn't be looked for any more: it was there before the agent, is pushed, or has gone on with the files. */
export const SETTLED = "refs/run/settled";

/** Before the branch begins anew below the same files. Other branches may hold these commits, too. */
export const settle = (git: Git, object = "HEAD"): Promise<string> =>
  git(["update-ref", `${SETTLED}/${randomUUID()}`, object], { answers: [0, 128] });

/** `tree` with some files as they are in another one, or gone as they are there. */
async function withFilesOf(git: Git, tree: string, other: string, files: readonly string[]): Promise<string> {
  if (files.length === 0) return tree;
  await git(["read-tree", "--reset", tree], OWN_INDEX);
  await git(["reset", "--quiet", other, "--", ...files], OWN_INDEX);
  return git(["write-tree"], OWN_INDEX);
}

/** Files with conflicts have both versions in them, between marks. */
async function mergeTrees(
  git: Git,
  names: { base: string; ours: string; theirs: string },
): Promise<{ tree: string; conflicts: string[] }> {
  const ids = await git(["rev-parse", names.base, names.ours, names.theirs]);
  const [base = "", ours = "", theirs = ""] = ids.split("\n");
  if (base === ours || ours === theirs) return { tree: theirs, conflicts: [] };
  if (base === theirs) return { tree: ours, conflicts: [] };
  const common = await commitTree(git, base, []);
  const sides = [await commitTree(git, ours, [common]), await commitTree(git, theirs, [common])];
  // A renamed folder would draw the files with it that others have put into it, as conflicts.
  const merge = [
    "-c",
    "merge.directoryRenames=false",
    "merge-tree",
    "--write-tree",
    "-z",
    "--name-only",
    "--no-messages",
    ...sides,
  ];
  const [tree = "", ...conflicts] = recordsIn(await git(merge, { answers: [0, 1] }));
  return { tree, conflicts };
}

/** Of these files, those that nobody would add who has but `known`. */
async function ignoredAt(git: Git, known: string, files: readonly string[]): Promise<string[]> {
  if (files.length === 0) return [];
  await git(["read-tree", "--reset", treeOf(known)], OWN_INDEX);
  const list = ["ls-files", "-z", "--others", "--ignored", "--exclude-standard", "--", ...files];
  return recordsIn(await git(list, OWN_INDEX));
}

/**
 * What was changed since `start`, done to `known`. A file in which both have changed the same becomes the newer one;
 * one that the setup has made stays away once it is ignored, though it is a tracked one here.
 */
export async function carryOver(git: Git, { known, start }: Ground, files: string): Promise<string> {
  if (known === start) return idOf(git, files);
  const merged = await mergeTrees(git, { base: treeOf(start), ours: treeOf(known), theirs: files });
  const ignored = await ignoredAt(git, known, merged.conflicts);
  const newer = merged.conflicts.filter((file) => !ignored.includes(file));
  const tree = await withFilesOf(git, merged.tree, files, newer);
  return withFilesOf(git, tree, treeOf(known), ignored);
}

const MOST_AT_ONCE = 1000;

/**
 * Setups tell git to overlook what they change in a project's settings. That would keep back the agent's changes of these
 * files, and others' from being taken in.
 */
async function overlookNothing(git: Git): Promise<void> {
  const marked = recordsIn(await git(["ls-files", "-v", "-z"])).filter((record) => !record.startsWith("H "));
  if (marked.length === 0) return;
  const isSparse =
    (await git(["config", "--type=bool", "core.sparseCheckout"], { answers: [0, 1] })) === "true";
  const forget = async (option: string, mark: RegExp) => {
    const names = marked.filter((record) => mark.test(record)).map((record) => record.slice(2));
    for (let at = 0; at < names.length; at += MOST_AT_ONCE)
      await git(["update-index", option, "--", ...names.slice(at, at + MOST_AT_ONCE)]);
  };
  await forget("--no-assume-unchanged", /^[a-z]/);
  // Files that aren't checked out have the same mark.
  if (!isSparse) await forget("--no-skip-worktree", /^s/i);
}

/** Whether the newest commit is this one, and all files are as they are there. */
async function isUnchanged(git: Git, commit: string): Promise<boolean> {
  // Settings of the project could leave something out.
  const all = ["--untracked-files=normal", "--ignore-submodules=none"];
  const records = recordsIn(
    await git(["status", "--porcelain=v2", "--branch", "--no-ahead-behind", "-z", ...all]),
  );
  return records.includes(`# branch.oid ${commit}`) && records.every((record) => record.startsWith("# "));
}

/** Takes the files as they are for the setup's work. */
export async function beginAt(git: Git, known: string): Promise<Ground> {
  await overlookNothing(git);
  if (await isUnchanged(git, known)) {
    await settle(git);
    return { known, start: known };
  }
  await addAll(git);
  const tree = await git(["write-tree"]);
  const start = tree === (await idOf(git, treeOf(known))) ? known : await commitTree(git, tree, [known]);
  await settle(git);
  if (start !== known) await settle(git, start);
  if (start) await git(["reset", "--soft", start]);
  return { known, start };
}

/** In a sparse checkout, what the agent has made beside its folders stays where it is. */
const checkOut = (git: Git, branch: string, commit: string): Promise<string> =>
  git(["-c", "core.sparseCheckout=false", "checkout", "--quiet", "--force", "-B", branch, commit]);

/**
 * Back to the branch for an agent that has left it, such as to look at an earlier commit: with what it has changed
 * there, and everything that the branch holds.
 */
export async function comeBack(git: Git, start: string, branch: string): Promise<void> {
  const ref = `refs/heads/${branch}`;
  const place = await git(["symbolic-ref", "--quiet", "HEAD"], { answers: [0, 1] });
  if (!start || place === ref) return;
  const isIn = async (one: string, other: string) =>
    (await git(["merge-base", one, other], { answers: [0, 1] })) === one;
  const own = await git(["rev-parse", "--verify", "--quiet", ref], { answers: [0, 1] });
  const tip = own && (await isIn(start, own)) ? own : start;
  const head = await idOf(git, "HEAD");
  if (await isIn(tip, head)) return;
  const beside = await git(["rev-list", "--boundary", head, "--not", tip, "--remotes=origin"]);
  const left = beside ? (/^-(.+)/m.exec(beside)?.[1] ?? tip) : head;
  const tree = await carryOver(git, { known: tip, start: left }, treeOf(head));
  const isSame = tree === (await idOf(git, treeOf(tip)));
  const next = isSame ? tip : await copyCommit(git, head, tree, [tip]);
  await settle(git);
  await checkOut(git, branch, next);
}

/**
 * The newest commit as others get it, on top of what they know. Empty: there is none. `base`: where the run's own
 * branch began, on which commits that were written anew may replace those that the run has pushed.
 */
export async function publicHead(git: Git, ground: Ground, base: string | null): Promise<string> {
  const { known, start } = ground;
  const head = await git(["rev-parse", "--verify", "--quiet", "HEAD"], { answers: [0, 1] });
  if (!head || !start) return head;
  const isOnTop = (await git(["merge-base", start, head], { answers: [0, 1] })) === start;
  if (!isOnTop) return headBeside(git, ground, head, base);
  if (known === start) return head;
  const order = ["--reverse", "--topo-order", "--parents"];
  const list = await git(["rev-list", ...order, head, "--not", start, "--remotes=origin"]);
  const copies = new Map([[start, known]]);
  for (const line of list.split("\n").filter(Boolean)) {
    const [commit = "", ...parents] = line.split(" ");
    const from = parents.find((parent) => copies.has(parent)) ?? parents[0] ?? "";
    const onto = copies.get(from) ?? from;
    const tree = await carryOver(git, { known: onto, start: from }, treeOf(commit));
    const isEmpty = parents.length === 1 && tree === (await idOf(git, treeOf(onto)));
    const copied = parents.map((parent) => copies.get(parent) ?? parent);
    copies.set(commit, isEmpty ? onto : await copyCommit(git, commit, tree, copied));
  }
  return copies.get(head) ?? known;
}

/** The same for an agent that has written commits anew, or gone back behind them: its files are what is wanted. */
async function headBeside(
  git: Git,
  { known, start, theirs = known }: Ground,
  head: string,
  base: string | null,
): Promise<string> {
  const own = await git(["rev-list", "--boundary", head, "--not", "--remotes=origin"]);
  const onto = own ? [...own.matchAll(/^-(.+)/gm)].map(([, commit = ""]) => commit) : [head];
  const independent = async (commit: string) =>
    // A base without a commit, or one that is gone, is none.
    (await git(["merge-base", "--independent", commit, ...onto], { answers: [0, 128] })).split("\n");
  const isBehind = async (commit: string) =>
    !onto.includes(commit) && (await independent(commit)).join() === commit;
  const keepsTheirs = async (from: string) =>
    (await git(["rev-list", "--count", theirs, "--not", head, from], { answers: [0, 128] })) === "0";
  const mayReplace = own && base !== null && known === start;
  if (mayReplace && !(await isBehind(base)) && (await keepsTheirs(base))) return head;
  const tree = await carryOver(git, { known, start }, treeOf(head));
  const parents = await independent(known);
  if (parents.length === 1 && tree === (await idOf(git, treeOf(known)))) return known;
  // The first one is where the branch was.
  parents.sort((one, other) => Number(other === known) - Number(one === known));
  return own
    ? copyCommit(git, head, tree, parents)
    : commitTree(git, tree, parents, `Go back to ${head.slice(0, 12)}`);
}

async function copyCommit(git: Git, commit: string, tree: string, parents: string[]): Promise<string> {
  const [name = "", email = "", date = "", ...message] = (
    await git(["log", "-1", "--format=%an%n%ae%n%aI%n%B", commit])
  ).split("\n");
  const author = { GIT_AUTHOR_NAME: name, GIT_AUTHOR_EMAIL: email, GIT_AUTHOR_DATE: date };
  return commitTree(git, tree, parents, message.join("\n"), author);
}

/**
 * Takes the agent's commits back, and leaves its files: a later commit wouldn't take away what an earlier one shows.
 * `unwanted` are committed again only if nothing ignores them by then.
 */
export async function uncommit(git: Git, start: string, unwanted: readonly string[] = []): Promise<void> {
  if (!start) return;
  await settle(git);
  await git(["reset", "--quiet", "--soft", start]);
  const ignored = recordsIn(await git(["ls-files", "-z", "--cached", "--ignored", "--exclude-standard"]));
  await git(["reset", "--quiet"]);
  const forced = ignored.filter((file) => !unwanted.includes(file));
  if (forced.length > 0)
    await git(["add", "--force", "--", ...forced], { environment: { GIT_LITERAL_PATHSPECS: "1" } });
}

/** The agent's files before the last step of others was taken in: pictures and deleted files get no conflict marks. */
export const OWN_FILES = "refs/run/own";

/**
 * Goes on from a commit of others, with what the agent and the setup have changed since the one that was known.
 * `conflicts`: files that the agent has changed where others have, too; both versions stand in them.
 */
export async function moveTo(
  git: Git,
  { known, start }: Ground,
  target: string,
  branch: string,
): Promise<{ ground: Ground; conflicts: string[] }> {
  // In the agent's index: that ignored files belong to the project, or no longer do, may stand nowhere else.
  await addAll(git);
  const files = await git(["write-tree"]);
  await git(["update-ref", OWN_FILES, await commitTree(git, files, [])]);
  const merge = (theirs: string) => mergeTrees(git, { base: treeOf(known), ours: treeOf(target), theirs });
  const changed = async (from: string, to: string) =>
    new Set(recordsIn(await git(["diff-tree", "-r", "-z", "--name-only", from, to])));
  const [own, ofSetup] = [await changed(treeOf(start), files), await changed(treeOf(known), treeOf(start))];
  const setup = await merge(treeOf(start));
  const all = await merge(files);
  // The setup does its part anew when it is needed; what others have written counts.
  const setupTree = await withFilesOf(git, setup.tree, treeOf(target), setup.conflicts);
  const isForAgent = (file: string) => own.has(file) || !ofSetup.has(file);
  const others = all.conflicts.filter((file) => !isForAgent(file));
  const tree = await withFilesOf(git, all.tree, treeOf(target), others);
  const isClean = setupTree === (await idOf(git, treeOf(target)));
  const next = isClean ? target : await commitTree(git, setupTree, [target]);
  await settle(git);
  // An agent that was stopped on another branch may have left commits on this one.
  const left = ["rev-list", "-n1", `refs/heads/${branch}`, "--not", "HEAD", "--remotes"];
  if (await git([...left, `--glob=${SETTLED}/*`], { answers: [0, 128] }))
    await git(["branch", "--force", `${branch}-before`, branch]);
  if (!isClean) await settle(git, next);
  await checkOut(git, branch, await commitTree(git, tree, [next]));
  await git(["reset", "--soft", next]);
  return { ground: { known: target, start: next }, conflicts: all.conflicts.filter(isForAgent) };
}
