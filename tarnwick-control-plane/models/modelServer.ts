import type { ChatCompletionCreateParams } from "openai/resources/chat/completions";
import { z } from "zod";
import type { ChatBody } from "../../src/lib/modelChat/concessions.ts";
import { type Manners, mannersOf } from "./manners.ts";
import { openServerDoor, type ServerAddress } from "./serverDoor.ts";

export type ChatRequest = ChatCompletionCreateParams;

export interface OfferedModel {
  id: string;
  /** Tokens; 0: unknown. */
  context: number;
}

/** Something that answers the OpenAI-compatible chat protocol. */
export interface ModelServer {
  /** For people: "Ollama", "api.example.com". */
  name: string;
  manners: Manners;
  models(): Promise<OfferedModel[]>;
  /** The reply as it comes, streamed when the request asks for it. Refusals become failures with a sentence. */
  complete(request: ChatRequest, signal: AbortSignal): Promise<Response>;
  /** What texts mean, as vectors of length 1. Null when the server has no model for it, or that fails. */
  embed?(texts: readonly string[], signal: AbortSignal): Promise<Embeddings | null>;
}

export interface Embeddings {
  /** Vectors can be compared only with those of the same model. */
  model: string;
  vectors: Float32Array[];
}

/** The names under which servers report a model's context window. */
const CONTEXT_FIELDS = ["context_length", "max_model_len", "max_context_length", "context_window"];
const embeddingReply = z.object({
  data: z.array(z.object({ index: z.number(), embedding: z.array(z.number()) })),
});
const FOR_EMBEDDINGS = /embed|\bbge-/i;
const NOT_FOR_CHAT = /embed|rerank|whisper|\btts\b|^gpt-image|dall-e|moderation|transcribe/i;

export function httpModelServer(address: ServerAddress): ModelServer {
  const manners = mannersOf(address.url);
  const { name, request: send, models: listModels, reasonOf, refusal } = openServerDoor(address);
  return {
    name,
    manners,
    async models() {
      return (await listModels())
        .filter(({ id }) => !NOT_FOR_CHAT.test(id))
        .map((model) => {
          const context = CONTEXT_FIELDS.map((field) => model[field]).find(
            (value) => typeof value === "number",
          );
          return { id: model.id, context: (context as number | undefined) ?? 0 };
        });
    },
    async embed(texts, signal) {
      try {
        const model = (await listModels()).find(({ id }) => FOR_EMBEDDINGS.test(id))?.id;
        if (!model) return null;
        const body = JSON.stringify({ model, input: texts });
        const response = await send("/embeddings", { method: "POST", body, signal });
        if (!response.ok) return null;
        const { data } = embeddingReply.parse(await response.json());
        if (data.length !== texts.length) return null;
        const vectors = data.sort((a, b) => a.index - b.index).map(({ embedding }) => toUnit(embedding));
        return { model, vectors };
      } catch {
        return null;
      }
    },
    async complete(request, signal) {
      const { concessions } = manners;
      const body = request as unknown as ChatBody;
      for (;;) {
        const text = JSON.stringify(concessions.fit(body));
        const response = await send("/chat/completions", { method: "POST", body: text, signal });
        if (response.ok) return response;
        const reason = await reasonOf(response);
        if (!concessions.learn(body, response.status, reason)) throw refusal(response, reason);
      }
    },
  };
}

function toUnit(vector: readonly number[]): Float32Array {
  const length = Math.hypot(...vector) || 1;
  return Float32Array.from(vector, (value) => value / length);
}
