/** What can be left out of a conversation's earlier part, so that its question is answered. */
import { fitTogether } from "../shorten.ts";

interface Message {
  role: string;
  content?: unknown;
}
export interface Conversation {
  messages: Message[];
}

const partsOf = ({ content }: Message): { type?: string; text?: string }[] =>
  Array.isArray(content) ? content : [];

const textOf = (message: Message): string =>
  typeof message.content === "string"
    ? message.content
    : partsOf(message)
        .map(({ text }) => text ?? "(an image)")
        .join("\n");

const withMessages = <Request extends Conversation>(request: Request, messages: Message[]): Request => ({
  ...request,
  messages,
});

export const showsImages = (message: Message): boolean =>
  partsOf(message).some(({ type }) => type === "image_url");

/** For a model that can't see; null when only the question itself shows any. */
export function withoutImagesBefore<Request extends Conversation>(request: Request): Request | null {
  const { messages } = request;
  if (!messages.slice(0, -1).some(showsImages)) return null;
  const seen = messages.map((message, index) =>
    index < messages.length - 1 && showsImages(message)
      ? { role: message.role, content: textOf(message) }
      : message,
  );
  return withMessages(request, seen);
}

/** Less than this isn't what makes a conversation too long. */
const LEAST_EARLIER = 1000;

/** For texts that the application has added to a question: half of them, then a quarter, and null in the end. */
export function halving(texts: readonly string[]): () => string[] | null {
  let length = texts.join("").length;
  return () => {
    if (length < LEAST_EARLIER) return null;
    length = Math.floor(length / 2);
    return fitTogether(texts, length);
  };
}

/**
 * The question with half of what was said before, which are so many messages. Only the longest texts are cut, which
 * the user's seldom are.
 */
export function withLessBefore<Request extends Conversation>(
  request: Request,
  count = Number.POSITIVE_INFINITY,
): Request | null {
  const from = request.messages.findIndex(({ role }) => role !== "system");
  const earlier = request.messages.slice(from, -1).slice(0, count);
  const texts = earlier.map(textOf);
  const length = texts.join("").length;
  const shorter = fitTogether(texts, length / 2);
  // Of very many messages, hardly anything but their number is left at some point.
  if (length < LEAST_EARLIER || shorter.join("").length > length * 0.9) return null;
  const messages = request.messages.map((message, index) => {
    const content = shorter[index - from];
    return content === undefined ? message : { role: message.role, content };
  });
  return withMessages(request, messages);
}
