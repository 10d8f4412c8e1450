/** What a run has changed in the files of its repository. */
import type { CloudChangedFile, CloudRunChanges } from "../../src/lib/cloudRuns/records.ts";
import { commonCommit, DIFF, listChangedFiles } from "../hosted-git/comparison.ts";
import { git } from "../hosted-git/git.ts";
import { takePicture } from "../workplace/pictures.ts";
import { commitAt, copyOf } from "../workplace/source.ts";
import { changedFiles } from "../workplace/trees.ts";
import { ownWork, type Sender } from "./delivery.ts";

const MAX_PATCH = 200_000;
/** Larger files are compared as binary ones, which takes no time: their changes couldn't be shown. */
const LIMIT = ["-c", `core.bigFileThreshold=${5 * MAX_PATCH}`];

type Looked = Pick<Sender, "scene" | "work" | "listWritten">;

/** Names of files that wait to be pushed. */
export async function listUnpushed(run: Looked): Promise<string[]> {
  const copy = copyOf(run.scene.folder);
  const work = run.work();
  const { tree } = await takePicture(run.scene, work, run.listWritten());
  return changedFiles(copy, work.known, await ownWork(copy, work, tree));
}

/** Since its branch left the one that it is for; also what isn't committed yet. */
export async function readChanges(run: Looked): Promise<CloudRunChanges> {
  const { scene } = run;
  const work = run.work();
  const copy = copyOf(scene.folder);
  const picture = await takePicture(scene, work, run.listWritten());
  const tree = await ownWork(copy, work, picture.tree);
  const target = await commitAt(scene.folder, work.target);
  const base = (target && (await commonCommit(copy, target, work.known))) || work.known;
  return compareTrees(copy, base, tree, work.target);
}

export async function compareTrees(
  copy: string,
  base: string,
  tree: string,
  target: string,
): Promise<CloudRunChanges> {
  const files = await listChangedFiles(copy, base, tree);
  const { text, isCut } = await git(copy, [...LIMIT, ...DIFF, base, tree, "--"]);
  // In the same order as the counts. Of very much text the end is missing.
  const patches = text.split(/^(?=diff --git )/m);
  const changed = files.map(({ path, additions, deletions, isBinary }, number): CloudChangedFile => {
    const patch = patches[number] ?? "";
    const isWhole = patch !== "" && !(isCut && number === patches.length - 1);
    const truncated = isBinary || !isWhole || patch.length > MAX_PATCH || /^Binary files /m.test(patch);
    return { filename: path, additions, deletions, patch: patch.slice(0, MAX_PATCH), truncated };
  });
  const sum = (what: "additions" | "deletions") => files.reduce((total, file) => total + file[what], 0);
  return {
    files: changed,
    additions: sum("additions"),
    deletions: sum("deletions"),
    source: "branch",
    base: target,
  };
}

export const NO_CHANGES: CloudRunChanges = {
  files: [],
  additions: 0,
  deletions: 0,
  source: "branch",
  base: "",
};
