import type { Spoken } from "../../src/lib/modelChat/answerText.ts";
import { type ChatBody, Concessions } from "../../src/lib/modelChat/concessions.ts";
import { messagesFor } from "../../src/lib/modelChat/messages.ts";
import { readReply } from "../../src/lib/modelChat/readReply.ts";
import { ReplyReader } from "../../src/lib/modelChat/replyReader.ts";
import { costOf, PRICE_HEADER, type Price, SEEN_HEADER, usageOf } from "../../src/lib/modelChat/usage.ts";
import { SERVER_AWAY } from "../../src/lib/serverAway.ts";
import { MOST_SILENCE_MS, patientFetch } from "../../system/wayOut.ts";
import {
  type AssistantMessage,
  type Message,
  messageText,
  type ToolDefinition,
  userMessage,
} from "./conversation.ts";
import { ModelCatalog } from "./modelCatalog.ts";
import { ModelError, readingError, refusalOf } from "./modelError.ts";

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
  /** What was said so far is no part of the answer. */
  onRetracted?: () => void;
  /** Told of each answer that isn't the reply, or not to its end: it is paid for all the same. */
  onLost?: (use: ModelUse) => void;
}

export interface ModelUse {
  inputTokens: number;
  outputTokens: number;
  costUsd: number;
}

export interface ModelReply extends ModelUse {
  message: AssistantMessage;
  /** The answer stopped at the model's limit. */
  cutOff: boolean;
  /** The answer ended to call tools, and called none. */
  lacksCalls: boolean;
  /** Name of the model that answered. */
  model: string;
  /** The server's own count; 0 when it gives none. */
  countedInput: number;
  /** The model's whole window; 0 when unknown. */
  window: number;
  /** What the server sees of a request: it cuts off the rest without a word. 0 for those that don't, or don't tell. */
  seenTokens: number;
}

/** Shorter than the patience of the connection, whose end would look like a lost one. */
const SILENCE_MS = MOST_SILENCE_MS - 10_000;

/** Speaks the common chat protocol with the model gateway, or with any server that knows it. */
export class ModelClient {
  readonly #url: string;
  readonly #headers: Record<string, string>;
  readonly #catalog: ModelCatalog;
  readonly #silenceMs: number;
  readonly #concessions = new Concessions();
  /** Models that begin with thoughts that nothing marks. */
  readonly #startThinking = new Set<string>();
  /** The counts that came with the last answer, by the name under which the model was asked for. */
  readonly #seenTokens = new Map<string, number>();

