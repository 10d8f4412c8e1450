import type { Instruction } from "./instructions.ts";
import type { ReplyPart } from "./reply.ts";
import { type Facts, fillArguments, findTool, type Tool, type ToolUse } from "./toolbox.ts";

/** A step that can't go on; the steps behind it aren't tried. */
export class StepFailure extends Error {}

/**
 * One instruction as a program: it yields what to say or call, gets back what the tool answered, and ends with a
 * line for the summary. It must do the same when run again with the same answers.
 */
export type Step = Generator<ReplyPart, string, string>;

export function* perform(instruction: Instruction, tools: readonly Tool[]): Step {
  switch (instruction.do) {
    case "create": {
      yield { text: `Creating \`${instruction.path}\`.` };
      yield* use(tools, "write", { path: instruction.path, content: instruction.content });
      return `Created \`${instruction.path}\`.`;
    }
    case "replace": {
      const { path, from, to } = instruction;
      yield { text: `Editing \`${path}\`.` };
      yield* use(tools, "read", { path });
      yield* use(tools, "edit", { path, from, to });
      return `Replaced “${from}” with “${to}” in \`${path}\`.`;
    }
    case "append": {
      const { path, text } = instruction;
      yield { text: `Adding to \`${path}\`.` };
      const present = withoutLineNumbers(yield* use(tools, "read", { path }));
      const gap = present && !present.endsWith("\n") ? "\n" : "";
      yield* use(tools, "write", { path, content: `${present}${gap}${text}\n` });
      return `Added a line to \`${path}\`.`;
    }
    case "read": {
      const content = yield* use(tools, "read", { path: instruction.path });
      return `\`${instruction.path}\` holds:\n\n${fenced(content, instruction.path.split(".").pop())}`;
    }
    case "list": {
      const listing = yield* use(tools, "list", { path: instruction.path });
      return `The files:\n\n${fenced(listing)}`;
    }
    case "search": {
      const hits = yield* use(tools, "search", { pattern: instruction.pattern, path: instruction.path });
      return `Found for “${instruction.pattern}”:\n\n${fenced(hits)}`;
    }
    case "run": {
      yield { text: `Running \`${instruction.command}\`.` };
      const output = yield* use(tools, "run", { command: instruction.command, description: "As asked" });
      return `\`${instruction.command}\` ran without an error.\n\n${fenced(output)}`;
    }
    case "ask": {
      const options = instruction.options.map((label) => ({ label }));
      const answer = yield* use(tools, "ask", { question: instruction.question, options });
      return `You answered: ${answer}`;
    }
    case "remember": {
      yield* use(tools, "remember", { content: instruction.text });
      return `I'll remember: ${instruction.text}`;
    }
    case "plan": {
      const steps = planSteps(instruction.goal);
      if (findTool(tools, "todos")) {
        const items = steps.map((title) => ({ title, status: "pending" }));
        yield* use(tools, "todos", { items });
      }
      return `## Plan\n\n${steps.map((step, index) => `${index + 1}. ${step}`).join("\n")}`;
    }
    case "call": {
      const tool = tools.find(({ name }) => name === instruction.tool);
      if (!tool) throw new StepFailure(`There is no tool \`${instruction.tool}\` here.`);
      const answer = yield { call: { name: tool.name, arguments: instruction.arguments } };
      return `\`${tool.name}\` answered:\n\n${fenced(answer)}`;
    }
    case "think":
      yield { thinking: instruction.text };
      return "";
    case "wait":
      yield { waitMs: instruction.seconds * 1000 };
      return `Waited ${instruction.seconds} s.`;
    case "say":
      return instruction.text;
    case "fail":
      throw new StepFailure("I failed, as you told me to.");
  }
}

function* use(tools: readonly Tool[], kind: ToolUse, facts: Facts): Generator<ReplyPart, string, string> {
  const tool = findTool(tools, kind);
  if (!tool) throw new StepFailure(`I have no tool here to ${kind}.`);
  const result = yield { call: { name: tool.name, arguments: fillArguments(tool.schema, facts) } };
  if (isFailure(result)) throw new StepFailure(`\`${tool.name}\` failed:\n\n${fenced(result)}`);
  return result;
}

export const isFailure = (result: string): boolean =>
  /^(?:error|failed|denied|skipped|refused|not allowed|the user (?:skipped|declined|refused))\b/i.test(
    result.trim(),
  ) ||
  /\bexit(?:ed)?(?: with)?(?: code| status)?[:= ]+[1-9]\d*\b/i.test(result.slice(0, 200)) ||
  /\bexit(?:ed)?(?: with)?(?: code| status)?[:= ]+[1-9]\d*\b/i.test(result.slice(-200));

/** Tools like to number the lines that they show. */
export function withoutLineNumbers(text: string): string {
  const lines = text.split("\n");
  const number = /^\s*\d+(?:\t|→|\||: )/;
  const numbered = lines.filter((line) => line !== "").every((line) => number.test(line));
  return numbered ? lines.map((line) => line.replace(number, "")).join("\n") : text;
}

const LONGEST_QUOTE = 4000;

function fenced(text: string, language = ""): string {
  const shown = text.length > LONGEST_QUOTE ? `${text.slice(0, LONGEST_QUOTE)}\n…` : text;
  return shown.trim()
    ? `\`\`\`${/^\w+$/.test(language) ? language : ""}\n${shown.trimEnd()}\n\`\`\``
    : "(nothing)";
}

function planSteps(goal: string): string[] {
  const named = goal.split(/\s*[,;\n]\s*(?:and\s+)?|\s+and\s+/).filter(Boolean);
  if (named.length > 1) return named.map((step) => step.charAt(0).toUpperCase() + step.slice(1));
  const subject = goal || "the change";
  return [
    `Read the code around ${subject}`,
    `Make the change: ${subject}`,
    "Run the tests and check the result",
  ];
}
