/*
 * Builds the one object through which a window starts, follows, stops and deletes its agent
 * threads. One SessionList holds the threads and one SessionRuns the turns under way, and the
 * helper factories get the same two, so that they share their state. Stopping ends the run first
 * and only then writes the stopped state into the list. Deleting also clears the draft and the
 * file, while a closure keeps what an undo has to put back. Whoever replaces a fleet calls dispose
 * on the old one first.
 */
import { showUndo, WAY_BACK_MS } from "../../app/notices/notices.ts";
import { readDraftImages, setDraftImages } from "../../services/draftImages.ts";
import { getDraft, setDraft } from "../../services/drafts.ts";
import { runHooks } from "../hooks/runHooks.ts";
import { isBusy, isFinished, sessionDisplayTitle } from "../session/record.ts";
import { openNewestTurn } from "../session/turns.ts";
import { deleteSessionFile } from "../storage/sessionFiles.ts";
import type { AgentSession, ListedSession } from "../types.ts";
import { createAnswer } from "./answers.ts";
import { createCopies } from "./copies.ts";
import { createMarks } from "./marks.ts";
import { createPickUp } from "./pickUp.ts";
import { createPrompts } from "./prompts.ts";
import { mayPutAway } from "./putAway.ts";
import { createQueue } from "./queue.ts";
import { nextSession, sessionRoot } from "./requests.ts";
import { createResting } from "./resting.ts";
import { SessionRuns } from "./runs.ts";
import { SessionList } from "./sessionList.ts";

/** The local agent threads and all that the user can do with them. */
export function createFleet(stored: ListedSession[]) {
  const sessions = new SessionList(stored);
  const runs = new SessionRuns(sessions);
  const prompts = createPrompts(sessions, runs);
  const resting = createResting(sessions);

  // Stops the run first, since that also hands over the thread as it stood and the name its
  // message was sent under. The hook needs an id from the service, so a thread that never got one
  // is stopped without it.
  const cancel = (id: string): void => {
    const { session, sentAs } = runs.stop(id);
    if (!session) return;
    if (session.sessionId)
      void runHooks("stop", { session_id: session.sessionId }, { cwd: sessionRoot(session) });
    // A thread that has ended keeps its status and finish time. Without this return a failed one
    // would turn into "completed" and its end would be told.
    if (!isBusy(session)) return;
    sessions.updateOpen(id, (current) => asStopped(current, sentAs));
    runs.ends.notify(id);
  };

  const remove = async (id: string): Promise<void> => {
    // What rests has to be read before its file goes. What can't be read can only go.
    const images = await readDraftImages(id);
    // A failure to open is swallowed here, because the lookup that follows decides: with no open
    // record there is nothing an undo could bring back, so the thread goes without question or
    // notice.
    await sessions.open(id).catch(() => null);
    const session = sessions.getOpen(id);
    if (!session) return removeWhere((other) => other.id === id);
    if (!(await mayPutAway(session, sessions.getAll(), "delete"))) return;
    const draft = getDraft(id);
    const { sentAs } = runs.stop(id);
    // An undo has no run to go back to, so a busy thread is kept as a stopped one and not as one
    // that seems to be running.
    const kept = isBusy(session) ? asStopped(session, sentAs) : session;
    sessions.delete(kept);
    dropFiles(id);
    setTimeout(() => sessions.forget(id), WAY_BACK_MS);
    showUndo(`“${sessionDisplayTitle(kept)}” deleted`, () => {
      sessions.bringBack(kept);
      setDraft(id, draft);
      setDraftImages(id, images);
    });
  };
  const setArchived = async (id: string, on: boolean): Promise<void> => {
    const session = sessions.getAll().find((other) => other.id === id);
    // Only archiving may be refused. Taking a thread out of the archive goes straight to the
    // patch.
    if (on && session && !(await mayPutAway(session, sessions.getAll(), "archive"))) return;
    sessions.patch(id, { archived: on });
  };
  const clearFinished = (): void => removeWhere(isFinished);

  // Runs stop while their records are still in the list; files are then dropped for just the ids
  // that the list reports as removed.
  function removeWhere(test: (session: ListedSession) => boolean): void {
    for (const { id } of sessions.getAll().filter(test)) runs.stop(id);
    for (const id of sessions.removeWhere(test)) dropFiles(id);
  }

  return {
    sessions,
    completions: runs.completions,
    open: (id: string) => sessions.open(id),
    show: resting.show,
    dispose() {
      runs.dispose();
      resting.dispose();
    },
    pickUp: createPickUp(sessions, runs),
    ...prompts,
    ...createQueue(sessions, runs, prompts),
    ...createCopies(sessions, runs),
    ...createMarks(sessions),
    setArchived,
    answerQuestion: createAnswer(sessions, runs, prompts.followUp),
    cancel,
    remove,
    clearFinished,
  };
}

/** The session as the user's "Stop" leaves it: the service tells of the end when nobody listens any more. */
const asStopped = (session: AgentSession, sentAs: string | undefined): AgentSession => ({
  ...session,
  status: "completed",
  finishedAt: Date.now(),
  events: openNewestTurn(
    session,
    new Date().toISOString(),
    sentAs && { id: sentAs, session_id: nextSession(session) ?? sentAs },
  ),
});

/**
 * Clears the draft too, which is why remove reads text and images before it calls this.
 */
function dropFiles(id: string): void {
  setDraft(id, undefined);
  setDraftImages(id, []);
  void deleteSessionFile(id);
}
