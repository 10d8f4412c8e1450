import { setDraftImages } from "../../services/draftImages.ts";
import { setDraft } from "../../services/drafts.ts";
import { runHooks } from "../hooks/runHooks.ts";
import { isBusy, isFinished } from "../session/record.ts";
import { openNewestTurn } from "../session/turns.ts";
import { deleteSessionFile } from "../storage/sessionFiles.ts";
import type { ListedSession } from "../types.ts";
import { createAnswer } from "./answers.ts";
import { createCopies } from "./copies.ts";
import { createMarks } from "./marks.ts";
import { createPickUp } from "./pickUp.ts";
import { createPrompts } from "./prompts.ts";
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

  const cancel = (id: string): void => {
    const { session, sentAs } = runs.stop(id);
    if (!session) return;
    if (session.sessionId)
      void runHooks("stop", { session_id: session.sessionId }, { cwd: sessionRoot(session) });
    if (!isBusy(session)) return;
    sessions.updateOpen(id, (stopped) => ({
      ...stopped,
      status: "completed",
      finishedAt: Date.now(),
      // The service tells of it when nobody listens any more.
      events: openNewestTurn(
        stopped,
        new Date().toISOString(),
        sentAs && { id: sentAs, session_id: nextSession(stopped) ?? sentAs },
      ),
    }));
    runs.ends.notify(id);
  };

  const remove = (id: string): void => removeWhere((session) => session.id === id);
  const clearFinished = (): void => removeWhere(isFinished);

  function removeWhere(test: (session: ListedSession) => boolean): void {
    for (const { id } of sessions.getAll().filter(test)) runs.stop(id);
    for (const id of sessions.removeWhere(test)) {
      setDraft(id, undefined);
      setDraftImages(id, []);
      void deleteSessionFile(id);
    }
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
    answerQuestion: createAnswer(sessions, runs, prompts.followUp),
    cancel,
    remove,
    clearFinished,
  };
}
