/*
 * Carries out single instructions as generators: each yields text or tool calls, is resumed with
 * the tool's answer, and returns the text for the summary. A tool is asked for by what it should
 * do, and the toolbox finds its name and shapes the arguments. Below that are two layers: one
 * hands back the raw answer, for steps that can recover from a failure, and the other turns a
 * failure into a StepFailure. The module keeps no changing state, so the same instruction with the
 * same answers takes the same path again.
 */
import { failure } from "../shared/errors.ts";
import type { Instruction } from "./instructions.ts";
import { codeReview } from "./jobs/changes.ts";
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
      const facts = { path: instruction.path, content: instruction.content };
      // In a plain chat, the user applies the file from the answer.
      if (tools.length === 0) return fenced(facts.content, `${languageOf(facts.path)} ${facts.path}`);
      yield { text: `Creating \`${instruction.path}\`.` };
      // The raw answer is wanted here, since a refused write gets a second chance. If the read
      // fails too, the step reports why the write failed, not the read.
      const result = yield* attempt(tools, "write", facts);
      if (isFailure(result)) {
        // A file that is there already may have to be read before it is replaced.
        if (isFailure(yield* attempt(tools, "read", facts))) throw stepFailed(result);
        // This time a failure ends the step; there is no third try.
        yield* use(tools, "write", facts);
      }
      return `Created \`${instruction.path}\`.`;
    }
    case "replace": {
      const { path, from, to } = instruction;
      yield { text: `Editing \`${path}\`.` };
      // The text is not used, but a file that can't be read stops the step before the edit. The
      // edit's replace_all reaches only a tool that declares such a parameter.
      yield* use(tools, "read", { path });
      yield* use(tools, "edit", { path, from, to, replace_all: true });
      return `Replaced “${from}” with “${to}” in \`${path}\`.`;
    }
    case "append":
      yield { text: `Adding to \`${instruction.path}\`.` };
      yield* append(tools, instruction.path, instruction.text);
      return `Added a line to \`${instruction.path}\`.`;
    case "read": {
      const content = yield* use(tools, "read", { path: instruction.path });
      return `\`${instruction.path}\` holds:\n\n${quoted(shownLines(content).join("\n"), languageOf(instruction.path))}`;
    }
    case "list": {
      const listing = yield* use(tools, "list", { path: instruction.path });
      return `The files:\n\n${quoted(listing)}`;
    }
    case "search": {
      const hits = yield* use(tools, "search", { pattern: instruction.pattern, path: instruction.path });
      // An answer without hits is not a failure, so it gets a sentence of its own instead of being
      // quoted as a result.
      if (/^(?:Nothing found|No matches)/i.test(hits))
        return `The text “${instruction.pattern}” stands in none of the files there.`;
      return `Found for “${instruction.pattern}”:\n\n${quoted(hits)}`;
    }
    case "run": {
      yield { text: `Running \`${instruction.command}\`.` };
      const output = yield* use(tools, "run", { command: instruction.command, description: "As asked" });
      return `\`${instruction.command}\` ran without an error.\n\n${quoted(output)}`;
    }
    case "ask": {
      // Wrapped as records so that both kinds of tool can be served: one that takes objects gets
      // them filled in, and one that takes plain strings gets the label.
      const options = instruction.options.map((label) => ({ label }));
      const answer = yield* use(tools, "ask", { question: instruction.question, options });
      // Takes what follows the last arrow: “Colour? → Blue” gives “Blue”. An answer without an
      // arrow is kept whole.
      return `You answered: ${answer.split("→ ").pop()}`;
    }
    case "remember":
      yield* remember(tools, instruction.text);
      return `I'll remember: ${instruction.text}`;
    case "explain":
      return yield* explainProject(tools);
    case "review":
      return codeReview(yield* use(tools, "changes", {}));
    case "plan": {
      const steps = planSteps(instruction.goal);
      // The list is an extra: without such a tool the plan is still written out. If the tool is
      // there and fails, the step fails.
      if (findTool(tools, "todos")) {
        const items = steps.map((title) => ({ title, status: "pending" }));
        yield* use(tools, "todos", { items });
      }
      return `## Plan\n\n${steps.map((step, index) => `${index + 1}. ${step}`).join("\n")}`;
    }
    case "call": {
      // The name must match exactly and the arguments go out as they were given. The answer is
      // quoted without a check, so an error from the tool appears in the summary too.
      const tool = tools.find(({ name }) => name === instruction.tool);
      if (!tool) throw new StepFailure(`There is no tool \`${instruction.tool}\` here.`);
      const answer = yield { call: { name: tool.name, arguments: instruction.arguments } };
      return `\`${tool.name}\` answered:\n\n${quoted(answer)}`;
    }
    case "think":
      // The empty text means that this step adds nothing to the summary.
      yield { thinking: instruction.text };
      return "";
    case "wait":
      yield { waitMs: instruction.seconds * 1000 };
      return "";
    case "say":
      return instruction.text;
    case "fail":
      throw failure(422, "The practice model failed, as you told it to.");
  }
}

