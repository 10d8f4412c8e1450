/** Files as git keeps them, in the copy of a run's repository: joined and committed where no program of the agent's runs. */
import { type Environment, git, gitLine, splitRecords } from "../hosted-git/git.ts";

export const EMPTY_TREE = "4b825dc642cb6eb9a060e54bf8d69288fbee4904";

/** Of a commit, or of a tree itself. */
export const treeOf = (copy: string, name: string): Promise<string> =>
  gitLine(copy, ["rev-parse", "--verify", `${name}^{tree}`]);

/** Whether `outer` is this commit or goes on from it. One that isn't known here is in none. */
export async function contains(copy: string, outer: string | null, inner: string): Promise<boolean> {
  if (!outer || !inner) return false;
  const ask = ["merge-base", "--is-ancestor", inner, outer];
  return (await git(copy, ask, { answers: [0, 1, 128] })).code === 0;
}

/** Nobody's work: for programs of git that want a name. */
export const NOBODY = {
  GIT_AUTHOR_NAME: "Tarnwick",
  GIT_AUTHOR_EMAIL: "tarnwick@localhost",
  GIT_COMMITTER_NAME: "Tarnwick",
  GIT_COMMITTER_EMAIL: "tarnwick@localhost",
};

export function commitTree(
  copy: string,
  tree: string,
  parents: readonly string[],
  message: string,
  environment: Environment = NOBODY,
): Promise<string> {
  const on = parents.flatMap((parent) => ["-p", parent]);
  return gitLine(copy, ["commit-tree", tree, ...on], { input: message, environment });
}

/** The names of files that differ. */
export const changedFiles = async (copy: string, from: string, to: string): Promise<string[]> =>
  splitRecords((await git(copy, ["diff-tree", "-r", "-z", "--name-only", from, to])).text);

const OWN_INDEX = { environment: { GIT_INDEX_FILE: "run-index" } };

/** `tree` with these files as they are in another one, or gone as they are there. */
export async function withFilesOf(
  copy: string,
  tree: string,
  other: string,
  files: readonly string[],
): Promise<string> {
  if (files.length === 0) return tree;
  const wanted = new Set(files);
  const there = splitRecords((await git(copy, ["ls-tree", "-r", "-z", other])).text).filter((entry) =>
    wanted.has(entry.slice(entry.indexOf("\t") + 1)),
  );
  const gone = files.map((name) => `0 ${"0".repeat(40)}\t${name}`);
  await git(copy, ["read-tree", tree], OWN_INDEX);
  await git(copy, ["update-index", "--replace", "-z", "--index-info"], {
    ...OWN_INDEX,
    input: [...gone, ...there, ""].join("\0"),
  });
  return gitLine(copy, ["write-tree"], OWN_INDEX);
}

export interface Joined {
  tree: string;
  /** Files in which both sides have changed the same. */
  conflicts: string[];
}

/**
 * What both sides have made of `base`. Where they have changed the same, `winner` says whose file it becomes; without
 * one, both versions stand in it between marks.
 */
export async function join(
  copy: string,
  sides: { base: string; ours: string; theirs: string },
  winner?: "ours" | "theirs",
): Promise<Joined> {
  const names = [sides.base, sides.ours, sides.theirs].map((name) => `${name}^{tree}`);
  const [base = "", ours = "", theirs = ""] = (await gitLine(copy, ["rev-parse", ...names])).split("\n");
  if (base === ours || ours === theirs) return { tree: theirs, conflicts: [] };
  if (base === theirs) return { tree: ours, conflicts: [] };
  const common = await commitTree(copy, base, [], "");
  const ends = [await commitTree(copy, ours, [common], ""), await commitTree(copy, theirs, [common], "")];
  // A renamed folder would draw the files with it that others have put into it, as conflicts.
  const merge = ["-c", "merge.directoryRenames=false", "merge-tree", "--write-tree", "-z", "--name-only"];
  const { text } = await git(copy, [...merge, "--no-messages", ...ends], { answers: [0, 1] });
  const [tree = "", ...conflicts] = splitRecords(text);
  if (!winner) return { tree, conflicts };
  return { tree: await withFilesOf(copy, tree, winner === "ours" ? ours : theirs, conflicts), conflicts };
}

/** Names of submodules, of which git holds only a commit's name. */
export async function linksIn(copy: string, tree: string): Promise<string[]> {
  const entries = splitRecords((await git(copy, ["ls-tree", "-r", "-z", tree])).text);
  return entries
    .filter((entry) => entry.startsWith("160000"))
    .map((entry) => entry.slice(entry.indexOf("\t") + 1));
}
