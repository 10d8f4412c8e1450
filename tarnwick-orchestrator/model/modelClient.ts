import OpenAI, { APIConnectionError, APIError } from "openai";
import type { AssistantMessage, Message, ToolDefinition } from "./conversation.ts";
import { ModelCatalog, type ModelFacts } from "./modelCatalog.ts";
import { ReplyBuilder, type Usage } from "./replyBuilder.ts";
import { NoModelReply, readReply } from "./replyStream.ts";

export interface ModelChoice {
  model_class: string;
  model_override?: string | undefined;
  reasoning_effort?: string | undefined;
  max_mode?: boolean | undefined;
  privacy_strict?: boolean | undefined;
}

export interface ModelRequest {
  choice: ModelChoice;
  messages: Message[];
  tools: ToolDefinition[];
  signal: AbortSignal;
  onText?: (text: string) => void;
  onThinking?: (text: string) => void;
}

export interface ModelReply {
  message: AssistantMessage;
  /** The answer stopped at the model's limit. */
  cutOff: boolean;
  /** Name of the model that answered. */
  model: string;
  inputTokens: number;
  outputTokens: number;
  costUsd: number;
  /** The model's whole window; 0 when unknown. */
  window: number;
}

/** A model call that failed, in words for the user. */
export class ModelError extends Error {
  /** Worth the same request again. */
  readonly temporary: boolean;
  readonly retryAfterMs: number;
  readonly tooLong: boolean;
  /** The model can't see, and the conversation holds images. */
  readonly noImages: boolean;

  constructor(
    message: string,
    facts: { temporary?: boolean; retryAfterMs?: number; tooLong?: boolean; noImages?: boolean } = {},
  ) {
    super(message);
    this.temporary = facts.temporary ?? false;
    this.retryAfterMs = facts.retryAfterMs ?? 0;
    this.tooLong = facts.tooLong ?? false;
    this.noImages = facts.noImages ?? false;
  }
}

const SILENCE_MS = 5 * 60_000;
const TEMPORARY_STATUS = new Set([408, 409, 425, 429, 500, 502, 503, 504, 529]);
const REFUSED_STATUS = new Set([400, 404, 415, 422]);
const TOO_LONG = /context.?(length|window|size)|too many tokens|maximum context|prompt is too long/i;
const NO_IMAGES = /\bimages?\b|image_url|vision|multi-?modal/i;
/** Servers that refuse members they don't know, or efforts they don't have. */
const STRICT_SERVER =
  /reasoning_effort|(unrecognized|unknown|unsupported|extra|unexpected).{0,40}(argument|parameter|field|input|key)/i;

function retryAfterMs(error: APIError): number {
  const seconds = Number((error.headers as Headers | undefined)?.get("retry-after"));
  return Number.isFinite(seconds) ? Math.min(seconds, 60) * 1000 : 0;
}

/** The client recognises a model that can't be served by "returned status 403/404", 429 and the gateway's own words. */
function toModelError(error: unknown, url: string): ModelError {
  if (error instanceof ModelError) return error;
  if (error instanceof NoModelReply)
    return new ModelError(`${error.message} The server's address is set under Settings → Models.`);
  if (error instanceof APIConnectionError || !(error instanceof APIError)) {
    return new ModelError(`The model gateway at ${url} doesn't answer.`, { temporary: true });
  }
  const detail = error.message.replace(/^\d{3}\s+/, "");
  if (error.status === undefined)
    return new ModelError(`The model stopped answering: ${detail}`, { temporary: true });
  // The gateway's own sentence on what the user can mend.
  if (error.status === 424) return new ModelError(detail);
  // Some servers repeat the status here; only a name such as "model_not_found" says more.
  const code = typeof error.code === "string" && !detail.includes(error.code) ? ` (${error.code})` : "";
  return new ModelError(`The model gateway returned status ${error.status}: ${detail}${code}`, {
    temporary: TEMPORARY_STATUS.has(error.status),
    retryAfterMs: retryAfterMs(error),
    tooLong: error.status === 413 || (error.status === 400 && TOO_LONG.test(detail)),
    noImages: REFUSED_STATUS.has(error.status) && NO_IMAGES.test(detail),
  });
}

