import { fitTogether, shorten } from "../../src/lib/shorten.ts";
import { type Message, messageText } from "../model/conversation.ts";
import type { Cut } from "./longTexts.ts";

const TOOL_TEXT_LIMIT = 3000;

function entryText(message: Message, cut: Cut): string {
  const text = messageText(message);
  if (message.role === "tool") return `[result] ${cut(text, TOOL_TEXT_LIMIT)}`;
  if (message.role !== "assistant") return `[user] ${text}`;
  const calls = (message.tool_calls ?? []).map((call) =>
    call.type === "function"
      ? `[call] ${call.function.name} ${cut(call.function.arguments, TOOL_TEXT_LIMIT)}`
      : "",
  );
  return [text && `[agent] ${text}`, ...calls].filter(Boolean).join("\n");
}

/** Share of a shortened text that is for the latest steps: whoever goes on begins there. */
const LATEST_SHARE = 0.6;

/**
 * A conversation as a text, for whoever wasn't there. In fewer characters the latest part stays as it is, and of what
 * was before only the longest texts are cut: each step is told.
 */
export function transcript(
  messages: readonly Message[],
  characters = Number.POSITIVE_INFINITY,
  cut: Cut = shorten,
): string {
  const parts = messages.map((message) => entryText(message, cut));
  let [from, room] = [parts.length, characters * LATEST_SHARE];
  for (; from > 0; from--) {
    room -= (parts[from - 1] ?? "").length;
    if (room < 0) break;
  }
  const latest = parts.slice(from);
  const earlier = fitTogether(parts.slice(0, from), characters - latest.join("").length);
  return [...earlier, ...latest].join("\n\n");
}
