import type { ChatCompletionCreateParams } from "openai/resources/chat/completions";
import { z } from "zod";
import { failure } from "../shared/errors.ts";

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

const modelList = z.object({
  data: z.array(z.looseObject({ id: z.string() })),
});

/** The names under which servers report a model's context window. */
const CONTEXT_FIELDS = ["context_length", "max_model_len", "max_context_length", "context_window"];
const embeddingReply = z.object({
  data: z.array(z.object({ index: z.number(), embedding: z.array(z.number()) })),
});
const FOR_EMBEDDINGS = /embed|\bbge-/i;
const NOT_FOR_CHAT = /embed|rerank|whisper|\btts\b|dall-e|moderation|transcribe/i;

export function httpModelServer(options: { name?: string; url: string; key: string }): ModelServer {
  const base = normalizeUrl(options.url);
  const name = options.name ?? new URL(base).host;
  const headers: Record<string, string> = { "content-type": "application/json" };
  if (options.key) headers.authorization = `Bearer ${options.key}`;
  const hideKey = (text: string) => (options.key ? text.replaceAll(options.key, "•••") : text);

  const request = async (path: string, init: RequestInit) => {
    try {
      return await fetch(base + path, { ...init, headers });
    } catch (error) {
      if (init.signal?.aborted) throw error;
      throw failure(503, `The model server ${name} doesn't answer.`);
    }
  };

  const listModels = async () => {
    const response = await request("/models", { signal: AbortSignal.timeout(5000) });
    if (response.status === 401 || response.status === 403)
      throw failure(424, `The model server ${name} refuses this key.`);
    if (!response.ok)
      throw failure(502, `The model server ${name} doesn't list its models (${response.status}).`);
    return modelList.parse(await response.json()).data;
  };

  return {
    name,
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
        const response = await request("/embeddings", { method: "POST", body, signal });
        if (!response.ok) return null;
        const { data } = embeddingReply.parse(await response.json());
        if (data.length !== texts.length) return null;
        const vectors = data.sort((a, b) => a.index - b.index).map(({ embedding }) => toUnit(embedding));
        return { model, vectors };
      } catch {
        return null;
      }
    },
    async complete(body, signal) {
      const send = (content: ChatRequest) =>
        request("/chat/completions", { method: "POST", body: JSON.stringify(content), signal });
      let response = await send(body);
      if (response.ok) return response;
      let reason = hideKey(errorText(await response.text()));
      // Not every model can be told how hard to think. Its own way is better than no answer.
      if (response.status === 400 && body.reasoning_effort && /reasoning|effort|think/i.test(reason)) {
        response = await send({ ...body, reasoning_effort: undefined });
        if (response.ok) return response;
        reason = hideKey(errorText(await response.text()));
      }
      // Its 401 is about the gateway's key. Passed on, it would read as "you are signed out".
      if (response.status === 401 || response.status === 403) {
        // Nor is it worth another try, as a 502 would be.
        throw failure(
          424,
          `The model server ${name} refuses the key that is set under Settings → Models. ${reason}`.trim(),
        );
      }
      const status =
        ([400, 402, 404, 413, 422, 429] as const).find((known) => known === response.status) ?? 502;
      const later = response.headers.get("retry-after");
      const headers = later ? { "retry-after": later } : undefined;
      throw failure(status, `${name}: ${reason || `status ${response.status}`}`, headers);
    },
  };
}

function toUnit(vector: readonly number[]): Float32Array {
  const length = Math.hypot(...vector) || 1;
  return Float32Array.from(vector, (value) => value / length);
}

/** Accepts "http://host:port", with or without "/v1". */
function normalizeUrl(url: string): string {
  const parsed = new URL(url);
  const path = parsed.pathname.replace(/\/+$/, "").replace(/\/chat\/completions$/, "");
  return parsed.origin + (path || "/v1");
}

const errorBody = z.union([
  z.object({ error: z.object({ message: z.string() }) }).transform(({ error }) => error.message),
  z.object({ error: z.string() }).transform(({ error }) => error),
  z.object({ detail: z.string() }).transform(({ detail }) => detail),
]);

function errorText(body: string): string {
  try {
    return errorBody.parse(JSON.parse(body));
  } catch {
    return body.slice(0, 500).trim();
  }
}
