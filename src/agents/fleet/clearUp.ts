/** What sessions leave behind: commands that run on, checkouts of their own, and snapshots for every prompt. */

import { projectOf } from "../../lib/agentWorktrees.ts";
import { deleteCheckpoints } from "../../services/git/checkpoints.ts";
import { pruneAgentWorktrees } from "../../services/git/worktreeLimits.ts";
import { shelveWorktree, unshelveWorktree } from "../../services/git/worktrees.ts";
import { cancelSession } from "../../services/orchestrator/index.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { runOnCreateTasks } from "../savedTasks.ts";
import { isBusy } from "../session/record.ts";
import type { SessionHead } from "../types.ts";
import { endProgramsIn, type Place, programsIn, worktreeOf, worktreesOf } from "./workplaces.ts";

/** Until then the user can go back to any prompt of any thread. */
const SNAPSHOT_DAYS = 30;

/** Nobody sees what goes on in one that was put away. */
const isInUse = (session: SessionHead): boolean => !session.archived || isBusy(session);

/**
 * Called with the sessions after each change. A worktree goes with the last session that works in it, whether that
 * is archived or deleted, and comes back with an archived one.
 */
export function createClearUp(
  initial: readonly SessionHead[],
): (sessions: readonly SessionHead[]) => Promise<void> {
  let before = initial;
  let used = worktreesOf(initial);
  const tidied = new Set<string>();
  /** Folders at the start, then each session that begins in a worktree of its own. */
  const limited = new Set<string>();
  /** In order: a session that is archived and at once taken back must have its folder in the end. */
  let work: Promise<void> = Promise.resolve();
  const add = (step: () => Promise<unknown>) => {
    work = work
      .then(step)
      .catch((error: unknown) => console.warn("[sessions] clearing up failed:", error))
      .then(() => {});
  };

  return (sessions) => {
    const using = worktreesOf(sessions);
    const ids = new Set(sessions.map(({ id }) => id));
    const isGone = ({ id }: SessionHead) => !ids.has(id);
    const loses = (session: SessionHead) => used.has(worktreeOf(session)) && !using.has(worktreeOf(session));
    const rests = (session: SessionHead) =>
      isInUse(session) && sessions.some((now) => now.id === session.id && !isInUse(now));
    for (const session of before) {
      const { id, sessionId } = session;
      if (!sessionId || !(loses(session) || isGone(session) || rests(session))) continue;
      // Forks that an earlier version made share one.
      const isShared = sessions.some((other) => other.sessionId === sessionId && other.id !== id);
      // Until its turn comes, the user may have gone on with it.
      const isWanted = () =>
        before.some((other) => other.id === id && (isInUse(other) || used.has(worktreeOf(other))));
      if (!isShared) add(async () => isWanted() || cancelSession(sessionId, "all"));
    }
    for (const path of used) {
      if (using.has(path)) continue;
      const isWanted = () => used.has(path);
      add(async () => isWanted() || endProgramsIn(path));
      add(() => shelveWorktree(path, projectOf(path), isWanted));
    }
    for (const path of using) {
      const worker = !used.has(path) && before.find((session) => worktreeOf(session) === path);
      if (worker) add(() => bringBackWorktree(worker));
    }

    for (const session of before) {
      const { id, workspaceRoot = "" } = session;
      if (isLocal(workspaceRoot) && isGone(session))
        add(() => deleteCheckpoints(`${id}-t`, 0, projectOf(workspaceRoot)));
    }
    for (const { workspaceRoot = "", status } of sessions) {
      if (status !== "starting" || !isLocal(workspaceRoot) || tidied.has(workspaceRoot)) continue;
      tidied.add(workspaceRoot);
      for (const kind of ["agent-", "before-restore-"])
        add(() => deleteCheckpoints(kind, SNAPSHOT_DAYS, workspaceRoot));
    }
    for (const session of sessions) {
      const project = projectOf(worktreeOf(session));
      const occasion = session.status === "starting" ? session.id : project;
      if (!project || limited.has(occasion)) continue;
      limited.add(occasion);
      const isFolderInUse = async (path: string) =>
        before.some((other) => worktreeOf(other) === path && isBusy(other)) ||
        (await programsIn(path)).length > 0;
      add(() => pruneAgentWorktrees(project, isFolderInUse));
    }
    before = sessions;
    used = using;
    return work;
  };
}

/** The folder of a session may have made way for newer ones. Whoever looks at it or goes on with it gets it back. */
export async function bringBackWorktree(place: Place): Promise<void> {
  const worktree = worktreeOf(place);
  if (!worktree) return;
  const { ok, output } = await unshelveWorktree(worktree, projectOf(worktree));
  // Without it the agent's work would land in the user's own checkout.
  if (!ok) throw new Error(`The agent's own folder couldn't be brought back: ${output}`);
  if (!output) return;
  notifyWorkspaceChanged();
  // Installed dependencies and other ignored folders went with it.
  void runOnCreateTasks(place.worktree || worktree);
}

const isLocal = (root: string) => /^(\/|ssh:)/.test(root);
