import type { ChatCompletionCreateParams } from "openai/resources/chat/completions";
import { z } from "zod";
import type { ChatBody } from "../../src/lib/modelChat/concessions.ts";
import { type Manners, mannersOf } from "./manners.ts";
import { contextOf, isForChat, type OfferedModel } from "./offeredModels.ts";
import { openServerDoor, type ServerAddress } from "./serverDoor.ts";

export type ChatRequest = ChatCompletionCreateParams;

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

const embeddingReply = z.object({
  data: z.array(z.object({ index: z.number(), embedding: z.array(z.number()) })),
});
const FOR_EMBEDDINGS = /embed|\bbge-/i;

export function httpModelServer(address: ServerAddress): ModelServer {
  const manners = mannersOf(address.url);
  const { name, request: send, models: listModels, reasonOf, refusal } = openServerDoor(address);
  return {
    name,
    manners,
    async models() {
      const listed = (await listModels()).filter(isForChat);
      const loaded = listed.some(({ owned_by }) => owned_by === "library")
        ? await loadedModels(address.url)
        : [];
      return listed.map((model) => {
        const present = loaded.find(({ name }) => name === model.id);
        return { id: model.id, context: present?.context_length || contextOf(model) };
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
        const text = concessions.write(body);
        const response = await send("/chat/completions", { method: "POST", body: text, signal });
        if (response.ok) return response;
        const reason = await reasonOf(response);
        if (!concessions.learn(body, response.status, reason)) throw refusal(response, reason);
      }
    },
  };
}

/** Ollama lists no windows, but tells how large that of each loaded model is. It cuts silently what is longer. */
async function loadedModels(url: string): Promise<{ name?: string; context_length?: number }[]> {
  try {
    const reply = await fetch(new URL("/api/ps", url), { signal: AbortSignal.timeout(1000) });
    return ((await reply.json()) as { models: [] }).models ?? [];
  } catch {
    return [];
  }
}

function toUnit(vector: readonly number[]): Float32Array {
  const length = Math.hypot(...vector) || 1;
  return Float32Array.from(vector, (value) => value / length);
}