  constructor(modelsUrl: string, token: string, silenceMs = SILENCE_MS) {
    this.#url = modelsUrl.endsWith("/v1") ? modelsUrl : `${modelsUrl}/v1`;
    this.#headers = {
      "content-type": "application/json",
      ...(token && { authorization: `Bearer ${token}` }),
    };
    this.#catalog = new ModelCatalog(this.#url, token);
    this.#silenceMs = silenceMs;
  }

  complete(request: ModelRequest): Promise<ModelReply> {
    return this.#complete(request, false);
  }

  /** The window of the model that will answer; 0 when unknown. */
  async window({ model_override, model_class }: ModelChoice): Promise<number> {
    const model = model_override ?? model_class;
    return this.#seenTokens.get(model) || (await this.#catalog.facts([model, model_class])).context;
  }

  /** `writesCalls`: whatever looks like a call is one. */
  async #complete(request: ModelRequest, writesCalls: boolean): Promise<ModelReply> {
    const silence = new AbortController();
    const alarm = setTimeout(() => silence.abort(), this.#silenceMs);
    try {
      const body = await this.#body(request);
      const response = await this.#send(body, AbortSignal.any([request.signal, silence.signal]));
      alarm.refresh();
      return await this.#read(request, body, response, writesCalls, () => alarm.refresh());
    } catch (error) {
      request.signal.throwIfAborted();
      // Another try would take as long again.
      if (silence.signal.aborted) throw new ModelError(silentFor(this.#silenceMs));
      throw error;
    } finally {
      clearTimeout(alarm);
    }
  }

  async #body({ choice, messages, tools }: ModelRequest): Promise<ChatBody> {
    const model = choice.model_override ?? choice.model_class;
    const isGateway = await this.#catalog.isGateway();
    return {
      model,
      // The gateway knows which model a name stands for, and does this itself.
      messages: isGateway ? (messages as unknown as ChatBody["messages"]) : messagesFor(model, messages),
      stream: true,
      stream_options: { include_usage: true },
      ...(tools.length > 0 && { tools }),
      ...(isGateway ? choice : { reasoning_effort: choice.reasoning_effort }),
    };
  }

  #send(body: ChatBody, signal: AbortSignal): Promise<Response> {
    const send = (text: string) =>
      patientFetch(`${this.#url}/chat/completions`, {
        method: "POST",
        headers: this.#headers,
        body: text,
        signal,
      }).catch(() => {
        throw new ModelError(SERVER_AWAY, { temporary: true });
      });
    return this.#concessions.ask(body, send, async (response) => {
      const error = await refusalOf(response);
      return { reason: error.message, error };
    });
  }

  async #read(
    request: ModelRequest,
    body: ChatBody,
    response: Response,
    writesCalls: boolean,
    onBytes: () => void,
  ): Promise<ModelReply> {
    const { choice, tools, signal, onText, onThinking, onRetracted, onLost } = request;
    const served = response.headers.get("x-varo-model");
    const name = served || body.model;
    const facts = await this.#catalog.facts([name, body.model, choice.model_class]);
    const seenTokens = Number(response.headers.get(SEEN_HEADER));
    const window = seenTokens || facts.context;
    const reader = new ReplyReader({
      tools: tools.map((tool) => tool.function.name),
      startsThinking: this.#startThinking.has(name),
      writesCalls,
      asked: body.messages,
      window,
    });
    this.#seenTokens.set(body.model, seenTokens);
    const booked = response.headers.get(PRICE_HEADER);
    const price = booked ? (JSON.parse(booked) as Price) : facts.price;
    const use = (): ModelUse => {
      const usage = usageOf(body, reader);
      return {
        inputTokens: usage.input_tokens,
        outputTokens: usage.output_tokens,
        costUsd: costOf(usage, price),
      };
    };
    const tell = (part: Spoken) => {
      if ("retracted" in part) onRetracted?.();
      else if ("thinking" in part) onThinking?.(part.thinking);
      else onText?.(part.text);
    };
    try {
      for await (const part of readReply(response, reader, onBytes)) tell(part);
      signal.throwIfAborted();
    } catch (error) {
      // The gateway books a lost answer, too.
      if (reader.hasSpoken || signal.aborted) onLost?.(use());
      throw readingError(error);
    }
    if (!served && reader.isCutOff) this.#concessions.noteCutOff(body, usageOf(body, reader));
    const countedInput = reader.counted?.input_tokens ?? 0;
    reader.noteStart(this.#startThinking, name);
    if (reader.mayCall && (await this.#meantToCall(request, reader.message().content)))
      for (const part of reader.callWritten()) tell(part);
    return {
      message: { ...reader.message(), answered_by: name } as AssistantMessage,
      cutOff: reader.isCutOff,
      lacksCalls: reader.lacksCalls,
      model: served ? name : reader.model || name,
      ...use(),
      countedInput,
      window,
      seenTokens,
    };
  }

  /** Small models write their calls between their words, others show one as an example. Only they know which it was. */
  async #meantToCall(request: ModelRequest, answer: string | null): Promise<boolean> {
    const { choice, messages, tools, signal, onLost } = request;
    const said: Message[] = [{ role: "assistant", content: answer }, userMessage(CALL_OR_EXAMPLE)];
    const reply = await this.#complete({ choice, messages: [...messages, ...said], tools, signal }, true);
    onLost?.(reply);
    return Boolean(reply.message.tool_calls?.length) || /^\W*yes\b/i.test(messageText(reply.message));
  }
}

const CALL_OR_EXAMPLE =
  "Your answer holds the record of a tool call, and it wasn't done yet. Did you mean it to be done now, or is it only an example? Answer with one word: yes (do it) or no (an example).";

const silentFor = (ms: number): string =>
  `The model said nothing for ${Math.ceil(ms / 60_000)} minutes, so it was stopped. A smaller model answers sooner, and so does a shorter conversation.`;
