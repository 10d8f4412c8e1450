import { useEffect } from "react";
import { type AgentFleet, type AgentSession, useFleet } from "../agents/index.ts";
import { typedAnswers } from "../agents/session/answerText.ts";
import { isBusy, pendingInputRequest, sessionDisplayTitle } from "../agents/session/record.ts";
import { confirmAction } from "../app/notices/notices.ts";
import { startRemoteControl } from "../app/phone/remoteControl.ts";
import type { RemoteSession } from "../app/phone/snapshot.ts";
import { useLatest } from "../app/popup/dismiss.ts";

/** Draws nothing; lets paired phones see and steer the fleet while the settings allow it. */
export function RemoteControl() {
  const fleet = useLatest(useFleet());
  useEffect(
    () =>
      startRemoteControl({
        sessions: () => fleet.current.agents.map(asSeenFromPhone),
        cancel: (id) => fleet.current.cancel(id),
        followUp: (id, text) => answerOrSend(fleet.current, id, text),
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

function openRequest(session: AgentSession) {
  const open = isBusy(session) ? pendingInputRequest(session) : null;
  const event = open && session.events.findLast(({ id, type }) => id === open.id && type === "question");
  return open && { ...open, prompts: event?.type === "question" ? event.prompts : null };
}

function asSeenFromPhone(session: AgentSession): RemoteSession {
  return { ...session, title: sessionDisplayTitle(session), question: questionText(session) };
}

function questionText(session: AgentSession): string | undefined {
  const open = openRequest(session);
  if (!open) return undefined;
  if (!open.prompts) return `${open.label}\n\nAnswer this on your computer.`;
  return open.prompts
    .map(({ question, options }) => [question, ...options.map(({ label }) => `– ${label}`)].join("\n"))
    .join("\n\n");
}

/** While an agent waits with a question, what is written to it is the answer, as at the computer. */
async function answerOrSend(fleet: AgentFleet, id: string, text: string): Promise<void> {
  const session = fleet.agents.find((agent) => agent.id === id);
  const open = session && openRequest(session);
  if (open?.prompts) fleet.answerQuestion(id, open.id, typedAnswers(open.prompts, text));
  else await fleet.followUpWhenFree(id, text);
}
