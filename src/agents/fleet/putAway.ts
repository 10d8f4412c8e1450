/** What a session has left running, or what runs in its folder, ends when the session is put away. */
import { mayStop } from "../../app/notices/notices.ts";
import { nameCommands } from "../../lib/format/runningCommands.ts";
import { isBusy } from "../session/record.ts";
import type { ListedSession } from "../types.ts";
import { endProgramsIn, leftBy, programsIn, worktreeOf, worktreesOf } from "./workplaces.ts";

/** Ends what runs in a folder that is to go, if the user agrees. */
export async function mayClear(worktree: string): Promise<boolean> {
  const running = nameCommands(await programsIn(worktree));
  if (!(await mayStop(running, "Removing the folder", "Stop and Remove"))) return false;
  await endProgramsIn(worktree);
  return true;
}

export async function mayPutAway(
  session: ListedSession,
  sessions: readonly ListedSession[],
  way: "archive" | "delete",
): Promise<boolean> {
  const { id, sessionId } = session;
  const others = sessions.filter((other) => other.id !== id);
  const isDeleted = way === "delete";
  const isAtWork = isBusy(session);
  const worktree = worktreeOf(session);
  // While its agent works the folder stays, and then goes without another word.
  const losesFolder = worktree !== "" && !worktreesOf(others).has(worktree);
  const isShared = others.some((other) => other.sessionId === sessionId);
  const running = losesFolder
    ? await programsIn(worktree)
    : (isDeleted || !isAtWork) && sessionId && !isShared
      ? await leftBy(sessionId)
      : [];
  const ended = [...(isDeleted && isAtWork ? ["its agent"] : []), ...nameCommands(running)];
  return isDeleted
    ? mayStop(ended, "Deleting the session", "Stop and Delete")
    : mayStop(ended, "Archiving the session", "Stop and Archive");
}
