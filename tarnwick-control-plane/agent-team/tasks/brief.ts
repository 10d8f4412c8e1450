/** What an agent is told for a task, and how it answers that others are to do parts of it. */
import { z } from "zod";
import { jsonInText } from "../../../src/lib/modelText.ts";
import type { Question } from "../../models/ask.ts";
import type { QuotedText } from "../../models/quotedData.ts";
import type { Agent } from "../agents.ts";
import { findRole } from "../roles/index.ts";
import type { Task } from "./tasks.ts";

const RULES = `Your answer is the piece of work itself, complete and ready to use, in Markdown and in the language of the task. Write nothing about yourself or about how you work.
You can read and write texts, nothing else: you send nothing, look nothing up, run no programs and change no files. Never claim that you did. When the task needs such a step, prepare all you can and say in one line at the end what a person has to do.
Invent no facts, figures, names or sources. Put what you don't know in brackets, such as [date of the launch], and list at the end the questions that matter.`;

const FROM_WORKSPACE = `Passages from the workspace in the data were found by a search: use what belongs to the task, and leave out the rest.`;

/** How each question to the model begins, so that the practice model knows it. */
export const TASK_SYSTEM = `You work in a team and do the task that somebody of your workspace hands you.\n${RULES}\n${FROM_WORKSPACE}`;
export const COMBINE_SYSTEM = `You lead a team. Colleagues did parts of your task; their work is in the data. Make one piece of work of it: check the parts against the task, mend contradictions and gaps, and leave out repetitions. Where a part is missing, do it yourself.\n${RULES}`;
export const REVISE_SYSTEM = `A reviewer wants changes to your work, which is in the data. Answer with the whole new version. Change what the reviewer asks for and keep the rest.\n${RULES}`;

/** Who an agent is. It stands behind the rules of each question. */
export function aboutAgent({ name, role_slug, instructions }: Agent): string {
  const role = findRole(role_slug);
  const lines = [
    `Your name is ${name}.${role ? ` You are the ${role.name} of the team.` : ""}`,
    role?.instructions,
    instructions.trim() && `What to know about the business:\n${instructions.trim()}`,
  ];
  return lines.filter(Boolean).join("\n\n");
}

const HANDOVER = `You may leave parts of this task to the colleagues below, when the parts are clearly theirs and worth a task of their own. Then answer with one JSON object and nothing else: {"parts": [{"to": "name", "title": "…", "instructions": "…"}]}. They see only what you write there. You get their results and combine them. For everything else, do the task yourself.`;

export const CODE_SYSTEM = `Somebody hands a task to a member of your team, who may have code changed in the repositories below: an agent works there and opens a pull request. Say whether the task itself asks for a change of code, and if so, where, and what that agent is to do. Leave both empty when it asks for a text, an answer or anything else.`;

export function questionFor(
  task: Task,
  agent: Agent,
  colleagues: readonly Agent[],
  /** What the parts of others came to, or what the workspace knows. */
  sources: readonly QuotedText[],
): Pick<Question, "system" | "prompt" | "data"> {
  const about = aboutAgent(agent);
  const { data, result, review_note } = task;
  const brief = review_note ? `${task.brief}\n\nThe reviewer's note:\n${review_note}` : task.brief;
  if (result !== null) {
    return {
      system: `${REVISE_SYSTEM}\n\n${about}`,
      prompt: brief,
      data: [...data, { title: "Your work so far", text: result }],
    };
  }
  if (task.phase === "synthesis") {
    return { system: `${COMBINE_SYSTEM}\n\n${about}`, prompt: brief, data: [...data, ...sources] };
  }
  const team = colleagues.map(
    ({ name, role_slug }) => `- ${name}: ${findRole(role_slug)?.description ?? ""}`,
  );
  return {
    system: `${TASK_SYSTEM}\n\n${about}`,
    prompt: team.length > 0 ? `${brief}\n\n${HANDOVER}\n${team.join("\n")}` : brief,
    data: [...data, ...sources],
  };
}

/** Takes a prompt apart again: the task, and the names of those who may do parts of it. */
export function readPrompt(prompt: string): { brief: string; colleagues: string[] } {
  const [brief = "", team = ""] = prompt.split(`\n\n${HANDOVER}\n`);
  return { brief, colleagues: [...team.matchAll(/^- (.*?): /gm)].map(([, name = ""]) => name) };
}

const MOST_PARTS = 8;
const handover = z.object({
  parts: z
    .array(z.object({ to: z.string(), title: z.string().min(1), instructions: z.string().min(1) }))
    .min(1)
    .max(MOST_PARTS),
});

export interface Part {
  agent: Agent;
  title: string;
  instructions: string;
}

/** An answer that leaves work to others isn't meant for people. */
export const isForOthers = (answer: string): boolean =>
  /^\s*(?:```(?:json)?\s*)?\{\s*"parts"\s*:/.test(answer);

/** Null when the answer can't be followed: a broken object, or a colleague whom nobody knows. */
export function readParts(answer: string, colleagues: readonly Agent[]): Part[] | null {
  try {
    const { parts } = handover.parse(jsonInText(answer));
    return parts.map(({ to, title, instructions }) => {
      const agent = colleagues.find(({ name }) => name.toLowerCase() === to.trim().toLowerCase());
      if (!agent) throw new Error(`${to} is no colleague.`);
      return { agent, title: title.slice(0, 200), instructions };
    });
  } catch {
    return null;
  }
}
