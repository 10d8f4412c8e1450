import type { QuestionPrompt, SessionEvent } from "../../lib/sessionEvents.ts";
import type { AgentSession } from "../types.ts";
import { opensTurn } from "./events.ts";
import { incrementalFold } from "./incremental.ts";
import { promptsOf } from "./turns.ts";

/** Words of the agent that follow one another belong to one piece. */
const piecesOf = incrementalFold(
  () => ({ pieces: [] as string[], isOpen: false }),
  (state, event) => {
    const { pieces } = state;
    if (event.type === "token") {
      if (state.isOpen) pieces[pieces.length - 1] += event.text ?? "";
      else if (event.text) pieces.push(event.text);
      state.isOpen ||= Boolean(event.text);
      return;
    }
    // Told beside the answer, while it may still be taken back.
    if (event.type === "status" || event.type === "usage") return;
    if (state.isOpen && event.type === "round_summary" && event.retracted) pieces.pop();
    state.isOpen = false;
    if (event.type === "session_started") pieces.push(event.goal ?? "");
    else if (event.type === "steered") pieces.push(event.message ?? "");
    else if (event.type === "agent_completed") pieces.push(event.summary ?? "");
  },
);

/** What was said in a conversation, by the user and the agents. */
export const spokenIn = (events: readonly SessionEvent[]): string[] => piecesOf(events).pieces;

/** The user's own words, the oldest first: prompts, what was said into the work, answers to questions. */
export function saidByUser(session: AgentSession): string[] {
  const [goal = "", ...followUps] = promptsOf(session);
  const said = [goal];
  const asked = new Map<string, QuestionPrompt[]>();
  let turns = 0;
  for (const event of session.events) {
    if (opensTurn(event)) said.push(...(turns++ > 0 ? followUps.splice(0, 1) : []));
    else if (event.type === "steered") said.push(event.message ?? "");
    else if (event.type === "question") asked.set(event.id, event.prompts ?? []);
    else if (event.type === "question_answered")
      for (const [index, { question, options }] of (asked.get(event.id) ?? []).entries()) {
        const { choice = -1, custom } = event.answers?.[index] ?? {};
        said.push(`${question} → ${custom || options[choice]?.label || "(no answer)"}`);
      }
  }
  return [...said, ...followUps].filter(Boolean);
}
