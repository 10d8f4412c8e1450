import type { QuestionAnswer } from "../../src/lib/sessionEvents.ts";
import type { EmitEvent, FormAnswer, ToolContext } from "../agent/tool.ts";
import type { PendingCards } from "./cards.ts";

/** The ways in which an agent asks the user. Each answer is reported under the id of its request. */
export function userRequests(
  cards: PendingCards,
  emit: EmitEvent,
  signal: AbortSignal,
): Pick<ToolContext, "ask" | "askQuestions" | "fillForm"> {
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
    fillForm: async (form) => {
      const show = (card: string) => emit("mcp_elicit", form, card);
      const { id, decision } = await cards.ask<FormAnswer>("elicit", signal, show);
      emit("mcp_elicit_resolved", decision, id);
      return decision;
    },
  };
}
