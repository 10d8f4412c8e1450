import type { ChatCompletionMessageParam } from "openai/resources/chat/completions";
import { fitTogether } from "../../src/lib/shorten.ts";
import type { ChatRequest } from "./modelServer.ts";

/** Less than this isn't what makes a conversation too long. */
const LEAST_EARLIER = 1000;

/**
 * The same question with half of what was said before, which are so many messages. Only the longest texts are cut, which
 * the user's seldom are.
 */
export function withLessBefore(request: ChatRequest, count = Number.POSITIVE_INFINITY): ChatRequest | null {
  const from = request.messages.findIndex(({ role }) => role !== "system");
  const earlier = request.messages.slice(from, -1).slice(0, count);
  const texts = earlier.map(({ content }) =>
    typeof content === "string"
      ? content
      : (content ?? []).map((item) => ("text" in item ? item.text : "(an image)")).join("\n"),
  );
  const length = texts.join("").length;
  const shorter = fitTogether(texts, length / 2);
  // Of very many messages, hardly anything but their number is left at some point.
  if (length < LEAST_EARLIER || shorter.join("").length > length * 0.9) return null;
  const messages = request.messages.map((message, index) => {
    const content = shorter[index - from];
    return content === undefined ? message : ({ role: message.role, content } as ChatCompletionMessageParam);
  });
  return { ...request, messages };
}
