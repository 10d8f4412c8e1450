import type { ChatCompletionChunk } from "openai/resources/chat/completions";
import { Stream } from "openai/streaming";
import type { Usage } from "../billing/modelUse.ts";
import type { ChatRequest, ModelServer } from "./modelServer.ts";

export type ModelEvent = { text: string } | { thinking: string } | { usage: Usage };

/** Local servers name the visible reasoning differently. */
type Delta = ChatCompletionChunk.Choice.Delta & {
  reasoning_content?: string | null;
  reasoning?: string | null;
};

/** Answers once the server has accepted the request, so that a refusal can still become the reply's status. */
export async function requestModelEvents(
  server: ModelServer,
  request: ChatRequest,
  signal: AbortSignal,
): Promise<AsyncGenerator<ModelEvent>> {
  const controller = new AbortController();
  const response = await server.complete(request, AbortSignal.any([signal, controller.signal]));
  return readEvents(response, controller);
}

async function* readEvents(response: Response, controller: AbortController): AsyncGenerator<ModelEvent> {
  // Some servers send the counts so far with every piece.
  let usage: Usage | null = null;
  try {
    for await (const chunk of Stream.fromSSEResponse<ChatCompletionChunk>(response, controller)) {
      const delta = chunk.choices?.[0]?.delta as Delta | undefined;
      const thinking = delta?.reasoning_content ?? delta?.reasoning;
      if (thinking) yield { thinking };
      const text = delta?.content || delta?.refusal;
      if (text) yield { text };
      if (chunk.usage) {
        usage = { input_tokens: chunk.usage.prompt_tokens, output_tokens: chunk.usage.completion_tokens };
      }
    }
    if (usage) yield { usage };
  } finally {
    controller.abort();
  }
}
