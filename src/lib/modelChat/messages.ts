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

/** Turns a call's id into the one form that every server takes, nine letters and figures: the same for the same id. */
function commonCallId(id: string): string {
  let [first, second] = [5381, 52711];
  for (let at = 0; at < id.length; at++) {
    first = (first * 33) ^ id.charCodeAt(at);
    second = (second * 33) ^ id.charCodeAt(at);
  }
  return ((first >>> 0).toString(36) + (second >>> 0).toString(36)).padEnd(9, "0").slice(-9);
}

/**
 * Each model gets back what its own server added: names of calls, signatures, what it thought. To others that means
 * nothing, and some refuse it.
 */
export function messagesFor(model: string, messages: readonly unknown[]): ChatMessage[] {
  const renamed = new Map<unknown, unknown>();
  const used = new Set<unknown>();
  return (messages as ChatMessage[]).map(({ answered_by, ...message }) => {
    const { tool_call_id } = message;
    if (tool_call_id !== undefined)
      return { ...message, tool_call_id: renamed.get(tool_call_id) ?? tool_call_id };
    const isOwn = answered_by === undefined || answered_by === model;
    const known = isOwn ? message : plainMessage(message);
    const tool_calls = known.tool_calls?.map((call) => {
      const name = isOwn ? call.id : commonCallId(String(call.id));
      // Some servers begin anew with each answer, others refuse a name that they have seen.
      const id = used.has(name) ? commonCallId(`${call.id} ${used.size}`) : name;
      used.add(id);
      renamed.set(call.id, id);
      return { ...call, id };
    });
    return { ...known, ...(tool_calls && { tool_calls }) };
  });
}
