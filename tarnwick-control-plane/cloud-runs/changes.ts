/** What a run has changed in the files of its repository. */
import type { CloudChangedFile, CloudRunChanges } from "../../src/lib/cloudRuns/records.ts";
import { DIFF, parseChangedFiles } from "../hosted-git/comparison.ts";
import type { Sandbox } from "../sandbox/sandbox.ts";
import { gitInside } from "./workspace.ts";

const MAX_PATCH = 200_000;

/** Also of what isn't committed yet. The agent's own index stays as it is. */
export async function readChanges(
  sandbox: Sandbox,
  place: string,
  base: { commit: string; branch: string },
  signal?: AbortSignal,
): Promise<CloudRunChanges> {
  const index = `${place}/.git/changes-index`;
  const git = (...args: string[]) => gitInside(sandbox, place, args, signal, { GIT_INDEX_FILE: index });
  await git("read-tree", "HEAD").catch(() => git("read-tree", "--empty"));
  await git("add", "--all");
  const diff = [...DIFF, "--cached"];
  const files = parseChangedFiles(await git(...diff, "--numstat", "-z", base.commit, "--"));
  // In the same order as the counts. Of very much text only the end is there.
  const patches = (await git(...diff, base.commit, "--")).split(/^(?=diff --git )/m);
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
