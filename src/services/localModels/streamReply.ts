/** One way to every answer, whether the model runs in the cloud or on this computer. */
import { streamChat } from "../controlPlane/chat.ts";
import { modelRequestParams } from "../models/index.ts";
import { isLocalModelId, parseLocalModelId } from "./modelIds.ts";

export interface CompletionMessage {
  role: "system" | "user" | "assistant";
  content: string;
}

type TextStream = AsyncGenerator<string, void, undefined>;

export function streamChatReply(
  modelId: string,
  messages: CompletionMessage[],
  signal?: AbortSignal,
  /** Told who really answers, where the cloud chooses. */
  onServed?: (modelId: string) => void,
): TextStream {
  if (!isLocalModelId(modelId)) {
    return streamChat(messages, [], signal, {
      model: modelRequestParams(modelId),
      onMeta: ({ model }) => model && onServed?.(model),
    });
  }
  return streamFromThisComputer(modelId, messages, signal);
}

async function* streamFromThisComputer(
  modelId: string,
  messages: CompletionMessage[],
  signal?: AbortSignal,
): TextStream {
  const local = parseLocalModelId(modelId);
  if (!local) throw new Error("Local models must run on this computer (localhost).");
  yield* streamLocalCompletion(local.base, local.model, messages, signal);
}

interface CompletionChunk {
  choices?: { delta?: { content?: unknown } }[];
  /** How a server says that the model failed halfway. */
  error?: string | { message?: string };
}

export async function* streamLocalCompletion(
  base: string,
  model: string,
  messages: CompletionMessage[],
  signal?: AbortSignal,
  temperature?: number,
): TextStream {
  const reply = await fetch(`${base}/chat/completions`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ model, stream: true, temperature, messages }),
    signal,
  });
  if (!reply.ok || !reply.body) {
    throw new Error(`The local model didn't answer (${reply.status}). Is it still running?`);
  }
  for await (const line of linesOf(reply.body)) {
    if (!line.startsWith("data:")) continue;
    const payload = line.slice("data:".length).trim();
    if (payload === "[DONE]") return;
    const chunk = parseChunk(payload);
    if (chunk?.error) throw new Error(errorText(chunk.error));
    const content = chunk?.choices?.[0]?.delta?.content;
    if (content) yield String(content);
  }
}

function parseChunk(payload: string): CompletionChunk | null {
  try {
    return JSON.parse(payload) as CompletionChunk | null;
  } catch {
    return null;
  }
}

const errorText = (error: NonNullable<CompletionChunk["error"]>) =>
  typeof error === "string" ? error : (error.message ?? "The local model failed.");

/** Leaving the loop ends the request. */
async function* linesOf(body: ReadableStream<Uint8Array>): TextStream {
  const reader = body.getReader();
  const decoder = new TextDecoder();
  let unfinished = "";
  try {
    for (;;) {
      const { done, value } = await reader.read();
      const lines = (unfinished + decoder.decode(value, { stream: !done })).split("\n");
      unfinished = done ? "" : (lines.pop() ?? "");
      for (const line of lines) yield line.trim();
      if (done) return;
    }
  } finally {
    reader.cancel().catch(() => {});
  }
}
