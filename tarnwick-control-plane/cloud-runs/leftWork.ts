/** What an agent has put where nothing is pushed from: into a stash, or on a branch that it has left again. */
import type { Git } from "../workplace/ground.ts";

const list = async (git: Git, format: string): Promise<string[]> =>
  (await git(["for-each-ref", `--format=%(${format})`, "refs/heads", "refs/stash"]))
    .split("\n")
    .filter(Boolean);

/** The newest commit of each such place. */
export const readTips = (git: Git): Promise<string[]> => list(git, "objectname");

/** The names of places with changes that neither the commits `before` hold nor what the agent is at now. */
export async function findLeft(git: Git, before: readonly string[]): Promise<string[]> {
  const left: string[] = [];
  for (const name of await list(git, "refname:short")) {
    const own = ["rev-list", "-n1", "--cherry-pick", "--right-only", `HEAD...${name}`];
    // A repository that was begun anew knows none of them.
    const found = await git([...own, "--not", "--remotes=origin", ...before], { answers: [0, 128] });
    if (found) left.push(name);
  }
  return left;
}
