/** What a run has changed in the files of its repository. */
import type { CloudChangedFile, CloudRunChanges } from "../../src/lib/cloudRuns/records.ts";
import { DIFF, parseChangedFiles } from "../hosted-git/comparison.ts";
import { carryOver, type Git, type Ground, readFiles } from "../workplace/ground.ts";

const MAX_PATCH = 200_000;
/** Larger files are compared as binary ones: line by line, git would need more memory than the machine has. */
const LIMIT = ["-c", "core.bigFileThreshold=64m"];

/** Also of what isn't committed yet. */
export async function readChanges(
  git: Git,
  ground: Ground,
  base: { commit: string; branch: string },
): Promise<CloudRunChanges> {
  const tree = await carryOver(git, ground, await readFiles(git));
  const diff = [...LIMIT, ...DIFF, base.commit, tree];
  const files = parseChangedFiles(await git([...diff, "--numstat", "-z", "--"]));
  // In the same order as the counts. Of very much text only the end is there.
  const patches = (await git([...diff, "--"])).split(/^(?=diff --git )/m);
  const missing = files.length - patches.length;
  const changed = files.map(({ path, additions, deletions, isBinary }, number): CloudChangedFile => {
    const found = patches[number - missing] ?? "";
    const patch = found.startsWith("diff --git ") ? found : "";
    const truncated = isBinary || !patch || patch.length > MAX_PATCH;
    return { filename: path, additions, deletions, patch: patch.slice(0, MAX_PATCH), truncated };
  });
  const sum = (what: "additions" | "deletions") => files.reduce((total, file) => total + file[what], 0);
  return {
    files: changed,
    additions: sum("additions"),
    deletions: sum("deletions"),
    source: "branch",
    base: base.branch,
  };
}

export const NO_CHANGES: CloudRunChanges = {
  files: [],
  additions: 0,
  deletions: 0,
  source: "branch",
  base: "",
};
