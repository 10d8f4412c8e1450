/*
 * Turns a list of reply parts into an HTTP response in the form of a chat completion, either as a
 * stream of events or as one JSON body. Both ways share the building of tool calls, the finish
 * reason and the token usage, so they differ mainly in timing. The stream plays the parts in order
 * with pauses between words, while the single body first sits out the waits and then gathers texts
 * and calls. The caller's abort signal ends any pause early with an error.
 */
import { randomUUID } from "node:crypto";
import { ReadableStream } from "node:stream/web";
import { setTimeout as sleep } from "node:timers/promises";
import type { ChatCompletion, ChatCompletionChunk } from "openai/resources/chat/completions";
import { requestTokens, valueTokens } from "../../src/lib/modelChat/usage.ts";
import type { ChatRequest } from "../models/modelServer.ts";

/** What the practice model does in one reply, in order. */
export type ReplyPart =
  | { text: string; atOnce?: boolean }
  | { thinking: string }
  | { waitMs: number }
  | { call: { name: string; arguments: Record<string, unknown> } };

export const PRACTICE_MODEL_ID = "practice-model";

/** Words come one by one, as from a real model. */
const PIECE_MS = 12;
/** A long text doesn't keep anybody waiting. */
const LONGEST_MS = 3000;

/**
 * The library's type has no field for thinking, so it is added here and travels apart from the
 * visible content.
 */
type Delta = ChatCompletionChunk.Choice.Delta & { reasoning_content?: string };

export function replyResponse(
  request: ChatRequest,
  parts: ReplyPart[],
  signal: AbortSignal,
): Promise<Response> {
  // A stream's response is returned at once and its waits pass while the body is read. A whole
  // reply is returned after its waits, so an abort during one rejects this promise.
  return request.stream ? Promise.resolve(streamed(request, parts, signal)) : whole(request, parts, signal);
}

/**
 * The arguments go out as JSON text, not as an object, as the chat completions format wants it.
 */
const toolCall = (call: { name: string; arguments: Record<string, unknown> }) => ({
  id: `call_${randomUUID().replaceAll("-", "")}`,
  type: "function" as const,
  function: { name: call.name, arguments: JSON.stringify(call.arguments) },
});

/**
 * One call anywhere in the list is enough, even with text after it.
 */
const finishReason = (parts: ReplyPart[]) => (parts.some((part) => "call" in part) ? "tool_calls" : "stop");

function usageOf(request: ChatRequest, parts: ReplyPart[]) {
  const prompt_tokens = requestTokens(request);
  const completion_tokens = valueTokens(parts);
  return { prompt_tokens, completion_tokens, total_tokens: prompt_tokens + completion_tokens };
}

async function* deltas(parts: ReplyPart[], signal: AbortSignal): AsyncGenerator<Delta> {
  // The role goes out before the first part, so a reply that begins with a wait still opens
  // straight away.
  yield { role: "assistant", content: "" };
  // Counts tool calls only, not parts: with text between two calls, they still get 0 and 1.
  // Clients use this number to tell calls apart.
  let index = 0;
  for (const part of parts) {
    if ("waitMs" in part) await sleep(part.waitMs, undefined, { signal });
    else if ("call" in part) yield { tool_calls: [{ index: index++, ...toolCall(part.call) }] };
    else if ("text" in part && part.atOnce) yield { content: part.text };
    else {
      const isThinking = "thinking" in part;
      // Pieces keep the white space around them, so joined again they give the same text: “Hi
      // there” becomes “Hi ” and “there”. A text of white space alone gives no piece.
      const pieces = (isThinking ? part.thinking : part.text).match(/\s*\S+\s*/g) ?? [];
      // Up to 250 words the pause is 12 ms; beyond that, 3000 ms are shared out, so 1000 words get
      // 3 ms each.
      const pause = Math.min(PIECE_MS, LONGEST_MS / pieces.length);
      for (const piece of pieces) {
        yield isThinking ? { reasoning_content: piece } : { content: piece };
        await sleep(pause, undefined, { signal });
      }
    }
  }
}

function streamed(request: ChatRequest, parts: ReplyPart[], signal: AbortSignal): Response {
  const head = {
    id: `chatcmpl-${randomUUID()}`,
    object: "chat.completion.chunk" as const,
    created: Math.floor(Date.now() / 1000),
    model: PRACTICE_MODEL_ID,
  };
  const encoder = new TextEncoder();
  // A blank line ends each event. Strings are passed through as they are, because the closing mark
  // must not be wrapped in JSON quotes.
  const block = (chunk: unknown) =>
    encoder.encode(`data: ${typeof chunk === "string" ? chunk : JSON.stringify(chunk)}\n\n`);
  async function* blocks() {
    for await (const delta of deltas(parts, signal)) {
      yield block({
        ...head,
        choices: [{ index: 0, delta, finish_reason: null }],
      } satisfies ChatCompletionChunk);
    }
    // The reason comes once, with an empty delta, after the last part. After an abort the
    // generator has thrown before this, so neither the reason nor the closing mark is sent.
    const choice = { index: 0, delta: {}, finish_reason: finishReason(parts) } as const;
    yield block({ ...head, choices: [choice] } satisfies ChatCompletionChunk);
    // Sent only on request, with no choices, so a client must not count on a first choice in every
    // chunk.
    if (request.stream_options?.include_usage) {
      yield block({ ...head, choices: [], usage: usageOf(request, parts) } satisfies ChatCompletionChunk);
    }
    yield block("[DONE]");
  }
  const body = ReadableStream.from(blocks());
  return new Response(body as BodyInit, { headers: { "content-type": "text/event-stream" } });
}

async function whole(request: ChatRequest, parts: ReplyPart[], signal: AbortSignal): Promise<Response> {
  for (const part of parts) if ("waitMs" in part) await sleep(part.waitMs, undefined, { signal });
  // Texts are joined without a separator, and thinking is left out of the message. A reply of
  // calls alone gives an empty text, which is sent as null below.
  const text = parts.map((part) => ("text" in part ? part.text : "")).join("");
  const calls = parts.flatMap((part) => ("call" in part ? [toolCall(part.call)] : []));
  return Response.json({
    id: `chatcmpl-${randomUUID()}`,
    object: "chat.completion",
    created: Math.floor(Date.now() / 1000),
    model: PRACTICE_MODEL_ID,
    choices: [
      {
        index: 0,
        finish_reason: finishReason(parts),
        logprobs: null,
        message: {
          role: "assistant",
          content: text || null,
          refusal: null,
          ...(calls.length > 0 && { tool_calls: calls }),
        },
      },
    ],
    usage: usageOf(request, parts),
  } satisfies ChatCompletion);
}
