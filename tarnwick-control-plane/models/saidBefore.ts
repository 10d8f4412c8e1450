/** What can be left out of a conversation's earlier part, so that its question is answered. */
import type { ChatCompletionMessageParam } from "openai/resources/chat/completions";
import { fitTogether } from "../../src/lib/shorten.ts";
import type { ChatRequest } from "./modelServer.ts";

const textOf = ({ content }: ChatCompletionMessageParam): string =>
  typeof content === "string"
    ? content
    : (content ?? []).map((item) => ("text" in item ? item.text : "(an image)")).join("\n");

const withText = ({ role }: ChatCompletionMessageParam, content: string) =>
  ({ role, content }) as ChatCompletionMessageParam;

export const showsImages = ({ content }: ChatCompletionMessageParam): boolean =>
  Array.isArray(content) && content.some(({ type }) => type === "image_url");

/** For a model that can't see; null when only the question itself shows any. */
export function withoutImagesBefore(request: ChatRequest): ChatRequest | null {
  const { messages } = request;
  if (!messages.slice(0, -1).some(showsImages)) return null;
  const seen = messages.map((message, index) =>
    index < messages.length - 1 && showsImages(message) ? withText(message, textOf(message)) : message,
  );
  return { ...request, messages: seen };
}

/** Less than this isn't what makes a conversation too long. */
const LEAST_EARLIER = 1000;

/**
 * The same question with half of what was said before, which are so many messages. Only the longest texts are cut, which
 * the user's seldom are.
 */
export function withLessBefore(request: ChatRequest, count = Number.POSITIVE_INFINITY): ChatRequest | null {
  const from = request.messages.findIndex(({ role }) => role !== "system");
  const earlier = request.messages.slice(from, -1).slice(0, count);
  const texts = earlier.map(textOf);
  const length = texts.join("").length;
  const shorter = fitTogether(texts, length / 2);
  // Of very many messages, hardly anything but their number is left at some point.
  if (length < LEAST_EARLIER || shorter.join("").length > length * 0.9) return null;
  const messages = request.messages.map((message, index) => {
    const content = shorter[index - from];
    return content === undefined ? message : withText(message, content);
  });
  return { ...request, messages };
}
