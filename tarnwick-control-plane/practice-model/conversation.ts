import type { ChatCompletionMessageParam } from "openai/resources/chat/completions";
import {
  CHANGES_TAG,
  INTERRUPTED,
  MORE_FOLLOWS,
  NOT_BEGUN,
  RAN_IN_PART,
  TAKEN_OVER,
} from "../../src/lib/agentWords.ts";

/** What happened in the present turn, in order: what the user said and what the tools answered. */
export type TurnEvent = { user: string } | { result: string };

export interface Conversation {
  system: string;
  /** What an agent is to do in this turn; for others the same as `system`. */
  part: string;
  /** The last thing the user said. */
  prompt: string;
  firstPrompt: string;
  turn: TurnEvent[];
  /** No earlier turn was answered. */
  isFirstTurn: boolean;
  /** Answers given before, for jobs that go step by step. */
  answers: number;
  images: { url: string }[];
}

export function textOf(message: ChatCompletionMessageParam): string {
  const { content } = message;
  if (typeof content === "string") return content;
  if (!content) return "";
  return content.map((part) => ("text" in part ? part.text : "")).join("\n");
}

const isFinalAnswer = (message: ChatCompletionMessageParam) =>
  message.role === "assistant" && !message.tool_calls?.length && textOf(message) !== MORE_FOLLOWS;

const CHANGES = new RegExp(`<${CHANGES_TAG}>[\\s\\S]*?</${CHANGES_TAG}>`, "g");

/**
 * An agent whose service ended while it waited for an answer gets that as its next message, with the question in front:
 * "Tea or coffee? Tea". Then the work goes on as if the answer had come in time.
 */
function withLateAnswer(
  messages: readonly ChatCompletionMessageParam[],
): readonly ChatCompletionMessageParam[] {
  const at = messages.findLastIndex(
    (message) => message.role === "assistant" && textOf(message).includes(INTERRUPTED),
  );
  const [result, prompt] = [messages[at - 1], messages[at + 1]];
  if (result?.role !== "tool" || prompt?.role !== "user") return messages;
  const calls = messages.flatMap((message) => (message.role === "assistant" && message.tool_calls) || []);
  const call = calls.find(({ id }) => id === result.tool_call_id);
  const given = call?.type === "function" ? call.function.arguments : "";
  const question = /"question"\s*:\s*("(?:[^"\\]|\\.)*")/.exec(given)?.[1];
  const text = textOf(prompt);
  const asked = question && (JSON.parse(question) as string);
  if (!asked || !text.includes(asked)) return messages;
  const answer = text.slice(text.lastIndexOf(asked) + asked.length).trim();
  return [
    ...messages.slice(0, at - 1),
    { ...result, content: `${asked}\n→ ${answer}` },
    ...messages.slice(at + 2),
  ];
}

/** Work that is taken up again goes on as if nothing had come in between; what was cut off is called anew. */
const withoutCuts = (messages: readonly ChatCompletionMessageParam[]): ChatCompletionMessageParam[] =>
  messages.filter((message, index) => {
    const text = textOf(message);
    if (message.role === "user") return !text.includes(TAKEN_OVER);
    const next = messages.slice(index).find(({ role }) => role === "user");
    if (!next || !textOf(next).includes(TAKEN_OVER)) return true;
    return message.role === "tool" ? ![NOT_BEGUN, RAN_IN_PART].includes(text) : !text.includes(INTERRUPTED);
  });

export function readConversation(given: readonly ChatCompletionMessageParam[]): Conversation {
  const messages = withLateAnswer(withoutCuts(given));
  const lastAnswer = messages.findLastIndex(isFinalAnswer);
  const turn = messages.slice(lastAnswer + 1).flatMap((message): TurnEvent[] => {
    if (message.role === "user") return [{ user: textOf(message) }];
    if (message.role === "tool") return [{ result: textOf(message) }];
    return [];
  });
  const system = messages.filter(({ role }) => role === "system" || role === "developer").map(textOf);
  const said = messages.filter(({ role }) => role === "user");
  const changes = said.flatMap((message) => textOf(message).match(CHANGES) ?? []);
  const parts = [...system, ...changes].filter((text) => /^Your part$/m.test(text));
  const prompt = said.at(-1);
  const content = prompt && Array.isArray(prompt.content) ? prompt.content : [];
  return {
    system: system.join("\n\n"),
    part: parts.at(-1) ?? system.join("\n\n"),
    prompt: prompt ? textOf(prompt) : "",
    firstPrompt: said[0] ? textOf(said[0]) : "",
    turn,
    isFirstTurn: lastAnswer < 0,
    answers: messages.filter(({ role }) => role === "assistant").length,
    images: content.flatMap((part) => (part.type === "image_url" ? [part.image_url] : [])),
  };
}
