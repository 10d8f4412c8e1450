import { ABOUT, helpFor } from "./about.ts";
import type { Conversation, TurnEvent } from "./conversation.ts";
import { parseInstructions } from "./instructions.ts";
import type { ReplyPart } from "./reply.ts";
import { perform, StepFailure } from "./steps.ts";
import type { Tool } from "./toolbox.ts";

/**
 * Follows the instructions of the present turn.
 *
 * It keeps nothing between requests: the steps run again from the turn's beginning, fed with the tool results that
 * the request brings along, until one needs a result that isn't there yet. That call is the reply.
 */
export function followInstructions(conversation: Conversation, tools: readonly Tool[]): ReplyPart[] {
  const { turn, isFirstTurn, system, part, prompt } = conversation;
  const events = [...turn];
  const queue = takeInstructions(events);
  // Who may only propose gets the instructions as a plan.
  if (PROPOSES.test(part)) queue.splice(0, queue.length, { do: "plan", goal: ownWords(prompt).trim() });
  if (queue.length === 0 && REVIEWS.test(part)) queue.push({ do: "review" });
  const isUnderstood = queue.length > 0;
  const summary: string[] = [];
  let reply: ReplyPart[] = [];
  for (let next = queue.shift(); next; next = queue.shift()) {
    const step = perform(next, tools);
    try {
      let state = step.next();
      while (!state.done) {
        // What comes before a pause is said before it.
        if ("waitMs" in state.value && summary.length)
          reply.push({ text: `${summary.splice(0).join("\n\n")}\n\n` });
        reply.push(state.value);
        if (!("call" in state.value)) {
          state = step.next("");
          continue;
        }
        const event = events.shift();
        if (!event || !("result" in event)) return reply;
        // What was said up to here went out with an earlier reply.
        reply = [];
        queue.push(...takeInstructions(events));
        state = step.next(event.result);
      }
      if (state.value) summary.push(state.value);
    } catch (error) {
      if (!(error instanceof StepFailure)) throw error;
      const left = queue.length ? `\n\nI stopped there and left out ${queue.length} more.` : "";
      summary.push(error.message + left);
      break;
    }
  }
  // Whoever wishes for something wants to know first who could do it.
  if (!isUnderstood) summary.push(ABOUT, helpFor(tools.length > 0) + describeContext(system));
  else if (summary.length === 0) summary.push("Done.");
  if (isFirstTurn && isUnderstood) summary.push(ABOUT);
  const last = reply.at(-1);
  const gap = last && "text" in last && !last.text.endsWith("\n") ? "\n\n" : "";
  return [...reply, { text: gap + summary.join("\n\n") }];
}

const PROPOSES = /Answer with a plan in Markdown/;
const REVIEWS = /^Judge the change/m;

/** What the user said next, also while a step was under way. */
function takeInstructions(events: TurnEvent[]) {
  const said: string[] = [];
  while (events[0] && "user" in events[0]) said.push((events.shift() as { user: string }).user);
  return said.flatMap((text) => parseInstructions(ownWords(text)));
}

/** The user's words without what the application puts around them, and without those of others. */
function ownWords(text: string): string {
  // What a thread did before is told again when it goes on with a new session; it isn't to be done again.
  const now = /\nNew request to address now:\n([\s\S]*)$/.exec(text)?.[1] ?? text;
  const task = /\n## Task\n([\s\S]*)$/.exec(now)?.[1] ?? /\nQuestion: ([\s\S]*)$/.exec(now)?.[1] ?? now;
  return task
    .replace(
      /\n\s*(?:You are one of \d+ agents building this plan|Report of the agent before you:)[\s\S]*$/,
      "",
    )
    .replace(/<(plan|data|[a-z]+_[a-z_]+)\b[^>]*>[\s\S]*?<\/\1>/g, "");
}

/** Shows that the files and rules sent with a question arrived. */
function describeContext(system: string): string {
  const headers = [...system.matchAll(/^<context>\n\/\/ (.+)$/gm)].map(([, header]) => `- ${header}`);
  return headers.length ? `\n\nWith your message I was given:\n\n${headers.join("\n")}` : "";
}
