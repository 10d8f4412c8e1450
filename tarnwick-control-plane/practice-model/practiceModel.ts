import type { ModelServer } from "../models/modelServer.ts";
import { followInstructions } from "./agent.ts";
import { readConversation } from "./conversation.ts";
import { PRACTICE_MODEL_ID, type ReplyPart, replyResponse } from "./reply.ts";
import { readTools } from "./toolbox.ts";

/** Answers where no real model is connected, so that a newcomer sees the whole application at work. */
export function createPracticeModel(): ModelServer {
  return {
    name: "Practice model (no AI)",
    models: async () => [{ id: PRACTICE_MODEL_ID, context: 128_000 }],
    async complete(request, signal) {
      const conversation = readConversation(request.messages);
      const parts: ReplyPart[] = followInstructions(conversation, readTools(request.tools));
      return replyResponse(request, parts, signal);
    },
  };
}
