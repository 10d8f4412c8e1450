/** Snapshots of the files before each prompt, and the way back to them. */
import { messageOf } from "../../lib/messageOf.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { createCheckpoint, restoreCheckpoint } from "../../services/git/checkpoints.ts";
import { type GitActionResult, readGit } from "../../services/git/run.ts";
import { revertFileToSnapshot } from "../../services/git/snapshots.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";

const isLocalFolder = (folder: string) => folder !== "" && !folder.startsWith("github://");

/**
 * A ref or commit that holds the files as they are, null when there is none. A clean tree is remembered by
 * its commit id: "HEAD" would mean another commit as soon as the agent's work is committed.
 */
export async function checkpointTurn(id: string, folder: string, turn: number): Promise<string | null> {
  if (!isLocalFolder(folder)) return null;
  try {
    const made = await createCheckpoint(`${id}-t${turn}-${Date.now()}`, folder);
    if (made) return made.ref;
    return (await readGit("rev-parse --verify HEAD", folder))?.trim() || null;
  } catch {
    return null;
  }
}

const createsFile = (unified: string) => /^(--- \/dev\/null|new file mode)/m.test(unified);

/** Files whose first diff among these events made them. */
function createdPaths(events: readonly SessionEvent[]): string[] {
  const created = new Map<string, boolean>();
  for (const event of events) {
    if (event.type === "diff" && !created.has(event.path))
      created.set(event.path, createsFile(event.unified));
  }
  return [...created].flatMap(([path, isNew]) => (isNew ? [path] : []));
}

/** Brings the files back, and takes away those that the undone events created. */
export async function rollBackFiles(
  checkpoint: string,
  folder: string,
  undone: readonly SessionEvent[],
): Promise<GitActionResult> {
  try {
    const restored = await restoreCheckpoint(checkpoint, folder);
    if (!restored.ok) return restored;
    for (const path of createdPaths(undone)) {
      const removed = await revertFileToSnapshot(path, true, folder, checkpoint);
      if (!removed.ok) return removed;
    }
    return restored;
  } catch (error) {
    return { ok: false, output: messageOf(error) };
  } finally {
    notifyWorkspaceChanged();
  }
}
