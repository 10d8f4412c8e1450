import type { QuestionAnswer } from "../../src/lib/sessionEvents.ts";
import type { EmitEvent, FormAnswer, ToolContext } from "../agent/tool.ts";
import type { PendingCards } from "./cards.ts";

/** Where no window is there, a command runs without what it could give. */
const WINDOW_PATIENCE_MS = 10_000;

/** The ways in which an agent asks the user, or the window alone. Each answer is reported under the id of its request. */
export function userRequests(
  cards: PendingCards,
  emit: EmitEvent,
  signal: AbortSignal,
): Pick<ToolContext, "ask" | "askQuestions" | "fillForm" | "gitAccess"> {
  return {
    ask: async (request) => {
      const show = (card: string) => emit("confirm_request", request, card);
      const { id, decision } = await cards.ask<string>("confirm", signal, show);
      emit("confirm_resolved", { choice: decision }, id);
      return decision;
    },
    askQuestions: async (prompts) => {
      const show = (card: string) => emit("question", { prompts }, card);
      const { id, decision } = await cards.ask<QuestionAnswer[]>("question", signal, show);
      emit("question_answered", { answers: decision }, id);
      return decision;
    },
    gitAccess: async (folder) => {
      const patience = AbortSignal.any([signal, AbortSignal.timeout(WINDOW_PATIENCE_MS)]);
      const show = (card: string) => emit("git_access", { folder }, card);
      // Nothing tells of the answer: it may hold a token.
      const answer = await cards.ask<string>("git_access", patience, show).catch(() => null);
      return answer?.decision ?? "";
    },
    fillForm: async (form) => {
      const show = (card: string) => emit("mcp_elicit", form, card);
      const { id, decision } = await cards.ask<FormAnswer>("elicit", signal, show);
      emit("mcp_elicit_resolved", decision, id);
      return decision;
    },
  };
}
