import type OpenAI from "openai";
import { isRecord } from "../../src/lib/isRecord.ts";
import { textTokens } from "../../src/lib/modelChat/textTokens.ts";
import { IMAGE_TOKENS, valueTokens } from "../../src/lib/modelChat/usage.ts";
import { parseWritten } from "../../src/lib/modelChat/writtenJson.ts";
import type { EventImage } from "../../src/lib/sessionEvents.ts";

export type Message = OpenAI.ChatCompletionMessageParam;
export type AssistantMessage = OpenAI.ChatCompletionAssistantMessageParam;
export type ToolDefinition = OpenAI.ChatCompletionFunctionTool;

const FILE_TOOLS = new Set(["read_file", "write_file", "edit_file"]);

export function userMessage(text: string, images: readonly EventImage[] = []): Message {
  if (images.length === 0) return { role: "user", content: text };
  return {
    role: "user",
    content: [
      { type: "text", text },
      ...images.map((image) => ({
        type: "image_url" as const,
        image_url: { url: `data:${image.media_type};base64,${image.data}` },
      })),
    ],
  };
}

export function messageText(message: Message): string {
  const { content } = message;
  if (typeof content === "string") return content;
  return (content ?? []).map((part) => ("text" in part ? part.text : "")).join("");
}

/** For models that can't see. */
export function withoutImages(message: Message): Message {
  if (message.role !== "user" || !Array.isArray(message.content)) return message;
  // Servers without images often take nothing but a plain text.
  const texts = message.content.map((part) =>
    part.type === "text" ? part.text : "(an image, which you can't see)",
  );
  return { ...message, content: texts.join("\n\n") };
}

export const hasImages = (message: Message): boolean =>
  Array.isArray(message.content) && message.content.some((part) => part.type === "image_url");

/** The arguments of a call; null when they can't be read. Some models put the record into a text once more. */
export function readArguments(text: string): Record<string, unknown> | null {
  const written = text.trim() || "{}";
  // Some servers lose the last brace of a stream, or send it twice.
  for (const json of [written, `${written}}`, written.slice(0, -1)]) {
    try {
      let value: unknown = parseWritten(json);
      if (typeof value === "string") value = JSON.parse(value);
      return isRecord(value) ? { ...value } : null;
    } catch {
      // It isn't that.
    }
  }
  return null;
}

function isWrittenRecord(text: string): boolean {
  try {
    return isRecord(JSON.parse(text));
  } catch {
    return false;
  }
}

/**
 * Servers that hand calls on as records refuse a whole conversation because of one that isn't. The others stay as the
 * model wrote them: a server may know them so.
 */
export function withReadableCalls(message: AssistantMessage): AssistantMessage {
  if (!message.tool_calls) return message;
  const tool_calls = message.tool_calls.map((call) => {
    if (call.type !== "function" || isWrittenRecord(call.function.arguments)) return call;
    const args = JSON.stringify(readArguments(call.function.arguments) ?? {});
    return { ...call, function: { ...call.function, arguments: args } };
  });
  return { ...message, tool_calls };
}

export function messageTokens(message: Message): number {
  const images = Array.isArray(message.content)
    ? message.content.filter((part) => part.type === "image_url").length
    : 0;
  // With what its server wants back.
  const { content: _, ...others } = message;
  const calls = message.role === "assistant" && message.tool_calls ? valueTokens(others) : 0;
  return textTokens(messageText(message)) + calls + images * IMAGE_TOKENS;
}

export interface ContextShares {
  system_tokens: number;
  tool_def_tokens: number;
  message_tokens: number;
  tool_result_tokens: number;
  file_tokens: number;
}

/** How the tokens that a model counted are spread over the parts of the request. */
export function contextShares(
  messages: readonly Message[],
  tools: readonly ToolDefinition[],
  counted: number,
): ContextShares {
  const shares: ContextShares = {
    system_tokens: 0,
    tool_def_tokens: tools.length > 0 ? textTokens(JSON.stringify(tools)) : 0,
    message_tokens: 0,
    tool_result_tokens: 0,
    file_tokens: 0,
  };
  const toolNames = new Map<string, string>();
  for (const message of messages) {
    if (message.role === "assistant") {
      for (const call of message.tool_calls ?? []) {
        if (call.type === "function") toolNames.set(call.id, call.function.name);
      }
    }
    const tokens = messageTokens(message);
    if (message.role === "system") shares.system_tokens += tokens;
    else if (message.role !== "tool") shares.message_tokens += tokens;
    else if (FILE_TOOLS.has(toolNames.get(message.tool_call_id) ?? "")) shares.file_tokens += tokens;
    else shares.tool_result_tokens += tokens;
  }
  const estimated = Object.values(shares).reduce((sum, tokens) => sum + tokens, 0);
  const factor = estimated > 0 ? counted / estimated : 0;
  for (const key of Object.keys(shares) as (keyof ContextShares)[])
    shares[key] = Math.round(shares[key] * factor);
  return shares;
}
