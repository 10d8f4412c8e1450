/** Plain instructions, such as a newcomer or a test writes them. */
import { quoteShellArg } from "../../src/lib/quoteShellArg.ts";

/**
 * The steps that the rest of the model can carry out, told apart by "do". They mostly come from
 * parseInstructions, but followInstructions also makes "plan" and "review" itself when the agent's
 * part asks for them, without any rule matching.
 */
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
  | { do: "explain" }
  | { do: "review" }
  | { do: "fail" };

/** Quoted text and code blocks, kept apart while the sentence around them is read. */
const QUOTED = /```[^\n]*\n([\s\S]*?)\n?```|`([^`\n]+)`|"([^"]*)"|“([^”]*)”|(?<![\w])'([^'\n]*)'(?!\w)/g;

/**
 * The number is a position in the list of quotes kept by parseInstructions, counted from 0.
 */
const MARK = /⟪(\d+)⟫/g;

/**
 * An "and" or a full stop ends a clause only ahead of one of these words: "create a.py and run it"
 * gives two clauses, while "use tabs and spaces" stays whole. A new verb among the rules needs a
 * place here too if it is to start a clause that way.
 */
const VERBS =
  "create|write|make|replace|append|add|read|show|list|run|execute|search|grep|find|ask|remember|say|answer|reply|think|plan|wait|use|call|explain|review|fail";
/**
 * Its groups must stay non-capturing, because split would put captured text among the clauses.
 */
const BETWEEN = new RegExp(
  `\\n|;|[,.]?\\s+(?:and\\s+)?then\\b[,:]?|[,.]?\\s+and\\s+(?=(?:${VERBS})\\b)|\\.\\s+(?=(?:${VERBS})\\b)`,
  "gi",
);

/** The last member tells apart what only looks like the instruction. It gets quoted texts as marks. */
type Rule = [RegExp, (...groups: string[]) => Instruction, ((...groups: string[]) => boolean)?];

/** Commands that nobody puts in quotes. "the tests" is none. */
const COMMAND =
  /^(?:\.{0,2}\/|\w+=)|^(?:awk|bash|bun|cargo|cat|cd|chmod|cp|curl|date|deno|docker|dotnet|du|echo|env|find|gcc|gh|git|go|gradle|grep|head|java|kubectl|ls|make|mkdir|mv|mvn|node|npm|npx|php|pip3?|pnpm|printf|psql|pwd|pytest|python3?|rg|rm|ruby|sed|sh|sleep|sort|tail|tar|touch|tsc|uname|uv|wc|which|whoami|yarn)(?:\s|$)/;

/** A word that stands in code rather than in a question: TODO, getUser, user_id, a.b(). */
const CODE_WORD = /^(?=\S*[A-Z\d_.()<>=/-])\S+$/;
/**
 * True only if the whole text is one mark, so it has to be asked before the quotes are put back.
 */
const isQuoted = (text: string) => /^⟪\d+⟫$/.test(text);
const THAT = /^(?:it|this|that|the (?:file|program|script|page))$/i;

/**
 * The first rule that matches and whose check agrees wins, so the order counts. "show the files"
 * fits the pattern for reading with the path "files", but the check refuses a lowercase word
 * without a dot or slash, and the list rule further down takes it.
 */
const rules: Rule[] = [
  [
    /^(?:create|write|make) (?:an? |the )?(?:new |empty )?(?:file )?(?:called |named )?([^\s,:]*[./][^\s,:]*|⟪\d+⟫)(?::? (?:that |which |to |and )?(.+))?$/i,
    (path, rest = "") => ({ do: "create", path, content: contentOf(path, rest) }),
    (path, rest = "") => (HEADING.test(rest) ? /\.html?$/i.test(path) : !DESCRIPTION.test(rest)),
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
  [
    /^(?:read|show|open|look at)(?: me)?(?: the)?(?: file)? (\S+)$/i,
    (path) => ({ do: "read", path }),
    (path) => isQuoted(path) || /[./]|^[A-Z]/.test(path) || THAT.test(path),
  ],
  [
    /^(?:list|show)(?: me)?(?: all)?(?: the)? (?:files|folder|directory)(?: (?:in|of) (?:the )?(?:folder )?(\S+))?$/i,
    (path = ".") => ({ do: "list", path: /^(this|here|project)$/i.test(path) ? "." : path }),
  ],
  [
    /^(?:run|execute) (?:the command )?(.+)$/i,
    (command) => ({ do: "run", command: forScript(command) ?? command }),
    (command) =>
      command.startsWith("⟪") ||
      COMMAND.test(command) ||
      THAT.test(command) ||
      forScript(command) !== undefined,
  ],
  [
    /^(?:search for|search|grep|look for|find) (\S+)(?: in (?:the )?(?:file |folder )?(\S+))?$/i,
    (pattern, path = ".") => ({ do: "search", pattern, path }),
    (pattern) => isQuoted(pattern) || CODE_WORD.test(pattern),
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
  [
    /^(?:explain|describe|summari[sz]e|tell me about|what(?:'s| is| does)) (?:what )?(?:this|the|my) (?:project|repository|repo|codebase|code base|folder|app|application)(?: (?:is|does|is about|do|about))*\??$/i,
    () => ({ do: "explain" }),
  ],
  [/^review\b.*$/i, () => ({ do: "review" })],
  [/^fail$/i, () => ({ do: "fail" })],
];

/** Everything in the text that is understood, in order; the rest is left out. */
export function parseInstructions(text: string): Instruction[] {
  // Quotes are taken out first so that a "then", a semicolon or a line break inside them can't
  // split a clause: `say "a then b"` becomes "say ⟪0⟫".
  const kept: string[] = [];
  // push returns the new length, so one less is the place of the quote just added.
  const masked = text.replace(QUOTED, (quote) => `⟪${kept.push(quote) - 1}⟫`);
  // The quote comes back with its quotation marks, which unquote removes afterwards. A replacing
  // function is used because a "$" in a replacement string could be read as a pattern.
  const unmask = (part: string) => part.replace(MARK, (_mark, index) => kept[Number(index)] ?? "");
  // The order matters: code blocks are joined to their sentence while line breaks are still there,
  // then the text is split, and only then do bullets, numbers and fillers go. "1. Please read
  // a.ts" arrives at the rules as "read a.ts".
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
      for (const [pattern, build, isSure = () => true] of rules) {
        // One closing mark is dropped, so "read a.ts." still names a.ts.
        const groups = pattern.exec(clause.replace(/[.!?]$/, ""))?.slice(1);
        // The check sees the marks, the builder the real words. A group that took no part stays
        // undefined, which lets defaults such as path = "." apply.
        if (groups && isSure(...groups))
          return [build(...groups.map((group) => group && unquote(unmask(group))))];
      }
      return [];
    });
  // Each instruction sees only those before it in the same text. One that stays unresolved is
  // dropped, as is a clause without a rule.
  return found.flatMap((instruction, index) => resolveThat(instruction, found.slice(0, index)) ?? []);
}

/** "run it" and "open it" mean the file that was written last; null without one. */
function resolveThat(instruction: Instruction, earlier: readonly Instruction[]): Instruction | null {
  // Only "create" counts as writing here; a file that was merely read or appended to is not what
  // "it" means.
  const file = earlier.findLast((other) => other.do === "create")?.path;
  if (instruction.do === "read" && THAT.test(instruction.path))
    return file ? { do: "read", path: file } : null;
  // "run it" gets here with the command "it", as forScript finds no extension to go by. After
  // "create hello.py" it becomes "python3 hello.py"; after "create notes.md" there is no program
  // and the result is null.
  if (instruction.do !== "run" || !THAT.test(instruction.command)) return instruction;
  const command = file && programFor(file);
  return command ? { do: "run", command } : null;
}

/**
 * The keys are lowercase and are looked up exactly as the file's extension is written.
 */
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

/** "run hello.py" */
const forScript = (command: string) => (/^[^\s./]\S*$/.test(command) ? programFor(command) : undefined);

/** How a file is run; undefined for what is none, or none that runs. */
function programFor(file: string): string | undefined {
  // A path that starts with a slash or a space gives no program.
  const program = /^[^\s/][^\n]*\.(\w+)$/.exec(file)?.[1];
  // hasOwn keeps inherited names out: a file ending in ".constructor" would otherwise find a
  // member of every object.
  const name = program && Object.hasOwn(PROGRAMS, program) && PROGRAMS[program];
  // Plain names stay readable, as in "python3 hello.py"; a name with a space or another special
  // character is quoted to remain one argument.
  return name ? `${name} ${/^[\w./-]+$/.test(file) ? file : quoteShellArg(file)}` : undefined;
}

/**
 * Repeats, so "first, please read a.ts" loses both words. The comma or space after each filler is
 * required, which leaves "nowhere" alone. "Then" is listed because the one that opens a text has
 * nothing before it to split at.
 */
const FILLERS = /^\s*(?:(?:please|now|first|then|finally|also|can you|could you|i want you to)[, ]+)+/i;

/** The text inside quotes that enclose all of it. "@src/a.ts" is how the composer names a file. */
function unquote(text: string): string {
  // Only a quote that spans the whole text is opened; `"a" or "b"` stays as it is. The test
  // against undefined lets an empty quote give "" instead of being passed over.
  const [match] = text.matchAll(QUOTED);
  const inner = match?.[0] === text ? match.slice(1).find((group) => group !== undefined) : text;
  return (inner ?? "").replace(/^@(?=\S+$)/, "");
}

/**
 * Missing or malformed JSON gives no arguments rather than an error, so the call is still made.
 */
function parseArguments(json: string | undefined): Record<string, unknown> {
  try {
    return json ? (JSON.parse(json) as Record<string, unknown>) : {};
  } catch {
    return {};
  }
}

/** Words about a file rather than the words in it: "with a form and two buttons". */
const DESCRIPTION = /^(?:with|containing|has|have|that has|for|about) (?:an?|some|several|all) \w/i;
/**
 * Such words also fit DESCRIPTION, so the create rule tests this pattern first and accepts them
 * for HTML files only.
 */
const HEADING = /^(?:with|that has|has) (?:an?|the) (?:heading|title|headline) (.+)$/i;

function contentOf(path: string, rest: string): string {
  // Tried before the other forms, because the last one would keep "a heading" as part of the text.
  // "with the title Shop" yields a page with Shop as both title and heading.
  const heading = HEADING.exec(rest)?.[1];
  if (heading) {
    // The quotes stand inside a longer phrase here, so the unquoting done by parseInstructions
    // left them in place.
    const text = unquote(heading);
    return `<!doctype html>\n<title>${text}</title>\n<h1>${text}</h1>\n`;
  }
  const printed = /^(?:just )?(?:prints?|says?|outputs?|logs?|shows?) ([\s\S]+)$/i.exec(rest)?.[1];
  if (printed !== undefined) return programThatPrints(path, unquote(printed));
  // "with the text hi" leaves "hi", which is saved as "hi" and a line break. Without any words the
  // content stays "", so the file is really empty.
  const content = unquote(
    rest.replace(/^(?:with|contain(?:s|ing)|hold(?:s|ing))?(?: the)?(?: (?:content|text|line)s?)?:? ?/i, ""),
  );
  return content && !content.endsWith("\n") ? `${content}\n` : content;
}

function programThatPrints(path: string, text: string): string {
  // Gives a double-quoted literal with quotes, backslashes and line breaks escaped, so a text of
  // two lines still fits on one line of code.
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
      // Shell quoting instead of the JSON literal, because a shell expands "$" and backticks
      // within double quotes.
      return `#!/bin/sh\necho ${quoteShellArg(text)}\n`;
    case "rb":
      return `puts ${quoted}\n`;
    case "go":
      return `package main\n\nimport "fmt"\n\nfunc main() {\n\tfmt.Println(${quoted})\n}\n`;
    case "rs":
      // The text is an argument and not the format string, where braces would be read as
      // placeholders.
      return `fn main() {\n    println!("{}", ${quoted});\n}\n`;
    case "html":
      return `<!doctype html>\n<title>${text}</title>\n<p>${text}</p>\n`;
    default:
      return `${text}\n`;
  }
}

/** "whether to use tabs or spaces" offers tabs and spaces, "which colour: red, green" red and green. */
function toQuestion(text: string): Instruction {
  // What follows the first colon and space is the list of options. A colon without a space, as in
  // "a:b", doesn't split.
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
