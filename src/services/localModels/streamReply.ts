/** One way to every answer, whether the model runs in the cloud or on this computer. */
import { readReply } from "../../lib/modelChat/readReply.ts";
import { ReplyReader } from "../../lib/modelChat/replyReader.ts";
import { reasonInBody } from "../../lib/modelChat/serverError.ts";
import { streamChat } from "../controlPlane/chat.ts";
import { modelRequestParams } from "../models/index.ts";
import { isLocalModelId, parseLocalModelId } from "./modelIds.ts";

export interface CompletionMessage {
  role: "system" | "user" | "assistant";
  content: string;
}

type TextStream = AsyncGenerator<string, void, undefined>;

export interface ReplyListener {
  /** Told who really answers, where the cloud chooses. */
  onServed?: (modelId: string) => void;
  /** What came so far were the model's thoughts: the answer begins anew. */
  onRetracted?: () => void;
}

export function streamChatReply(
  modelId: string,
  messages: CompletionMessage[],
  signal?: AbortSignal,
  { onServed, onRetracted }: ReplyListener = {},
): TextStream {
  if (!isLocalModelId(modelId)) {
    return streamChat(messages, [], signal, {
      model: modelRequestParams(modelId),
      onMeta: ({ model }) => model && onServed?.(model),
      onRetracted,
    });
  }
  return streamFromThisComputer(modelId, messages, signal, onRetracted);
}

async function* streamFromThisComputer(
  modelId: string,
  messages: CompletionMessage[],
  signal?: AbortSignal,
  onRetracted?: () => void,
): TextStream {
  const local = parseLocalModelId(modelId);
  if (!local) throw new Error("Local models must run on this computer (localhost).");
  yield* streamLocalCompletion(local.base, local.model, messages, signal, undefined, onRetracted);
}

export async function* streamLocalCompletion(
  base: string,
  model: string,
  messages: CompletionMessage[],
  signal?: AbortSignal,
  temperature?: number,
  onRetracted?: () => void,
): TextStream {
  const reply = await fetch(`${base}/chat/completions`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ model, stream: true, temperature, messages }),
    signal,
  });
  if (!reply.ok || !reply.body) {
    const reason = reasonInBody(await reply.text());
    if (reason) throw new Error(`The local model didn't answer (${reply.status}): ${reason}`);
    throw new Error(`The local model didn't answer (${reply.status}). Is it still running?`);
  }
  const reader = new ReplyReader({ endsSilently: true, asked: messages });
  try {
    for await (const part of readReply(reply, reader)) {
      if ("retracted" in part) onRetracted?.();
      else if ("text" in part) yield part.text;
    }
  } catch (error) {
    signal?.throwIfAborted();
    throw error;
  }
}
