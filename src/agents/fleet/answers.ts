/*
 * Puts the answer into the open session's events first and sends it afterwards, so the thread
 * shows it without waiting for the service. Delivery then goes one of two ways: the service
 * resolves the waiting question, or, where there is no service session or it replies 404 or 409,
 * the answer goes out as a follow-up message. Any other failure takes the inserted event out again
 * and tells the user.
 */
import { showToast } from "../../app/notices/notices.ts";
import { messageOf } from "../../lib/messageOf.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { hasStatus, resolveCard } from "../../services/orchestrator/index.ts";
import { answersAsMessage } from "../session/answerText.ts";
import { editEvents } from "../session/events.ts";
import type { AgentFleet } from "../types.ts";
import type { SessionRuns } from "./runs.ts";
import type { SessionList } from "./sessionList.ts";

const isWaitOver = (error: unknown) => hasStatus(error, 404, 409);

/**
 * Shows the answer to an agent's question at once and takes it back when it doesn't arrive. An agent that no longer
 * waits, because its service has ended meanwhile, goes on with the answer as its next message.
 */
export function createAnswer(
  sessions: SessionList,
  runs: SessionRuns,
  followUp: AgentFleet["followUp"],
): AgentFleet["answerQuestion"] {
  return (id, questionId, answers) => {
    const isAnswer = (event: SessionEvent) => event.type === "question_answered" && event.id === questionId;
    let inserted = false;
    sessions.updateOpen(id, (session) => {
      const at = session.events.findIndex((event) => event.type === "question" && event.id === questionId);
      // Returning the same session leaves `inserted` false, and the check further down then sends
      // nothing, so a second answer to one question ends here. That check relies on updateOpen
      // having run this callback before it returns.
      if (at === -1 || session.events.some(isAnswer)) return session;
      inserted = true;
      const answer: SessionEvent = {
        type: "question_answered",
        id: questionId,
        session_id: session.sessionId ?? "",
        agent_id: null,
        at: new Date().toISOString(),
        answers,
      };
      return {
        ...session,
        events: editEvents(session.events, (events) => events.toSpliced(at + 1, 0, answer)),
      };
    });
    const session = sessions.getOpen(id);
    if (!inserted || !session || session.status === "completed") return;
    const goOnWith = () => {
      const question = session.events.find(({ type, id }) => type === "question" && id === questionId);
      if (question?.type === "question") void followUp(id, answersAsMessage(question.prompts, answers));
    };
    if (!session.sessionId) return goOnWith();
    resolveCard(session.sessionId, questionId, { kind: "question", answers }).then(
      () => {
        // The session may have changed while the answer was on its way, so its state is read anew.
        // Only a failed one that still has a turn and a service session is set back to running and
        // followed again.
        const turn = runs.current(id);
        const current = sessions.get(id);
        if (!turn || current?.status !== "failed" || !current.sessionId) return;
        sessions.updateOpen(id, (open) => ({ ...open, status: "running", finishedAt: undefined }));
        runs.follow(id, turn, current.sessionId);
      },
      (error: unknown) => {
        if (isWaitOver(error)) return goOnWith();
        // The agent still waits: the card opens again.
        sessions.updateOpen(id, (current) => ({
          ...current,
          events: editEvents(current.events, (events) => events.filter((event) => !isAnswer(event))),
        }));
        showToast({ kind: "error", text: `Your answer didn't reach the agent: ${messageOf(error)}` });
      },
    );
  };
}
