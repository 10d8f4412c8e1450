/** What an agent's file lets it use. Most were written for other programs, which have other names for the tools. */
import { commandMatchesRule, simpleCommands } from "../../src/lib/commandRules.ts";
import { escapeRegExp } from "../../src/lib/escapeRegExp.ts";
import { listEntry, parseFrontMatter, writtenEntry } from "../../src/lib/frontMatter.ts";
import { type Tool, ToolError, toolName } from "./tool.ts";

export interface ToolLimits {
  /** null: all. */
  allowed: readonly string[] | null;
  /**
   * Wins over `allowed`. Entries may carry a scope, as in "bash(git push *)".
   */
  forbidden: readonly string[];
  /** It may change and run nothing. */
  onlyLooks: boolean;
}

/**
 * Null and an empty list are opposites in `allowed`: with [] no tool is left.
 */
export const NO_LIMITS: ToolLimits = { allowed: null, forbidden: [], onlyLooks: false };

/**
 * Keys are in lower case because isNamed lowers the written name before it looks here. Tools with
 * a shownName are never looked up in this table.
 */
const USUAL_NAMES: Record<string, readonly string[]> = {
  read: ["read_file", "view_image"],
  ls: ["list_dir"],
  list: ["list_dir"],
  glob: ["find_files", "list_dir"],
  grep: ["grep"],
  edit: ["edit_file"],
  multiedit: ["edit_file"],
  patch: ["edit_file"],
  write: ["write_file"],
  bash: ["shell", "check_terminal"],
  webfetch: ["web_fetch"],
  websearch: ["web_search"],
  todowrite: ["todos"],
  search: ["grep", "find_files", "list_dir"],
  execute: ["shell", "check_terminal"],
  web: ["web_search", "web_fetch"],
  todo: ["todos"],
  list_directory: ["list_dir"],
  grep_search: ["grep"],
  replace: ["edit_file"],
  run_shell_command: ["shell", "check_terminal"],
  google_web_search: ["web_search"],
};

/** The entries of a record, which may stand on one line, and how deep each lies. */
function writtenRecord(text: string, key: string): { entry: string; depth: number }[] {
  // Counted across lines, so a brace opened on one line still deepens the entries on the next.
  let open = 0;
  return writtenEntry(text, key).flatMap((line) =>
    line.split(/([{},])/).flatMap((part) => {
      if (part === "{") open++;
      if (part === "}") open--;
      const entry = part.trim();
      // The split keeps braces and commas as parts of their own; they have done their work by now
      // and are dropped. In "{ bash: { 'git push *': deny } }" the entry "bash:" lies one deeper
      // than the line's indentation and the pattern two, just as if they stood on lines of their
      // own.
      return /^[{},]?$/.test(entry) ? [] : [{ entry, depth: line.search(/\S/) + open }];
    }),
  );
}

