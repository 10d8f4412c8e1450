import type { ChatCompletionCreateParams } from "openai/resources/chat/completions";
import { z } from "zod";
import type { ChatBody } from "../../src/lib/modelChat/concessions.ts";
import { type Manners, mannersOf } from "./manners.ts";
import { contextOf, isForChat, type OfferedModel } from "./offeredModels.ts";
import { type ListedModel, openServerDoor, readModelList, type ServerAddress } from "./serverDoor.ts";

export type ChatRequest = ChatCompletionCreateParams;

/** Something that answers the OpenAI-compatible chat protocol. */
export interface ModelServer {
  /** For people: "Ollama", "api.example.com". */
  name: string;
  manners: Manners;
  models(): Promise<OfferedModel[]>;
  /** The reply as it comes, streamed when the request asks for it. Refusals become failures with a sentence. */
  complete(request: ChatRequest, signal: AbortSignal): Promise<Response>;
  /** See `SEEN_HEADER`; 0 for others. It is known once the model has begun to answer. */
  seenTokens?(model: string): Promise<number>;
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

/**
 * Ollama and LM Studio list no windows, but tell there how large that of each loaded model is. They cut silently what is
 * longer. Both are known by whom they name as a model's owner, Ollama also by where it has some from.
 */
function loadedModelsAt({ id, owned_by }: ListedModel): string {
  if (owned_by === "library" || id.startsWith("hf.co/")) return "/api/ps";
  return owned_by === "organization_owner" ? "/api/v0/models" : "";
}
const LOADED_FIELDS = ["context_length", "loaded_context_length"];
const FOR_EMBEDDINGS = /embed|\bbge-/i;

export function httpModelServer(address: ServerAddress): ModelServer {
  const manners = mannersOf(address.url);
  const { name, request: send, models: listModels, reasonOf, refusal } = openServerDoor(address);
  const loadedWindows = async (): Promise<Map<string, number>> => {
    if (!manners.loadedModels) return new Map();
    try {
      const signal = AbortSignal.timeout(1000);
      const reply = await fetch(new URL(manners.loadedModels, address.url), { signal });
      return new Map(
        readModelList(await reply.json()).map((model) => [model.id, contextOf(model, LOADED_FIELDS)]),
      );
    } catch {
      return new Map();
    }
  };
  return {
    name,
    manners,
    async models() {
      const listed = (await listModels()).filter(isForChat);
      manners.loadedModels = listed.map(loadedModelsAt).find(Boolean) ?? "";
      const windows = await loadedWindows();
      return listed.map((model) => ({ id: model.id, context: windows.get(model.id) || contextOf(model) }));
    },
    async seenTokens(model) {
      const windows = await loadedWindows();
      // Ollama takes a name without its tag as well.
      return windows.get(model) ?? windows.get(`${model}:latest`) ?? 0;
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

function toUnit(vector: readonly number[]): Float32Array {
  const length = Math.hypot(...vector) || 1;
  return Float32Array.from(vector, (value) => value / length);
}
