import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { incrementalFold } from "./incremental.ts";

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
    if (state.isOpen && event.type === "round_summary" && event.retracted) pieces.pop();
    state.isOpen = false;
    if (event.type === "session_started") pieces.push(event.goal ?? "");
    else if (event.type === "steered") pieces.push(event.message ?? "");
    else if (event.type === "agent_completed") pieces.push(event.summary ?? "");
  },
);

/** What was said in a conversation, by the user and the agents. */
export const spokenIn = (events: readonly SessionEvent[]): string[] => piecesOf(events).pieces;