type ToolCalls = Generator<ReplyPart, string, string>;

/**
 * The value of the yield is what the caller passes to next(), here the tool's answer. Without a
 * fitting tool the step fails before anything is called.
 */
function* attempt(tools: readonly Tool[], kind: ToolUse, facts: Facts): ToolCalls {
  const tool = findTool(tools, kind);
  if (!tool) throw new StepFailure(`I can't do that here: I was given no tool for it (${kind}).`);
  return yield { call: { name: tool.name, arguments: fillArguments(tool.schema, facts) } };
}

function* use(tools: readonly Tool[], kind: ToolUse, facts: Facts): ToolCalls {
  const result = yield* attempt(tools, kind, facts);
  if (isFailure(result)) throw stepFailed(result);
  return result;
}

function stepFailed(result: string): StepFailure {
  const reason = result.replace(/^error:\s*/i, "");
  // The rest of that answer is advice to a model.
  if (reason.startsWith("The user declined this.")) return new StepFailure("You declined that.");
  return new StepFailure(`That failed:\n\n${quoted(reason)}`);
}

const README = /^readme(?:\.\w+)?$/i;
const README_LINES = 12;

/** What its own files say, and no more. */
function* explainProject(tools: readonly Tool[]): ToolCalls {
  // Names are trimmed because a listing may indent them, and the comparisons below need the bare
  // name.
  const listing = shownLines(yield* use(tools, "list", { path: "." })).map((line) => line.trim());
  const parts: string[] = [];
  const readme = listing.find((name) => README.test(name));
  if (readme) {
    const lines = shownLines(yield* use(tools, "read", { path: readme }));
    // Pictures and badges say nothing here.
    const words = lines.filter((line) => line.trim() && !/^\s*(?:!?\[!|!\[|<)/.test(line));
    // At most twelve lines that aren't blank are taken. The quote marks put between them keep each
    // line a paragraph of its own.
    const quote = words.slice(0, README_LINES).map((line) => `> ${line}`);
    parts.push(`\`${readme}\` begins with:\n\n${quote.join("\n>\n")}`);
  }
  if (listing.includes("package.json")) {
    const text = shownLines(yield* use(tools, "read", { path: "package.json" })).join("\n");
    const scripts = scriptsIn(text);
    if (scripts.length) parts.push(`Scripts in \`package.json\`:\n\n${scripts.join("\n")}`);
  }
  parts.push(`At the top lie:\n\n${quoted(listing.join("\n"))}`);
  return parts.join("\n\n");
}

/**
 * A package.json that can't be parsed, or whose scripts are null, gives an empty list, so the
 * explanation goes on without that section.
 */
function scriptsIn(packageJson: string): string[] {
  try {
    const { scripts = {} } = JSON.parse(packageJson) as { scripts?: Record<string, string> };
    return Object.entries(scripts).map(([name, command]) => `- \`npm run ${name}\`: \`${command}\``);
  } catch {
    return [];
  }
}

/**
 * Looks at the start for the word “error” and at the very end for an exit code other than zero.
 * “exit code: 1” fails and “exit code: 0” passes, as does “Errors: 0”, because the word must end
 * there.
 */
const isFailure = (result: string) => /^error\b|\bexit(?:ed with)? code:? [1-9]\d*\s*$/i.test(result);

/** Tools number the lines that they show. */
const LINE_NUMBER = /^ *\d+(?:\t|→|\| ?)/;
const NOT_ALL_SHOWN = /^\(.*not shown\)$/;

function shownLines(text: string): string[] {
  const lines = text.split("\n").filter((line) => !NOT_ALL_SHOWN.test(line));
  // Numbers are taken off only if every remaining line has one: “1→a” and “2→b” become “a” and
  // “b”. With one plain line among them, the numbers may belong to the content and stay.
  const isNumbered = lines.every((line) => LINE_NUMBER.test(line));
  return isNumbered ? lines.map((line) => line.replace(LINE_NUMBER, "")) : lines;
}

/** Replaces the last lines by themselves and the new one: only what was read is ever written again. */
function* append(tools: readonly Tool[], path: string, text: string): ToolCalls {
  const shown = yield* attempt(tools, "read", { path });
  // With nothing to build on, the new text becomes the whole file.
  if (isFailure(shown) || /^\(.*empty\)$/.test(shown)) {
    return yield* use(tools, "write", { path, content: `${text}\n` });
  }
  // The edit below is anchored on the last lines of the file, so they must have been shown.
  if (NOT_ALL_SHOWN.test(shown.split("\n").at(-1) ?? ""))
    throw new StepFailure("The file is too long for me.");
  const lines = shownLines(shown);
  const whole = lines.join("\n");
  let from = "";
  // Takes more lines from the end until their first occurrence is the end itself, so that the edit
  // can't hit an earlier place. With the lines “a”, “}”, “b”, “}”, the last one also stands at
  // position 2, so “b” and “}” are taken together. Blank endings are not enough.
  for (let count = 1; count <= lines.length; count++) {
    from = lines.slice(-count).join("\n");
    if (from.trim() && whole.indexOf(from) === whole.length - from.length) break;
  }
  return yield* use(tools, "edit", { path, from, to: `${from}\n${text}` });
}

const NOTES_FILE = "/memories/repo/memories.md";

function* remember(tools: readonly Tool[], text: string): ToolCalls {
  // Tells two kinds of memory tool apart by their parameters: one takes a single note, the other
  // keeps files and must be given the full text.
  const takesFiles = findTool(tools, "remember")?.schema.properties?.file_text;
  if (!takesFiles) return yield* use(tools, "remember", { content: text });
  const present = yield* attempt(tools, "remember", { command: "view", path: NOTES_FILE });
  // Notes that are there but can't be read now must not be replaced.
  if (isFailure(present) && !/\bthere is no\b|not found|no such/i.test(present))
    throw new StepFailure(present);
  // A failure that gets this far means that the notes don't exist, since the others were thrown
  // above.
  const isMissing = isFailure(present) || /^there are no notes\b/i.test(present);
  // Trimming the end and adding one line break puts the new note directly below the old ones.
  const notes = isMissing ? "" : `${present.trimEnd()}\n`;
  return yield* use(tools, "remember", {
    command: "create",
    path: NOTES_FILE,
    file_text: `${notes}- ${text}\n`,
  });
}

const LONGEST_QUOTE = 4000;

const quoted = (text: string, info?: string) =>
  fenced(text.length > LONGEST_QUOTE ? `${text.slice(0, LONGEST_QUOTE)}\n…` : text, info);

/**
 * Takes the last extension: “total.test.ts” gives “ts”, and “Makefile” falls back to “text”.
 */
const languageOf = (path: string) => /\.(\w+)$/.exec(path)?.[1] ?? "text";

function fenced(text: string, info = ""): string {
  // Longer than any fence in the text.
  const fence = "`".repeat(Math.max(3, ...(text.match(/`{3,}/g) ?? []).map((run) => run.length + 1)));
  // A run of three backticks in the text makes the fence four long, so the text can't close it.
  // Blank text gets no fence at all.
  return text.trim() ? `${fence}${info}\n${text.trimEnd()}\n${fence}` : "(nothing)";
}

function planSteps(goal: string): string[] {
  // Joining words behind a comma go with it: “add login, and then test it” gives “add login” and
  // “test it”. Empty pieces are dropped. Fewer than two pieces don't make a plan, so the three
  // general steps below are used.
  const named = goal.split(/\s*[,;\n]\s*(?:and\s+|then\s+)*|\s+(?:and\s+then|and|then)\s+/).filter(Boolean);
  if (named.length > 1) return named.map((step) => step.charAt(0).toUpperCase() + step.slice(1));
  const subject = goal || "the change";
  return [
    `Read the code around ${subject}`,
    `Make the change: ${subject}`,
    "Run the tests and check the result",
  ];
}
