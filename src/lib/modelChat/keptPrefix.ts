/** Most servers keep what they have read for the next request. Those of some models do so only up to a mark. */
import type { Members } from "./members.ts";
import type { ChatMessage } from "./messages.ts";

const ON_REQUEST = /claude/i;
const MARK = { cache_control: { type: "ephemeral" } };

function marked(message: ChatMessage): ChatMessage {
  const { content } = message;
  const parts = typeof content === "string" ? [{ type: "text", text: content }] : (content as Members[]);
  const last = parts?.at(-1);
  // A blank text can't bear one.
  if (!last || (last.type === "text" && !String(last.text).trim())) return message;
  return { ...message, content: parts.with(-1, { ...last, ...MARK }) };
}

interface AgentRequest {
  model: string;
  messages: ChatMessage[];
  tools?: unknown;
}

/** For agents, who send the same again with each step: marks the instructions, and the conversation so far. */
export function withKeptPrefix<Request extends AgentRequest>(body: Request): Request {
  const { model, tools, messages } = body;
  if (!tools || !ON_REQUEST.test(model)) return body;
  const ends = [messages.findLast(({ role }) => role === "system"), messages.at(-1)];
  return {
    ...body,
    messages: messages.map((message) => (ends.includes(message) ? marked(message) : message)),
  };
}

export const withoutMarks = (message: ChatMessage): ChatMessage => {
  const { content } = message;
  if (!Array.isArray(content) || !content.some((part: Members) => part.cache_control)) return message;
  const parts = content.map(({ cache_control: _, ...part }: Members) => part);
  return { ...message, content: parts.length === 1 && parts[0]?.type === "text" ? parts[0].text : parts };
};
