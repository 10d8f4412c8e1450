/** What an agent does, as steps of its run. */
import { WORKING } from "../../src/lib/agentWords.ts";
import type { SessionEvent } from "../../src/lib/sessionEvents.ts";
import type { RunDesk } from "./desk.ts";

const MOST_SHOWN = 20_000;
const LONGEST_ERROR = 1000;
/** With the pages that it may hold. */
const LONGEST_ANSWER = 1_000_000;

export interface Outcome {
  isDone: boolean;
  /** The agent's last words, or why it failed. */
  text: string;
}

/** A call has its result before the next one begins: steps don't say which result belongs to which call. */
export function createStepTeller({ tell, hide }: Pick<RunDesk, "tell" | "hide">): {
  take(event: SessionEvent): void;
  outcome(): Outcome | null;
} {
  // Of a credential that is cut in two, nobody would know the first half.
  const cut = (text: string, most: number) => (text.length > most ? hide(text).slice(0, most) : text);
  const shorten = (text: string, most = MOST_SHOWN) => (text.length > most ? `${cut(text, most)}\n…` : text);
  let said = "";
  let thought = "";
  let plan = "";
  let outcome: Outcome | null = null;
  const calls: { tool: string; args: Record<string, unknown> }[] = [];
  const flush = () => {
    if (thought.trim()) tell("thinking", {}, shorten(thought.trim()));
    if (said.trim()) tell("message", {}, shorten(said.trim(), LONGEST_ANSWER));
    thought = "";
    said = "";
  };
  const take = (event: SessionEvent) => {
    if (event.type === "token") said += event.text;
    else if (event.type === "round_summary" && event.retracted) said = "";
    else if (event.type === "thinking") thought += event.text;
    else if (event.type === "agent_completed" && event.agent_id === "main") {
      // The last words stand in the outcome.
      said = "";
      flush();
      outcome = { isDone: true, text: shorten(event.summary, LONGEST_ANSWER) };
    } else if (event.type === "agent_failed") {
      flush();
      outcome = { isDone: false, text: shorten(event.error) };
    } else if (event.type === "tool_call") {
      flush();
      calls.push(event);
      if (calls.length === 1) tellCall(event);
    } else if (event.type === "tool_result") {
      const { ok, output } = event;
      // Whoever follows a run gets all of its steps again and again; what went well is said by the agent.
      tell("tool_result", { ok, ...(!ok && { error: cut(output, LONGEST_ERROR) }) });
      calls.shift();
      if (calls[0]) tellCall(calls[0]);
    } else if (event.type === "diff") tell("diff", { path: event.path, unified: event.unified });
    else if (event.type === "todos") {
      const steps = event.items.map(({ title }) => title);
      if (steps.join("\n") !== plan) tell("plan", { steps });
      plan = steps.join("\n");
    } else if (event.type === "status" && event.label !== WORKING) {
      flush();
      tell("waiting", {}, event.label);
    }
  };
  const tellCall = ({ tool, args }: (typeof calls)[number]) => {
    const { content: _long, old_text: _old, new_text: _new, ...shown } = args;
    const subject = shown.path ?? shown.command ?? shown.query;
    // For the plain log; the thread reads the call itself.
    const line = typeof subject === "string" ? `${tool} ${subject}` : tool;
    tell("tool_call", { call: { name: tool, arguments: shown }, tool: line });
  };
  return { take, outcome: () => outcome };
}
