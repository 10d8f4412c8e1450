import { newManners } from "../../src/lib/modelChat/manners.ts";
import type { ModelServer } from "../models/modelServer.ts";
import { followInstructions } from "./agent.ts";
import { readConversation } from "./conversation.ts";
import { answerJob } from "./jobs/index.ts";
import { answerModule, moduleJobs } from "./jobs/modules.ts";
import { PRACTICE_MODEL_ID, replyResponse } from "./reply.ts";
import { readTools } from "./toolbox.ts";

/** An edit in the code editor. */
const isShownWhileWritten = (system: string) => /replaces the selection/.test(system);

/** Answers where no real model is connected, so that a newcomer sees the whole application at work. */
export function createPracticeModel(jobs = moduleJobs): ModelServer {
  return {
    name: "Practice model (no AI)",
    // Its answers begin with the answer.
    manners: { ...newManners(), known: new Set([PRACTICE_MODEL_ID]) },
    models: async () => [{ id: PRACTICE_MODEL_ID, context: 128_000 }],
    async complete(request, signal) {
      const conversation = readConversation(request.messages);
      const job = request.tools?.length
        ? undefined
        : (answerModule(conversation, jobs) ?? answerJob(conversation));
      const parts =
        job === undefined
          ? followInstructions(conversation, readTools(request.tools))
          : [{ text: job, atOnce: !isShownWhileWritten(conversation.system) || !job.trim() }];
      return replyResponse(request, parts, signal);
    },
  };
}
