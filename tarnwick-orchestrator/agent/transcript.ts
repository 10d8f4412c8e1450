import { shorten } from "../../src/lib/shorten.ts";
import { type Message, messageText } from "../model/conversation.ts";

const TOOL_TEXT_LIMIT = 3000;

function entryText(message: Message): string {
  const text = messageText(message);
  if (message.role === "tool") return `[result] ${shorten(text, TOOL_TEXT_LIMIT)}`;
  if (message.role !== "assistant") return `[user] ${text}`;
  const calls = (message.tool_calls ?? []).map((call) =>
    call.type === "function"
      ? `[call] ${call.function.name} ${shorten(call.function.arguments, TOOL_TEXT_LIMIT)}`
      : "",
  );
  return [text && `[agent] ${text}`, ...calls].filter(Boolean).join("\n");
}

/** A conversation as a text, for whoever wasn't there. */
export const transcript = (messages: readonly Message[]): string => messages.map(entryText).join("\n\n");
