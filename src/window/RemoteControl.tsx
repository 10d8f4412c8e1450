/*
 * Connects paired phones with the agent fleet. Sessions go out as snapshots, cached by record,
 * whose turns or events are worked out only on request. Text coming in is checked first and then
 * becomes either the answer to a question or an ordinary follow-up message. Pairing a phone needs
 * a confirmation on this computer.
 */
import { useEffect } from "react";
import { checkMessage } from "../agents/hooks/checkPrompt.ts";
import {
  type AgentFleet,
  type AgentSession,
  type ListedSession,
  type RestingSession,
  useFleet,
} from "../agents/index.ts";
import { typedAnswers } from "../agents/session/answerText.ts";
import { isBusy, pendingInputRequest, sessionDisplayTitle } from "../agents/session/record.ts";
import { promptTurnsOfSession } from "../agents/session/turns.ts";
import { withEvents } from "../agents/storage/restingSession.ts";
import { readEvents } from "../agents/storage/sessionFiles.ts";
import { confirmAction } from "../app/notices/notices.ts";
import { startRemoteControl } from "../app/phone/remoteControl.ts";
import { type RemoteSession, readOpen } from "../app/phone/snapshot.ts";
import { useLatest } from "../app/popup/dismiss.ts";
import type { QuestionPrompt } from "../lib/sessionEvents.ts";

/** Draws nothing; lets paired phones see and steer the fleet while the settings allow it. */
export function RemoteControl() {
  // The callbacks below read the current fleet at each call, so remote control doesn't restart
  // when the fleet changes.
  const fleet = useLatest(useFleet());
  useEffect(
    () =>
      startRemoteControl({
        sessions: () => fleet.current.agents.map(asSeenFromPhone),
        cancel: (id) => fleet.current.cancel(id),
        async followUp(id, text, questionId) {
          const session = fleet.current.agents.find((agent) => agent.id === id);
          // Awaited before sending, so a rejected check keeps the text from reaching the agent.
          if (session) await checkMessage(text, session);
          await answerOrSend(fleet.current, id, text, questionId);
        },
        approve: ({ client_name, code }) =>
          confirmAction({
            title: "Pair a phone?",
            message: `“${client_name}” wants to see and control the agents on this computer.\n\nAllow only if your phone shows the code ${code}.`,
            confirmLabel: "Allow",
            cancelLabel: "Refuse",
          }),
      }),
    [fleet],
  );
  return null;
}

/** What is sent of a session, which stays the same as long as its record does. */
const seen = new WeakMap<ListedSession, RemoteSession>();

function asSeenFromPhone(session: ListedSession): RemoteSession {
  // A record with events is open and one without is resting. The weak map lets a snapshot go
  // together with its record.
  const next = seen.get(session) ?? (session.events ? seenOpen(session) : seenResting(session));
  seen.set(session, next);
  return next;
}

/** Read once, and one after another: only what is sent of them is kept. */
let reading: Promise<unknown> = Promise.resolve();

function seenResting(session: RestingSession): RemoteSession {
  // Serves as the whole snapshot until somebody reads the events, and as the fallback when they
  // can't be read.
  const head = { ...session, title: sessionDisplayTitle(session), events: [] };
  const readIt = async () => {
    const events = await readEvents(session.id).catch(() => null);
    return readOpen(events ? seenOpen(withEvents(session, events)) : head);
  };
  let read: ReturnType<typeof readIt> | undefined;
  return {
    ...head,
    read() {
      // Later calls get the promise of the first, so the events are read once for each record.
      read ??= reading.then(readIt);
      // Only the shared chain swallows a failure; the caller still gets it from read. A rejected
      // chain would make then skip the next readIt.
      reading = read.catch(() => undefined);
      return read;
    },
  };
}

function seenOpen(session: AgentSession): RemoteSession {
  const asked = pendingInputRequest(session);
  // Stays undefined when the open request is an approval, as no question event has its id.
  const prompts = asked && findQuestion(session, asked.id)?.prompts;
  // An agent that was cut off goes on with the answer to its question. An approval leads nowhere.
  const open = isBusy(session) || (prompts && session.status === "failed") ? asked : null;
  // A busy session with a question gets its text and questionId. With an approval it gets only a
  // hint to answer on the computer, and no questionId. A failed session keeps its question but
  // loses its approval.
  return {
    ...session,
    title: sessionDisplayTitle(session),
    // A function, so the turns are computed only for a session that is looked at.
    turns: () => promptTurnsOfSession(session),
    ...(open && {
      question: prompts ? questionText(prompts) : `${open.label}\n\nAnswer this on your computer.`,
    }),
    ...(open && prompts && { questionId: open.id }),
  };
}

const questionText = (prompts: readonly QuestionPrompt[]): string =>
  prompts
    .map(({ question, options }) => [question, ...options.map(({ label }) => `– ${label}`)].join("\n"))
    .join("\n\n");

function findQuestion({ events }: AgentSession, id: string) {
  // Searches from the end, so the latest question with this id counts. The type is tested again
  // below because the search doesn't narrow it.
  const found = events.findLast((event) => event.type === "question" && event.id === id);
  return found?.type === "question" ? found : undefined;
}

/** What is written under an agent's question is the answer to that one, also when others are open by now. */
async function answerOrSend(
  fleet: AgentFleet,
  id: string,
  text: string,
  questionId?: string | null,
): Promise<void> {
  // Loads a resting session, whose events are needed to find the question.
  const session = await fleet.open(id);
  // Without an id from the phone, the question that its snapshot shows now is taken.
  const asked = questionId ?? (session && asSeenFromPhone(session).questionId);
  if (!session || !asked) return fleet.followUpWhenFree(id, text);
  const question = findQuestion(session, asked);
  const isAnswered = session.events.some((event) => event.type === "question_answered" && event.id === asked);
  // An answer that comes too late is refused with an error, not sent as a follow-up, where it
  // would lack its question.
  if (!question || isAnswered || session.status === "completed")
    throw new Error(
      `“${text}” wasn't sent: the question has been answered already, or the agent was stopped.`,
    );
  fleet.answerQuestion(id, asked, typedAnswers(question.prompts, text));
}
