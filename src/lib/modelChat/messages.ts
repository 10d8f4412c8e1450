import type { Members } from "./members.ts";

export interface ChatMessage extends Members {
  role?: unknown;
  content?: unknown;
  tool_calls?: Members[];
  /** The model whose server added members of its own. It stays within the application. */
  answered_by?: string;
}

const pick = (record: Members, names: readonly string[]): Members =>
  Object.fromEntries(names.filter((name) => record[name] !== undefined).map((name) => [name, record[name]]));

/** A message with nothing but what every server knows. */
export function plainMessage(message: ChatMessage): ChatMessage {
  const calls = message.tool_calls?.map((call) => ({
    ...pick(call, ["id", "type"]),
    function: pick((call.function ?? {}) as Members, ["name", "arguments"]),
  }));
  return {
    ...pick(message, ["role", "content", "name", "tool_call_id", "refusal"]),
    ...(calls && { tool_calls: calls }),
  };
}

/** Each model gets back what its own server added: signatures, what it thought. To others that means nothing. */
export const messagesFor = (model: string, messages: readonly unknown[]): ChatMessage[] =>
  (messages as ChatMessage[]).map(({ answered_by, ...message }) =>
    answered_by === undefined || answered_by === model ? message : plainMessage(message),
  );