const SWITCH = /^["']?([^"':]+)["']?\s*:\s*["']?(true|false)["']?$/;

/**
 * Takes "tools" either as a list of names or as switches. A single entry that isn't a true or
 * false switch makes it a list.
 */
function readAllowed(text: string): Pick<ToolLimits, "allowed" | "forbidden"> {
  const written = writtenRecord(text, "tools");
  const switches = written.map(({ entry }) => SWITCH.exec(entry));
  // A key without entries limits nothing, unlike "tools: []", which does have an entry and ends as
  // an empty list.
  if (written.length === 0) return NO_LIMITS;
  if (!switches.every((found) => found !== null))
    return { allowed: listEntry(parseFrontMatter(text).data.tools), forbidden: [] };
  const named = (state: string) =>
    switches.flatMap(([, name = "", value]) => (value === state ? [name.trim()] : []));
  const forbidden = named("false");
  // With "*" off, only what is switched on remains. Otherwise everything stays but what is
  // switched off, and a "true" changes nothing.
  return forbidden.includes("*") ? { allowed: named("true"), forbidden: [] } : { allowed: null, forbidden };
}

/** "edit: deny", or "bash:" and below it what must not run. */
const PERMISSION = /^["']?([^"':]+)["']?\s*:\s*["']?(\w*)["']?$/;

/**
 * Returns refusals in the form that partsOf reads, so that they can join those of disallowedTools.
 */
function readDenied(text: string): string[] {
  const entries = writtenRecord(text, "permission");
  const [first] = entries;
  if (/^["']?deny["']?$/.test(first?.entry ?? "")) return ["*"];
  let above = "";
  return entries.flatMap(({ entry, depth }) => {
    const [, written = "", answer] = PERMISSION.exec(entry) ?? [];
    const name = written.trim();
    // The first entry sets the depth at which tools are named; entries at another depth belong to
    // the tool last seen.
    const isTool = depth === first?.depth;
    if (isTool) above = name;
    if (answer !== "deny") return [];
    // "bash:" with "'git push *': deny" below it becomes "bash(git push *)".
    if (!isTool) return [`${above}(${name})`];
    // There, writing a file is one way of editing.
    return name === "edit" ? [name, "write"] : [name];
  });
}

/**
 * Refusals from all three keys add up; none replaces another.
 */
export function readToolLimits(text: string): ToolLimits {
  const { data } = parseFrontMatter(text);
  const { allowed, forbidden } = readAllowed(text);
  const named = listEntry(data.disallowedTools ?? data["disallowed-tools"]);
  return {
    allowed,
    forbidden: [...forbidden, ...named, ...readDenied(text)],
    onlyLooks: data.readonly?.toLowerCase() === "true" || data.permissionMode === "plan",
  };
}

/** The parts of "Bash(git diff:*)", whose second says for what the tool is meant. */
function partsOf(written: string): { name: string; scope: string } {
  const [, name = "", scope = ""] = /^([^(]*)(?:\((.*)\))?/s.exec(written.trim()) ?? [];
  // A scope of nothing but stars, colons and spaces is no restriction, so "Bash(*)" becomes the
  // same as "Bash". Callers test for "" to mean the whole tool.
  return { name: name.trim(), scope: /^[*:\s]*$/.test(scope) ? "" : scope.trim() };
}

/** "db/query", "db_query" and "db_*" mean tools of a server, too. */
function isServersNamed(qualified: string, name: string): boolean {
  // The name is escaped first, then its stars become wildcards again. The anchors keep "db_q" from
  // matching "db_query".
  const pattern = new RegExp(`^${escapeRegExp(name).replaceAll("\\*", ".*")}$`);
  // Only the first "__" is exchanged, the one taken to part server and tool: "db__query" is also
  // tried as "db_query" and "db/query".
  return ["__", "_", "/"].some((between) => pattern.test(qualified.replace("__", between)));
}

function isNamed(tool: Tool, name: string): boolean {
  const own = toolName(tool);
  if (name === "*" || name === own) return true;
  if (!tool.shownName) return USUAL_NAMES[name.toLowerCase()]?.includes(own) ?? false;
  // "mcp__db__*" is matched as "db__*". The check for a removed prefix below means that a bare
  // "db" doesn't name the whole server, but "mcp__db" does.
  const plain = name.replace(/^mcp__?/, "");
  return [own, tool.shownName].some(
    (known) =>
      isServersNamed(known, name) ||
      isServersNamed(known, plain) ||
      // "mcp__github" is all that the server has.
      (plain !== name && known.startsWith(`${plain}__`)),
  );
}

/**
 * For allowed scopes, and therefore strict: "npm test" fits that very command and not "npm test --
 * -u", while "git diff:*" goes by its beginning.
 */
const fits = (scope: string, command: string): boolean => {
  const beginning = scope.replace(/:\*$/, "");
  const isWhole = beginning === scope && !scope.includes("*");
  return isWhole ? command === scope : commandMatchesRule(beginning, command);
};

/**
 * Any number of options, each with at most one value that doesn't begin with a dash, then the
 * space before the next word.
 */
const OPTIONS = "(\\s+-\\S+(\\s+[^\\s-]\\S*)?)*\\s+";

/** Also behind "sudo" or a variable, in another shell's text, and with options between: "git -C there push". */
const holds = (command: string, scope: string): boolean => {
  const words = scope.replace(/:?\*$/, "").trim().split(/\s+/);
  // The words may stand anywhere, but not inside a longer one: "rm" is found in "sh -c 'rm -r
  // src'" and not in "format". "git commit -m push" doesn't hold "git push", since "commit" is no
  // option.
  return new RegExp(`(^|[^\\w.-])${words.map(escapeRegExp).join(OPTIONS)}(?!\\w)`).test(command);
};

/**
 * The limit sits in a copy's run, so the given tool stays unchanged. A tool may be wrapped twice,
 * by allow and then by forbid; both checks must then pass.
 */
function onlyFor(tool: Tool, mayRun: (commands: readonly string[]) => boolean, scopes: string[]): Tool {
  return {
    ...tool,
    run: async (args, context) => {
      const commands = simpleCommands(String(args.command));
      // A command that simpleCommands gives no parts for is refused, as nothing could be checked.
      if (!commands || !mayRun(commands))
        throw new ToolError(`This agent's file doesn't let it run that. It says: ${scopes.join(", ")}`);
      return tool.run(args, context);
    },
  };
}

const isShell = (tool: Tool): boolean => toolName(tool) === "shell";

/** A name that nothing here has allows nothing. So does a scope, unless it can be held to. */
function allow(tool: Tool, allowed: readonly string[]): Tool[] {
  const scopes = allowed.map(partsOf).flatMap(({ name, scope }) => (isNamed(tool, name) ? [scope] : []));
  if (scopes.length === 0) return [];
  if (scopes.includes("") || tool.access === "read" || toolName(tool) === "check_terminal") return [tool];
  const mayRun = (commands: readonly string[]) =>
    commands.every((command) => scopes.some((scope) => fits(scope, command)));
  return isShell(tool) ? [onlyFor(tool, mayRun, scopes)] : [];
}

function forbid(tool: Tool, forbidden: readonly string[]): Tool[] {
  const scopes = forbidden.map(partsOf).flatMap(({ name, scope }) => (isNamed(tool, name) ? [scope] : []));
  if (scopes.length === 0) return [tool];
  if (scopes.includes("") || !isShell(tool)) return [];
  const mayRun = (commands: readonly string[]) =>
    !commands.some((command) => scopes.some((scope) => holds(command, scope)));
  return [
    onlyFor(
      tool,
      mayRun,
      scopes.map((scope) => `not ${scope}`),
    ),
  ];
}

/**
 * Forbidding comes second, so a tool that is both allowed and forbidden is gone. The caller has to
 * heed onlyLooks itself.
 */
export const limitTools = (tools: readonly Tool[], { allowed, forbidden }: ToolLimits): Tool[] =>
  tools
    .flatMap((tool) => (allowed ? allow(tool, allowed) : [tool]))
    .flatMap((tool) => forbid(tool, forbidden));
