/** What an agent has put where nothing is pushed from: into a stash, on a branch that it has left, in a folder beside. */
import { type Git, readFiles } from "../workplace/ground.ts";

/** Branches and the newest stash. */
async function listNames(git: Git): Promise<{ commit: string; isCurrent: boolean; name: string }[]> {
  const format = "--format=%(objectname) %(HEAD) %(refname:short)";
  const text = await git(["for-each-ref", format, "refs/heads", "refs/stash"]);
  return [...text.matchAll(/^(\w+) (.) (.+)$/gm)].map(([, commit = "", mark, name = ""]) => ({
    commit,
    isCurrent: mark === "*",
    name,
  }));
}

/** Its further worktrees with what it hasn't committed there: by folder, all files as they are. */
async function readWorktrees(git: Git): Promise<[place: string, tree: string][]> {
  const [, ...others] = (await git(["worktree", "list", "--porcelain"])).split("\n\n");
  const states = others.map(async (entry) => {
    const [, place = ""] = /^worktree (.+)/.exec(entry) ?? [];
    const inner: Git = (args, options) => git(["-C", place, ...args], options);
    // It may have removed the folder alone.
    const gitFolder = await inner(["rev-parse", "--absolute-git-dir"], { answers: [0, 128] });
    const head = gitFolder && (await inner(["rev-parse", "--verify", "--quiet", "HEAD^{tree}"], MAYBE));
    const files = head && (await readFiles(inner, gitFolder));
    return files === head ? [] : [[place, files] as [string, string]];
  });
  return (await Promise.all(states)).flat();
}
const MAYBE = { answers: [0, 1] };

/** What stands in each such place. */
export const readTips = async (git: Git): Promise<string[]> => [
  ...(await listNames(git)).map(({ commit }) => commit),
  ...(await readWorktrees(git)).map(([, tree]) => tree),
];

/** The names of places with changes that neither what was there `before` holds nor what the agent is at now. */
export async function findLeft(git: Git, before: readonly string[]): Promise<string[]> {
  const left: string[] = [];
  for (const { commit, isCurrent, name } of await listNames(git)) {
    if (isCurrent || before.includes(commit)) continue;
    const own = ["rev-list", "-n1", "--cherry-pick", "--right-only", `HEAD...${name}`];
    // A repository that was begun anew knows none of them.
    const found = await git([...own, "--not", "--remotes=origin", ...before], { answers: [0, 128] });
    if (found) left.push(name);
  }
  for (const [place, tree] of await readWorktrees(git)) if (!before.includes(tree)) left.push(place);
  return left;
}
