import type OpenAI from "openai";
import type { AssistantMessage } from "./conversation.ts";

type Chunk = OpenAI.ChatCompletionChunk;
type CallPiece = OpenAI.ChatCompletionChunk.Choice.Delta.ToolCall;
/** Local servers name the visible reasoning differently. */
type Delta = OpenAI.ChatCompletionChunk.Choice.Delta & {
  reasoning_content?: string | null;
  reasoning?: string | null;
};
export type Usage = OpenAI.CompletionUsage & { cost?: number };

interface Call {
  index: number | undefined;
  id: string;
  name: string;
  arguments: string;
}

/** Gathers the pieces of a streamed answer. */
export class ReplyBuilder {
  #text = "";
  readonly #calls: Call[] = [];
  model = "";
  finish = "";
  usage: Usage | null = null;

  /** Gives what the piece says. */
  add(chunk: Chunk): { text: string; thinking: string } {
    this.model = chunk.model || this.model;
    this.usage = chunk.usage ?? this.usage;
    const choice = chunk.choices?.[0];
    this.finish = choice?.finish_reason || this.finish;
    const delta: Partial<Delta> = choice?.delta ?? {};
    for (const piece of delta.tool_calls ?? []) {
      const call = this.#callOf(piece);
      call.id ||= piece.id ?? "";
      call.name ||= piece.function?.name ?? "";
      call.arguments += piece.function?.arguments ?? "";
    }
    const text = delta.content || delta.refusal || "";
    this.#text += text;
    return { text, thinking: delta.reasoning_content || delta.reasoning || "" };
  }

  message(): AssistantMessage {
    const calls = this.#calls.filter((call) => call.name);
    return {
      role: "assistant",
      content: this.#text || null,
      ...(calls.length > 0 && {
        tool_calls: calls.map((call, index) => ({
          id: call.id || `call_${index}_${Date.now().toString(36)}`,
          type: "function" as const,
          function: { name: call.name, arguments: call.arguments },
        })),
      }),
    };
  }

  /** Calls should be numbered, but some servers give all of them one number, and some none. */
  #callOf({ index, id, function: called }: Partial<CallPiece>): Call {
    const sameId = id ? this.#calls.find((call) => call.id === id) : undefined;
    const sameIndex = this.#calls.findLast((call) => index === undefined || call.index === index);
    const isNew = called?.name && !sameId && (id ? sameIndex?.id : index === undefined);
    const known = isNew ? undefined : (sameId ?? sameIndex);
    if (known) return known;
    const call = { index, id: "", name: "", arguments: "" };
    this.#calls.push(call);
    return call;
  }
}