const brokenOff = () => new ModelError("The model stopped in the middle of its answer.", { temporary: true });

/** The gateway has answered, so that nobody looks for the fault there. */
function toReadingError(error: unknown): unknown {
  if (error instanceof APIError || error instanceof NoModelReply) return error;
  if (error instanceof SyntaxError)
    return new ModelError("The model server's answer isn't valid JSON.", { temporary: true });
  return brokenOff();
}

const costOf = (usage: Usage | null, facts: ModelFacts): number =>
  usage?.cost ??
  ((usage?.prompt_tokens ?? 0) * facts.inputPerM + (usage?.completion_tokens ?? 0) * facts.outputPerM) /
    1_000_000;

/** Speaks the OpenAI-compatible chat protocol with the model gateway, or with any server that knows it. */
export class ModelClient {
  readonly #url: string;
  readonly #client: OpenAI;
  readonly #catalog: ModelCatalog;
  #sendChoices = true;

  constructor(modelsUrl: string, token: string) {
    this.#url = modelsUrl;
    const baseURL = modelsUrl.endsWith("/v1") ? modelsUrl : `${modelsUrl}/v1`;
    this.#client = new OpenAI({
      baseURL,
      apiKey: token || "none",
      // The user's own variables for another provider must not reach this one.
      organization: null,
      project: null,
      maxRetries: 0,
    });
    this.#catalog = new ModelCatalog(baseURL, token);
  }

  async complete(request: ModelRequest): Promise<ModelReply> {
    try {
      return await this.#stream(request);
    } catch (error) {
      request.signal.throwIfAborted();
      if (
        this.#sendChoices &&
        error instanceof APIError &&
        (error.status === 400 || error.status === 422) &&
        STRICT_SERVER.test(error.message)
      ) {
        this.#sendChoices = false;
        return this.complete(request);
      }
      throw toModelError(error, this.#url);
    }
  }

  async #stream({ choice, messages, tools, signal, onText, onThinking }: ModelRequest): Promise<ModelReply> {
    const model = choice.model_override ?? choice.model_class;
    const silence = new AbortController();
    const alarm = setTimeout(() => silence.abort(), SILENCE_MS);
    const body = {
      model,
      messages,
      stream: true as const,
      stream_options: { include_usage: true },
      ...(tools.length > 0 && { tools }),
      ...(this.#sendChoices && choice),
    } as OpenAI.ChatCompletionCreateParamsStreaming;
    const reply = new ReplyBuilder();
    // Asked for now, so that the answer's price is known when it ends.
    void this.#catalog.facts([]);
    try {
      const response = await this.#client.chat.completions
        .create(body, { signal: AbortSignal.any([signal, silence.signal]) })
        .asResponse();
      const { chunks, isComplete } = readReply(response, silence);
      try {
        for await (const chunk of chunks) {
          alarm.refresh();
          const { text, thinking } = reply.add(chunk);
          if (thinking) onThinking?.(thinking);
          if (text) onText?.(text);
        }
      } catch (error) {
        throw toReadingError(error);
      }
      signal.throwIfAborted();
      if (!reply.finish && !isComplete()) {
        throw brokenOff();
      }
      const served = response.headers.get("x-varo-model");
      const name = served ? decodeURI(served) : reply.model || model;
      const facts = await this.#catalog.facts([name, model, choice.model_class]);
      return {
        message: reply.message(),
        cutOff: reply.finish === "length",
        model: name,
        inputTokens: reply.usage?.prompt_tokens ?? 0,
        outputTokens: reply.usage?.completion_tokens ?? 0,
        costUsd: costOf(reply.usage, facts),
        window: facts.context,
      };
    } finally {
      clearTimeout(alarm);
    }
  }
}
