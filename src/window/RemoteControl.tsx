import { useEffect } from "react";
import { type AgentFleet, type AgentSession, useFleet } from "../agents/index.ts";
import { typedAnswers } from "../agents/session/answerText.ts";
import { isBusy, pendingInputRequest, sessionDisplayTitle } from "../agents/session/record.ts";
import { promptTurnsOfSession } from "../agents/session/turns.ts";
import { confirmAction } from "../app/notices/notices.ts";
import { startRemoteControl } from "../app/phone/remoteControl.ts";
import type { RemoteSession } from "../app/phone/snapshot.ts";
import { useLatest } from "../app/popup/dismiss.ts";
import type { QuestionPrompt } from "../lib/sessionEvents.ts";

/** Draws nothing; lets paired phones see and steer the fleet while the settings allow it. */
export function RemoteControl() {
  const fleet = useLatest(useFleet());
  useEffect(
    () =>
      startRemoteControl({
        sessions: () => fleet.current.agents.map(asSeenFromPhone),
        cancel: (id) => fleet.current.cancel(id),
        followUp: (id, text, questionId) => answerOrSend(fleet.current, id, text, questionId),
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

/** As long as the record stays the same, so does what is sent of it. */
const seen = new WeakMap<AgentSession, RemoteSession>();

function asSeenFromPhone(session: AgentSession): RemoteSession {
  const known = seen.get(session);
  if (known) return known;
  const open = isBusy(session) ? pendingInputRequest(session) : null;
  const prompts = open && findQuestion(session, open.id)?.prompts;
  const next: RemoteSession = {
    ...session,
    title: sessionDisplayTitle(session),
    turns: () => promptTurnsOfSession(session),
    ...(open && {
      question: prompts ? questionText(prompts) : `${open.label}\n\nAnswer this on your computer.`,
    }),
    ...(open && prompts && { questionId: open.id }),
  };
  seen.set(session, next);
  return next;
}

const questionText = (prompts: readonly QuestionPrompt[]): string =>
  prompts
    .map(({ question, options }) => [question, ...options.map(({ label }) => `– ${label}`)].join("\n"))
    .join("\n\n");

function findQuestion({ events }: AgentSession, id: string) {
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
  const session = fleet.agents.find((agent) => agent.id === id);
  const asked = questionId ?? (session && asSeenFromPhone(session).questionId);
  if (!session || !asked) return fleet.followUpWhenFree(id, text);
  const question = findQuestion(session, asked);
  const isAnswered = session.events.some((event) => event.type === "question_answered" && event.id === asked);
  if (!question || isAnswered || !isBusy(session))
    throw new Error(
      `“${text}” wasn't sent: the question has been answered already, or the agent was stopped.`,
    );
  fleet.answerQuestion(id, asked, typedAnswers(question.prompts, text));
}
