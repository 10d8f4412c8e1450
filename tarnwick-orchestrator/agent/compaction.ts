import { type Message, messageText, messageTokens, userMessage } from "../model/conversation.ts";
import { shorten } from "./tool.ts";

const INSTRUCTIONS = `The conversation between a user and a software agent below is about to be shortened. Write what the agent needs to go on without it: every request and wish of the user that still holds, decisions with their reasons, what was changed in which files, what was proven and how, what failed and why, and the exact next step. Name files, commands and identifiers literally. Write only that.`;

/** Share of the window that the latest messages may keep. */
const KEPT_SHARE = 0.25;
const TOOL_TEXT_LIMIT = 3000;

/** The first message that is kept. Results of tools must stay with the calls that caused them. */
function findCut(messages: readonly Message[], budget: number): number {
  let kept = 0;
  let cut = messages.length;
  for (let index = messages.length - 1; index > 0; index--) {
    const message = messages[index] as Message;
    kept += messageTokens(message);
    if (kept > budget) break;
    if (message.role !== "tool") cut = index;
  }
  return cut;
}

function transcriptEntry(message: Message): string {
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

/**
 * The conversation with its older part replaced by a summary. `messages` come without the system message;
 * `summarise` asks the model.
 */
export async function compactConversation(
  messages: readonly Message[],
  window: number,
  summarise: (prompt: string) => Promise<string>,
): Promise<Message[]> {
  const cut = findCut(messages, window * KEPT_SHARE);
  const older = messages.slice(0, cut);
  // Four characters a token, and room for the instructions and the answer.
  const limit = window * 4 * 0.6;
  const transcript = older.map(transcriptEntry).join("\n\n");
  const shown =
    transcript.length > limit
      ? `${transcript.slice(0, limit / 4)}\n…\n${transcript.slice(-limit * 0.75)}`
      : transcript;
  const summary = await summarise(`${INSTRUCTIONS}\n\n<conversation>\n${shown}\n</conversation>`);
  const opening = userMessage(
    `The earlier part of this conversation was shortened to this summary. Go on from it.\n\n${summary}`,
  );
  return [opening, ...messages.slice(cut)];
}
