/*
 * Reaches a server with an OpenAI-compatible interface through the door that `openServerDoor`
 * opens, to list its chat models, turn texts into vectors and send chats. What is learnt of a
 * server is kept in the `manners` of its address: `models()` leaves there which models can be
 * asked for their loaded windows, and `seenTokens` reads it later. `complete` leaves the sending
 * to `manners.concessions`, which gets one function to send a body and one to explain a refusal.
 * `embed` answers null on any failure, while listing and chatting throw.
 */
import type { ChatCompletionCreateParams } from "openai/resources/chat/completions";
import { z } from "zod";
import type { ChatBody } from "../../src/lib/modelChat/concessions.ts";
import { contextOf, loadedModelsAt, loadedWindows, windowIn } from "../../src/lib/modelChat/listedModels.ts";
import { mannersOf } from "../../src/lib/modelChat/manners.ts";
import type { AnsweringServer } from "../../src/lib/modelChat/requestAnswer.ts";
import { isForChat, type OfferedModel } from "./offeredModels.ts";
import { openServerDoor, type ServerAddress } from "./serverDoor.ts";

export type ChatRequest = ChatCompletionCreateParams;

/** Something that answers the OpenAI-compatible chat protocol. */
export interface ModelServer extends AnsweringServer<ChatRequest> {
  models(): Promise<OfferedModel[]>;
  /** The reply as it comes, streamed when the request asks for it. Refusals become failures with a sentence. */
  complete(request: ChatRequest, signal: AbortSignal): Promise<Response>;
  /** What texts mean, as vectors of length 1. Null when the server has no model for it, or that fails. */
  embed?(texts: readonly string[], signal: AbortSignal): Promise<Embeddings | null>;
}

export interface Embeddings {
  /** Vectors can be compared only with those of the same model. */
  model: string;
  /**
   * One for each text, in the order of the texts.
   */
  vectors: Float32Array[];
}

const embeddingReply = z.object({
  data: z.array(z.object({ index: z.number(), embedding: z.array(z.number()) })),
});

const FOR_EMBEDDINGS = /embed|\bbge-/i;

export function httpModelServer(address: ServerAddress): ModelServer {
  const manners = mannersOf(address.url);
  const { name, request, models: listModels, reasonOf, refusal } = openServerDoor(address);
  const windowsNow = () => loadedWindows(address.url, manners.loadedModels);
  return {
    name,
    manners,
    async models() {
      const listed = (await listModels()).filter(isForChat);
      // Must stand before `windowsNow`, which reads it.
      manners.loadedModels = loadedModelsAt(listed);
      const windows = await windowsNow();
      // A window that is missing or 0 gives way to what the list says.
      return listed.map((model) => ({ id: model.id, context: windows.get(model.id) || contextOf(model) }));
    },
    seenTokens: async (model) => windowIn(await windowsNow(), model),
    async embed(texts, signal) {
      try {
        // Searches the unfiltered list, because `isForChat` drops names with "embed" in them.
        const model = (await listModels()).find(({ id }) => FOR_EMBEDDINGS.test(id))?.id;
        if (!model) return null;
        const body = JSON.stringify({ model, input: texts });
        const response = await request("/embeddings", { method: "POST", body, signal });
        if (!response.ok) return null;
        const { data } = embeddingReply.parse(await response.json());
        if (data.length !== texts.length) return null;
        // The reply may come in another order; `index` says which text a vector belongs to.
        const vectors = data.sort((a, b) => a.index - b.index).map(({ embedding }) => toUnit(embedding));
        return { model, vectors };
      } catch {
        return null;
      }
    },
    complete(asked, signal) {
      const send = (body: string) => request("/chat/completions", { method: "POST", body, signal });
      return manners.concessions.ask(asked as unknown as ChatBody, send, async (response) => {
        const reason = await reasonOf(response);
        return { reason, error: refusal(response, reason) };
      });
    },
  };
}

function toUnit(vector: readonly number[]): Float32Array {
  // [3, 4] has length 5 and becomes [0.6, 0.8]. For a vector of zeros, 1 avoids dividing 0 by 0.
  const length = Math.hypot(...vector) || 1;
  return Float32Array.from(vector, (value) => value / length);
}
