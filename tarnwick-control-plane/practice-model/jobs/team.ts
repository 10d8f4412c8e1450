/*
 * Plays the members of a team that works on a task. A task is either shared out among colleagues
 * or answered with a report that repeats what was asked. Later prompts join the finished parts or
 * attach a reviewer's note to the last answer. The repeated practice label is taken out of the
 * texts that are passed on.
 */
import { CHAT_SYSTEM } from "../../agent-team/chat.ts";
import {
  CODE_SYSTEM,
  COMBINE_SYSTEM,
  REVISE_SYSTEM,
  readPrompt,
  TASK_SYSTEM,
} from "../../agent-team/tasks/brief.ts";
import type { QuotedText } from "../../models/quotedData.ts";
import { type Instruction, parseInstructions } from "../instructions.ts";
import type { ModuleJob } from "./modules.ts";

/**
 * The global flag is what matchAll demands. It works on a copy of the pattern, so no position is
 * left over between calls.
 */
const ITEM = /^\s*(?:[-*•]|\d+[.)])\s+(.+)$/gm;
/** What a text asks for, point by point: the items of its list, else its sentences. */
function pointsOf(text: string): string[] {
  const items = [...text.matchAll(ITEM)].map(([, item = ""]) => item);
  const points = items.length > 0 ? items : text.split(/(?<=[.!?])\s+|\n+/);
  return points.map((point) => point.trim()).filter(Boolean);
}

/** Each answer carries the label by itself; once is enough. */
const withoutLabels = (text: string) => text.replace(/\n+\*Made by the practice model[^*]*\*/g, "").trim();
const quote = ({ title, text }: QuotedText) => `**${title}:** ${text.slice(0, 500)}`;

const isChange = ({ do: kind }: Instruction) => ["create", "replace", "append"].includes(kind);

function findCodeChange(prompt: string): object {
  // The first repository in the list is taken, without the two characters of its bullet.
  const [task = "", list = ""] = prompt.split("\n\nRepositories:\n");
  const [repository] = list.split("\n").map((line) => line.slice(2));
  // An empty object says that the task holds no instruction that writes to a file.
  return parseInstructions(task).some(isChange) ? { repository, instructions: task } : {};
}

function doTask(prompt: string, data: QuotedText[]): string | object {
  const { brief, colleagues } = readPrompt(prompt);
  // What stands in brackets says how to answer.
  const [title = "", ...rest] = brief.split("\n\n").filter((part) => !/^\(.*\)$/s.test(part));
  // The first remaining paragraph is the title, so only those after it yield points.
  const points = pointsOf(rest.join("\n\n"));
  // Sharing out needs a colleague and at least two points. The points go round in turn: with two
  // colleagues and three points, the first gets points one and three.
  if (colleagues.length > 0 && points.length > 1) {
    const parts = points.slice(0, 8).map((point, index) => ({
      to: colleagues[index % colleagues.length],
      title: point.slice(0, 200),
      instructions: point,
    }));
    return { parts };
  }
  // Without points the third entry is false, and the filter drops it.
  return [
    `## ${title}`,
    "No model is connected yet, so nobody could do this.",
    points.length > 0 && `This was asked for:\n\n${points.map((point) => `- ${point}`).join("\n")}`,
    ...data.map(quote),
  ]
    .filter(Boolean)
    .join("\n\n");
}

/** What the members of a team do. It shows the way of a task, and invents nothing. */
export const teamJobs: readonly ModuleJob[] = [
  [CODE_SYSTEM, ({ prompt }) => findCodeChange(prompt)],
  [TASK_SYSTEM, ({ prompt, data }) => doTask(prompt, data)],
  [
    COMBINE_SYSTEM,
    ({ data }) => data.map(({ title, text }) => `# ${title}\n\n${withoutLabels(text)}`).join("\n\n"),
  ],
  [
    REVISE_SYSTEM,
    ({ prompt, data }) => {
      // Takes what follows the last marker. Without a marker the whole prompt is the note.
      const note = prompt.split("The reviewer's note:\n").at(-1) ?? "";
      return `${withoutLabels(data.at(-1)?.text ?? "")}\n\n**Still to do, says the reviewer:** ${note}`;
    },
  ],
  [
    CHAT_SYSTEM,
    () =>
      "I can't talk with you before a model is connected: Help › Documentation says how. You can hand me a task all the same, and see how work goes through the team.",
  ],
];
