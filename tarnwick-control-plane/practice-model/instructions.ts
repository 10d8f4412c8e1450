/** Plain instructions, such as a newcomer or a test writes them. */
import { quoteShellArg } from "../../src/lib/quoteShellArg.ts";

export type Instruction =
  | { do: "create"; path: string; content: string }
  | { do: "replace"; path: string; from: string; to: string }
  | { do: "append"; path: string; text: string }
  | { do: "read"; path: string }
  | { do: "list"; path: string }
  | { do: "run"; command: string }
  | { do: "search"; pattern: string; path: string }
  | { do: "ask"; question: string; options: string[] }
  | { do: "remember"; text: string }
  | { do: "say"; text: string }
  | { do: "think"; text: string }
  | { do: "plan"; goal: string }
  | { do: "wait"; seconds: number }
  | { do: "call"; tool: string; arguments: Record<string, unknown> }
  | { do: "review" }
  | { do: "fail" };

/** Quoted text and code blocks, kept apart while the sentence around them is read. */
const QUOTED = /```[^\n]*\n([\s\S]*?)\n?```|`([^`\n]+)`|"([^"]*)"|“([^”]*)”|(?<![\w])'([^'\n]*)'(?!\w)/g;

const MARK = /⟪(\d+)⟫/g;

const VERBS =
  "create|write|make|replace|append|add|read|show|list|run|execute|search|grep|find|ask|remember|say|answer|reply|think|plan|wait|use|call|review|fail";
const BETWEEN = new RegExp(
  `\\n|;|[,.]?\\s+(?:and\\s+)?then\\b[,:]?|[,.]?\\s+and\\s+(?=(?:${VERBS})\\b)|\\.\\s+(?=(?:${VERBS})\\b)`,
  "gi",
);

type Rule = [RegExp, (...groups: string[]) => Instruction];

const rules: Rule[] = [
  [
    /^(?:create|write|make) (?:an? |the )?(?:new |empty )?(?:file )?(?:called |named )?([^\s,:]*[./][^\s,:]*|⟪\d+⟫)(?::? (?:that |which |to |and )?(.+))?$/i,
    (path, rest = "") => ({ do: "create", path, content: contentOf(path, rest) }),
  ],
  [/^in (\S+),? replace (.+?) (?:with|by) (.+)$/i, (path, from, to) => ({ do: "replace", path, from, to })],
  [
    /^(?:replace|change) (.+?) (?:with|by|to) (.+) in (?:the )?(?:file )?(\S+)$/i,
    (from, to, path) => ({ do: "replace", path, from, to }),
  ],
  [
    /^(?:append|add(?= (?:the )?(?:line |text )?⟪)) (?:the )?(?:line |text )?(.+) to (?:the )?(?:end of )?(?:file )?(\S+)$/i,
    (text, path) => ({ do: "append", path, text }),
  ],
  [/^(?:read|show|open|look at)(?: me)?(?: the)?(?: file)? (\S+)$/i, (path) => ({ do: "read", path })],
  [
    /^(?:list|show)(?: me)?(?: all)?(?: the)? (?:files|folder|directory)(?: (?:in|of) (?:the )?(?:folder )?(\S+))?$/i,
    (path = ".") => ({ do: "list", path: /^(this|here|project)$/i.test(path) ? "." : path }),
  ],
  [/^(?:run|execute) (?:the command )?(.+)$/i, (command) => ({ do: "run", command })],
  [
    /^(?:search|grep|look|find)(?: for)? (.+?)(?: in (\S+))?$/i,
    (pattern, path = ".") => ({ do: "search", pattern, path }),
  ],
  [/^ask(?: me)?:? (.+)$/i, (question) => toQuestion(question)],
  [/^remember(?: that)?:? (.+)$/i, (text) => ({ do: "remember", text })],
  [/^(?:say|answer|reply|print)(?: with)?:? (.+)$/i, (text) => ({ do: "say", text })],
  [/^think(?: about)?:? (.+)$/i, (text) => ({ do: "think", text })],
  [/^(?:make|write|propose) (?:me )?an? plan(?: (?:for|to|of))?:? ?(.*)$/i, (goal) => ({ do: "plan", goal })],
  [/^plan:? (.+)$/i, (goal) => ({ do: "plan", goal })],
  [
    /^wait (?:for )?(\d+(?:\.\d+)?) ?s(?:ec(?:ond)?s?)?$/i,
    (seconds) => ({ do: "wait", seconds: Math.min(Number(seconds), 600) }),
  ],
  [
    /^(?:use|call) (?:the )?(?:tool )?([\w.-]+)(?: tool)?(?: with (\{.*\}))?$/i,
    (tool, json) => ({ do: "call", tool, arguments: parseArguments(json) }),
  ],
  [/^review\b.*$/i, () => ({ do: "review" })],
  [/^fail$/i, () => ({ do: "fail" })],
];

/** Everything in the text that is understood, in order; the rest is left out. */
export function parseInstructions(text: string): Instruction[] {
  const kept: string[] = [];
  const masked = text.replace(QUOTED, (quote) => `⟪${kept.push(quote) - 1}⟫`);
  const unmask = (part: string) => part.replace(MARK, (_mark, index) => kept[Number(index)] ?? "");
  const found = masked
    // "with:" and a code block on the next line belong together.
    .replace(/:?\s*\n\s*(?=⟪\d+⟫\s*(?:\n|$))/g, " ")
    .split(BETWEEN)
    .map((clause) =>
      clause
        .replace(/^\s*(?:[-*•]|\d+[.)])\s+(?:\[[ x]\]\s+)?/, "")
        .replace(FILLERS, "")
        .trim(),
    )
    .flatMap((clause) => {
      for (const [pattern, build] of rules) {
        const match = pattern.exec(clause.replace(/[.!?]$/, ""));
        if (match) return [build(...match.slice(1).map((group) => group && unquote(unmask(group))))];
      }
      return [];
    });
  return found.map((instruction, index) =>
    instruction.do === "run" && /^(?:it|this|that|the (?:file|program|script))$/i.test(instruction.command)
      ? { do: "run", command: commandFor(found.slice(0, index)) ?? instruction.command }
      : instruction,
  );
}

const PROGRAMS: Record<string, string> = {
  py: "python3",
  js: "node",
  mjs: "node",
  cjs: "node",
  ts: "node",
  sh: "sh",
  rb: "ruby",
  go: "go run",
};

/** Runs the file that was written last. */
function commandFor(earlier: readonly Instruction[]): string | undefined {
  const file = earlier.findLast((instruction) => instruction.do === "create")?.path;
  const program = file && PROGRAMS[file.split(".").pop() ?? ""];
  return program && `${program} ${/^[\w./-]+$/.test(file) ? file : `'${file.replaceAll("'", "'\\''")}'`}`;
}

const FILLERS = /^\s*(?:(?:please|now|first|then|finally|also|can you|could you|i want you to)[, ]+)+/i;

/** The text inside quotes that enclose all of it. "@src/a.ts" is how the composer names a file. */
function unquote(text: string): string {
  const [match] = text.matchAll(QUOTED);
  const inner = match?.[0] === text ? match.slice(1).find((group) => group !== undefined) : text;
  return (inner ?? "").replace(/^@(?=\S+$)/, "");
}

function parseArguments(json: string | undefined): Record<string, unknown> {
  try {
    return json ? (JSON.parse(json) as Record<string, unknown>) : {};
  } catch {
    return {};
  }
}

function contentOf(path: string, rest: string): string {
  const printed = /^(?:just )?(?:prints?|says?|outputs?|logs?|shows?) ([\s\S]+)$/i.exec(rest)?.[1];
  if (printed !== undefined) return programThatPrints(path, unquote(printed));
  const content = unquote(
    rest.replace(/^(?:with|contain(?:s|ing)|hold(?:s|ing))?(?: the)?(?: (?:content|text|line)s?)?:? ?/i, ""),
  );
  return content && !content.endsWith("\n") ? `${content}\n` : content;
}

function programThatPrints(path: string, text: string): string {
  const quoted = JSON.stringify(text);
  switch (path.split(".").pop()?.toLowerCase()) {
    case "py":
      return `print(${quoted})\n`;
    case "js":
    case "mjs":
    case "cjs":
    case "ts":
    case "mts":
      return `console.log(${quoted});\n`;
    case "sh":
      return `#!/bin/sh\necho ${quoteShellArg(text)}\n`;
    case "rb":
      return `puts ${quoted}\n`;
    case "go":
      return `package main\n\nimport "fmt"\n\nfunc main() {\n\tfmt.Println(${quoted})\n}\n`;
    case "rs":
      return `fn main() {\n    println!("{}", ${quoted});\n}\n`;
    case "html":
      return `<!doctype html>\n<title>${text}</title>\n<p>${text}</p>\n`;
    default:
      return `${text}\n`;
  }
}

/** "whether to use tabs or spaces" offers tabs and spaces, "which colour: red, green" red and green. */
function toQuestion(text: string): Instruction {
  const [asked = "", list] = text.split(/:\s+/, 2);
  const question = asked
    .replace(/^(?:whether|if) (?:to|I should|you should|we should) /i, "Should I ")
    .replace(/^(?:whether|if) /i, "Is this right: ")
    .replace(/\?*$/, "?");
  const options = list
    ? list.split(/,\s*(?:or\s+)?|\s+or\s+/)
    : (/(\S+) or (\S+?)\??$/i.exec(asked)?.slice(1) ?? ["Yes", "No"]);
  return { do: "ask", question: question.charAt(0).toUpperCase() + question.slice(1), options };
}
