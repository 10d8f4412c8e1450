/** Named states of a folder that the user can go back to: the open files, and through git all others. */
import { formatAge } from "../../lib/format/time.ts";
import {
  type Checkpoint,
  createCheckpoint,
  deleteCheckpoint,
  listCheckpoints,
  restoreCheckpoint,
} from "../../services/git/checkpoints.ts";
import { inCommitTurn } from "../../services/git/commit.ts";
import { readGit } from "../../services/git/run.ts";
import { readStorage, writeStorage } from "../../services/localStore.ts";
import { writeFile } from "../../services/orchestrator/index.ts";
import { isVirtualRoot } from "../../services/orchestrator/virtualFiles.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/index.ts";

export interface CheckpointFile {
  path: string;
  content: string;
  root: string;
}
export interface WorkspaceCheckpoint {
  id: string;
  name: string;
  /** In milliseconds. */
  createdAt: number;
  root: string;
  files: CheckpointFile[];
  /** What git has recorded: a ref, or the id of a commit that held all files as they were. */
  gitRef?: string;
  fullTree?: boolean;
  /** What git's part lacks: new files that were too many or too large. */
  leftOut?: Checkpoint["leftOut"];
}

const KEY = "tarnwick.checkpoints";
const MAX_CHECKPOINTS = 25;

const isCheckpoint = (value: unknown): value is WorkspaceCheckpoint => {
  const { id, root, files } = (value ?? {}) as Partial<WorkspaceCheckpoint>;
  return typeof id === "string" && typeof root === "string" && Array.isArray(files);
};

/** Newest first, of all folders. */
function readAll(): WorkspaceCheckpoint[] {
  try {
    const stored: unknown = JSON.parse(readStorage(KEY) ?? "[]");
    return Array.isArray(stored) ? stored.filter(isCheckpoint) : [];
  } catch {
    return [];
  }
}

/** The oldest make room; a new one for which there is none is refused. */
function writeAll(checkpoints: readonly WorkspaceCheckpoint[]): void {
  for (let count = Math.min(checkpoints.length, MAX_CHECKPOINTS); count > 0; count -= 1)
    if (writeStorage(KEY, JSON.stringify(checkpoints.slice(0, count)))) return;
  if (checkpoints.length > 0) throw new Error("The open files are too large to be kept in a checkpoint.");
  writeStorage(KEY, null);
}

/** Newest first: the user's own, and those that agents' prompts and undoing have left. */
export async function allCheckpoints(root: string): Promise<WorkspaceCheckpoint[]> {
  const own = checkpointsForRoot(root);
  const made = isVirtualRoot(root) ? [] : await listCheckpoints(root).catch(() => []);
  const others = made.map(({ id, ref, title, createdAt, leftOut }) => ({
    id,
    name: title,
    createdAt,
    root,
    files: [],
    gitRef: ref,
    fullTree: true,
    ...(leftOut && { leftOut }),
  }));
  return [...own, ...others].toSorted((a, b) => b.createdAt - a.createdAt);
}

const checkpointsForRoot = (root: string): WorkspaceCheckpoint[] =>
  readAll().filter((checkpoint) => checkpoint.root === root);

const newCheckpointId = () => `cp-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;

/** A clean tree is remembered by its commit. */
async function recordTree(
  id: string,
  root: string,
  restoring?: string,
): Promise<Pick<WorkspaceCheckpoint, "gitRef" | "fullTree" | "leftOut">> {
  if (isVirtualRoot(root)) return {};
  const made = await createCheckpoint(id, root, undefined, restoring);
  const gitRef = made?.ref ?? (await readGit("rev-parse --verify HEAD", root))?.trim();
  return gitRef ? { gitRef, fullTree: true, ...(made?.leftOut && { leftOut: made.leftOut }) } : {};
}

/**
 * `fullTree` also records the files that aren't open, where git can. `restoring`: the checkpoint that is about to come
 * back; all that this overwrites is recorded.
 */
export async function saveCheckpoint(
  name: string,
  root: string,
  openFiles: readonly CheckpointFile[],
  fullTree: boolean,
  restoring?: string,
): Promise<WorkspaceCheckpoint> {
  const id = newCheckpointId();
  const tree = fullTree ? await recordTree(id, root, restoring) : {};
  const files = openFiles
    .filter((file) => file.root === root)
    .map(({ path, content }) => ({ path, content, root }));
  if (fullTree && files.length === 0 && !tree.gitRef)
    throw new Error("There is nothing to keep: no file is open here, and git has no commit of this folder.");
  const checkpoint = {
    id,
    name: name.trim() || `Snapshot ${new Date().toLocaleTimeString()}`,
    createdAt: Date.now(),
    root,
    files,
    ...tree,
  };
  writeAll([checkpoint, ...readAll()]);
  return checkpoint;
}

/** Answers what brings it back. */
export async function removeWorkspaceCheckpoint(id: string, root: string): Promise<() => Promise<void>> {
  const found = (await allCheckpoints(root)).find((checkpoint) => checkpoint.id === id);
  const bringBackTree = found?.gitRef && (await deleteCheckpoint(id, root));
  const all = readAll();
  const own = all.filter((checkpoint) => checkpoint.id === found?.id);
  if (own.length > 0) writeAll(all.filter((checkpoint) => !own.includes(checkpoint)));
  return async () => {
    if (bringBackTree) await bringBackTree();
    if (own.length > 0) writeAll([...own, ...readAll()].toSorted((a, b) => b.createdAt - a.createdAt));
  };
}

/**
 * Brings back the tree, then the files that were open, as they stood in the editor. What is there now becomes a
 * checkpoint of its own, so that the way back is open. `present` tells the present texts of the files.
 */
export async function restoreWorkspaceCheckpoint(
  id: string,
  root: string,
  present: (files: readonly CheckpointFile[]) => Promise<CheckpointFile[]>,
): Promise<void> {
  const checkpoint = (await allCheckpoints(root)).find((other) => other.id === id);
  if (!checkpoint) throw new Error("This checkpoint doesn’t exist any more.");
  const { gitRef, files, name } = checkpoint;
  await inCommitTurn(root, async () => {
    const there = await present(files);
    if (there.length > 0 || gitRef)
      await saveCheckpoint(`Before “${name}”`, root, there, gitRef !== undefined, gitRef);
    try {
      if (gitRef) {
        const { ok, output } = await restoreCheckpoint(gitRef, root, { keepPresent: false });
        if (!ok) throw new Error(`The files could not be brought back. ${output.trim()}`);
      }
      for (const file of files) await writeFile(file.path, file.content, file.root || root);
    } finally {
      notifyWorkspaceChanged();
    }
  });
}

const DAY_MS = 24 * 60 * 60_000;

export function checkpointAge(createdAt: number, now = Date.now()): string {
  const age = now - createdAt;
  return age < DAY_MS ? `${formatAge(age)} ago` : new Date(createdAt).toLocaleDateString();
}
