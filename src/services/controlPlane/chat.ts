/** Model calls through the cloud's gateway. They use the page's own `fetch`, so that text shows at once. */
import { messageOf } from "../../lib/messageOf.ts";
import { saysTooLong } from "../../lib/modelChat/serverError.ts";
import { failureOnTheWay, isServerAway, SERVER_AWAY } from "../../lib/serverAway.ts";
import type { SseEvent } from "../../lib/sse.ts";
import { loadSettings } from "../settings/appSettings.ts";
import { controlPlaneBase, controlPlaneHeaders } from "./client.ts";
import { sseDeltas } from "./sseDeltas.ts";

/** How a call names its model: a class that the gateway routes, and possibly one model in it. */
export interface ModelRequest {
  model_class: string;
  model_override?: string;
}
export const DEFAULT_CHAT_MODEL: ModelRequest = { model_class: "ostrel-varo-1.0" };

export type ChatContentPart =
  | { type: "text"; text: string }
  /** `data` is Base64 without a data-URL prefix. */
  | { type: "image"; media_type: string; data: string };

export interface ChatMessage {
  role: "system" | "user" | "assistant";
  content: string | ChatContentPart[];
}

/** Who answered, as far as the gateway tells. */
export interface ChatReplyMeta {
  provider?: string;
  model?: string;
  route?: string;
  tier?: string;
}
export interface ModelSwitchNotice {
  requested: string;
  served: string;
  reason: string;
}
export interface ThinkingNotice {
  text: string;
  done: boolean;
  durationMs?: number;
}

export interface ChatStreamOptions {
  model?: ModelRequest;
  autoMode?: boolean;
  maxMode?: boolean;
  /** Default: the user's privacy setting. */
  privacyStrict?: boolean;
  reasoningEffort?: string;
  onMeta?: (meta: ChatReplyMeta) => void;
  onModelSwitch?: (notice: ModelSwitchNotice) => void;
  onThinking?: (notice: ThinkingNotice) => void;
  /** What came so far were the model's thoughts: the answer begins anew. */
  onRetracted?: () => void;
}

let lastRequestId: string | null = null;
/** Names the last answer when the user reports a problem. */
export const getLastRequestId = (): string | null => lastRequestId;

/** The answer, piece by piece. The request is sent when the caller starts to read. */
export async function* streamChat(
  messages: ChatMessage[],
  contextChunks: string[] = [],
  signal?: AbortSignal,
  options: ChatStreamOptions = {},
): AsyncGenerator<string, void, undefined> {
  const model = options.model ?? DEFAULT_CHAT_MODEL;
  const reply = await openStream("chat", signal, {
    messages,
    model_class: model.model_class,
    context_chunks: contextChunks,
    model_override: model.model_override || undefined,
    auto_mode: options.autoMode || undefined,
    max_mode: options.maxMode || undefined,
    privacy_strict: (options.privacyStrict ?? loadSettings().privacyStrict) || undefined,
    reasoning_effort: options.reasoningEffort || undefined,
  });
  lastRequestId =
    reply.headers.get("x-request-id") ?? reply.headers.get("x-varo-request-id") ?? lastRequestId;
  options.onMeta?.(replyMeta(reply.headers));
  yield* answerDeltas(reply, signal, (event) => dispatchNotice(event, options));
}

async function* answerDeltas(
  reply: Response,
  signal: AbortSignal | undefined,
  onNotice: (event: SseEvent) => void = () => {},
): AsyncGenerator<string, void, undefined> {
  let reason = "";
  try {
    yield* sseDeltas(reply, signal, (event) => {
      if (event.kind === "error") reason = String(event.error);
      else onNotice(event);
    });
  } catch (error) {
    // The gateway breaks the connection after it said why.
    throw reason ? new Error(reason, { cause: error }) : error;
  }
}

async function gather(stream: (onRetracted: () => void) => AsyncIterable<string>): Promise<string> {
  let answer = "";
  const onRetracted = () => {
    answer = "";
  };
  for await (const delta of stream(onRetracted)) answer += delta;
  return answer.trim();
}

/** The whole answer as one trimmed text. */
export const chatOnce = (
  messages: ChatMessage[],
  signal?: AbortSignal,
  model: ModelRequest = DEFAULT_CHAT_MODEL,
): Promise<string> => gather((onRetracted) => streamChat(messages, [], signal, { model, onRetracted }));

/** Characters of a material; with less, an answer would be about something else. */
const LEAST_MATERIAL = 1000;

/** The answer to a question about much: `ask` words it with so many characters, and with fewer where the model sees less. */
export async function* streamAbout(
  most: number,
  ask: (most: number) => ChatMessage[],
  signal?: AbortSignal,
  options?: ChatStreamOptions,
): AsyncGenerator<string, void, undefined> {
  let hasBegun = false;
  for (let length = most; ; length = Math.floor(length / 2)) {
    try {
      for await (const delta of streamChat(ask(length), [], signal, options)) {
        hasBegun = true;
        yield delta;
      }
      return;
    } catch (error) {
      if (hasBegun || length / 2 < LEAST_MATERIAL || !saysTooLong(messageOf(error))) throw error;
    }
  }
}

export const chatAbout = (most: number, ask: (most: number) => ChatMessage[]): Promise<string> =>
  gather((onRetracted) => streamAbout(most, ask, undefined, { onRetracted }));

export interface InlineEditRequest {
  instruction: string;
  file_path: string;
  language: string;
  selection: string;
  full_file: string;
  surrounding?: string;
  related_files?: unknown[];
}

/** The replacement of the selection, piece by piece. */
export async function* streamEdit(
  request: InlineEditRequest,
  signal?: AbortSignal,
): AsyncGenerator<string, void, undefined> {
  const { instruction, file_path, language, selection, full_file } = request;
  const reply = await openStream("edit", signal, {
    instruction,
    file_path,
    language,
    selection,
    full_file,
    surrounding: request.surrounding ?? "",
    related_files: request.related_files ?? [],
    privacy_strict: loadSettings().privacyStrict || undefined,
  });
  yield* answerDeltas(reply, signal);
}

async function openStream(
  operation: "chat" | "edit",
  signal: AbortSignal | undefined,
  body: Record<string, unknown>,
): Promise<Response> {
  const reply = await fetch(`${controlPlaneBase()}/v1/${operation}`, {
    method: "POST",
    headers: controlPlaneHeaders(),
    body: JSON.stringify(body),
    signal,
  }).catch((error) => {
    throw failureOnTheWay(error);
  });
  if (reply.ok) return reply;
  const text = await reply.text();
  throw new Error(
    isServerAway(reply.status, text) ? SERVER_AWAY : `${operation} failed: ${reply.status} ${text}`,
  );
}

function replyMeta(headers: Headers): ChatReplyMeta {
  const header = (name: string) => headers.get(`x-varo-${name}`) ?? undefined;
  return {
    provider: header("provider"),
    model: header("model"),
    route: header("route"),
    tier: header("tier"),
  };
}

function dispatchNotice(event: SseEvent, options: ChatStreamOptions): void {
  const text = (name: string, fallback = "") => String(event[name] ?? fallback);
  if (event.kind === "retract") options.onRetracted?.();
  else if (event.kind === "model_switch") {
    options.onModelSwitch?.({
      requested: text("requested"),
      served: text("served", "auto"),
      reason: text("reason"),
    });
  } else if (event.kind === "thinking") {
    options.onThinking?.({
      text: text("text"),
      done: event.done === true,
      durationMs: typeof event.duration_ms === "number" ? event.duration_ms : undefined,
    });
  }
}
