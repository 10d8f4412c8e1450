/** How a call of a tool is shown: its words, its icon, and the file that it concerns. */
import { recordOf } from "../../lib/isRecord.ts";
import { baseName, pathTail } from "../../lib/paths.ts";
import {
  getMcpBrand,
  getMcpToolTitle,
  humanizeToolName,
  parseMcpToolName,
} from "../../services/mcp/index.ts";
import { classifyToolName } from "./toolNames.ts";
import type { ActionKind, ThreadRow } from "./types.ts";

type Args = unknown;

/**
 * `keys` is a list parted by spaces, in order of preference. Values that aren't strings are passed
 * over, but an empty string counts as found unless `accept` is `isFilled`.
 */
function firstText(args: Args, keys: string, accept = (_: string) => true): string | undefined {
  const fields = recordOf(args);
  return keys
    .split(" ")
    .map((key) => fields[key])
    .find((value): value is string => typeof value === "string" && accept(value));
}
const isFilled = (text: string) => text !== "";

/**
 * Empty pieces don't count, so "/src/a.ts" has two parts and stays whole, while "/src/lib/a.ts"
 * has three and is shortened.
 */
export const shortenPath = (path: string): string =>
  path.split("/").filter(Boolean).length > 2 ? `…/${pathTail(path, 2)}` : path;

/**
 * Looks only at the end of the text: "src/app.ts" and ".gitignore" pass, "Makefile" and "src/"
 * don't.
 */
export const hasExtension = (path: string): boolean => /\.\w+$/.test(path);

export const pathOfArgs = (args: Args): string =>
  firstText(args, "path dir directory file_path target root") ?? "";

const symbolOfArgs = (args: Args): string | undefined =>
  firstText(args, "symbol config_key setting anchor", isFilled);

/**
 * Takes a path first, then a command, then the query in quotes. Path "." with query "foo" gives
 * "foo" in its quotes, but path "src" with the same query gives "src".
 */
function toolCallTarget(args: Args): string {
  if (typeof args === "string") return args;
  const path = firstText(args, "path file filename file_path target");
  const query = firstText(args, "query pattern q");
  // A search in the whole folder is known by what it looks for.
  if (path !== undefined && !(path === "." && query)) return shortenPath(path);
  return firstText(args, "cmd command script") ?? (query === undefined ? "" : `"${query}"`);
}

function toolCallNote(args: Args): string | undefined {
  const { view_range, range, lines } = recordOf(args);
  // The first of the three that is set decides; if it isn't a pair of numbers, the others aren't
  // tried and the glob is used.
  const span = view_range ?? range ?? lines;
  if (Array.isArray(span) && span.length === 2 && span.every((line) => typeof line === "number")) {
    const [from, to] = span as [number, number];
    return to < 0 ? `from line ${from}` : `lines ${from} to ${to}`;
  }
  const glob = firstText(args, "glob include path_glob file_pattern", isFilled);
  return glob && `in ${glob}`;
}

const PROGRESSIVE: Record<string, string> = {
  Created: "Creating",
  Edited: "Editing",
  Read: "Reading",
  Searched: "Searching",
  Ran: "Running",
};
/**
 * Verbs missing from the table come back unchanged. The operation handler in threadFold.ts uses
 * this for its live label too.
 */
export const progressiveVerb = (verb: string): string => PROGRESSIVE[verb] ?? verb;

function liveActionLabel(verb: string, kind: ActionKind, args: Args): string {
  const doing = progressiveVerb(verb);
  // The command itself is left out of the live label; it still shows as the row's target.
  if (kind === "run") return `${doing} terminal command`;
  const target = toolCallTarget(args);
  return target ? `${doing} ${target}` : doing;
}

const MEMORY_COMMANDS: Record<string, [verb: string, icon: string]> = {
  view: ["Read memory", "note"],
  create: ["Created memory", "new-file"],
  str_replace: ["Updated memory", "edit"],
  insert: ["Updated memory", "edit"],
  delete: ["Deleted memory", "trash"],
  rename: ["Renamed memory", "note"],
};

export interface ShownCall {
  row: ThreadRow;
  liveLabel: string;
  /** Address that the agent opened in the browser. */
  url?: string;
}

/**
 * These four fields must be given for each call; the rest of the row is optional.
 */
type CallRow = Pick<ThreadRow, "verb" | "target" | "kind" | "icon"> & Partial<ThreadRow>;
/**
 * Calls start out in flight. The given row is spread last, so it could override the defaults, and
 * an empty address is left out of the result.
 */
const shown = (row: CallRow, liveLabel: string, url?: string): ShownCall => ({
  row: { type: "action", inflight: true, ...row },
  liveLabel,
  ...(url && { url }),
});
/**
 * Drops empty parts, so a missing address leaves "Opening browser" without a trailing space.
 */
const words = (...parts: string[]) => parts.filter(Boolean).join(" ");

/** Tools whose arguments mean more than the general rules know. */
const SPECIAL_TOOLS: Record<string, (args: Args, commandOf: (terminal: string) => string) => ShownCall> = {
  open_browser(args) {
    const url = firstText(args, "url") ?? "";
    return shown(
      { kind: "other", icon: "globe", verb: "Opened browser", target: url },
      words("Opening browser", url),
      url,
    );
  },
  web_search(args) {
    const query = `"${firstText(args, "query") ?? ""}"`;
    return shown(
      { kind: "other", icon: "globe", verb: "Searched the web", target: query },
      `Searching the web for ${query}`,
    );
  },
  more_tools(args) {
    const search = `"${firstText(args, "search") ?? ""}"`;
    return shown(
      { kind: "other", icon: "search", verb: "Searched the tools", target: search },
      `Searching the tools for ${search}`,
    );
  },
  web_fetch(args) {
    const url = firstText(args, "url") ?? "";
    return shown({ kind: "other", icon: "globe", verb: "Read page", target: url }, words("Reading", url));
  },
  view_image(args) {
    const name = baseName(firstText(args, "path") ?? "");
    return shown(
      { kind: "explore", icon: "eye", verb: "Viewed image", target: name },
      words("Viewing image", name),
    );
  },
  memory(args) {
    // A missing command counts as "view"; an unknown one falls back to the plain "Memory".
    const [verb, icon] = MEMORY_COMMANDS[firstText(args, "command") ?? "view"] ?? ["Memory", "note"];
    // An empty `path` is skipped here so that `old_path` gets its turn.
    const name = baseName(firstText(args, "path old_path", isFilled) ?? "");
    return shown({ kind: "other", icon, verb, target: name }, words(verb, name));
  },
  check_terminal(args, commandOf) {
    // The arguments only hold the terminal's id, so the command has to come from the caller; with
    // "" both texts speak of a background command instead.
    const command = commandOf(firstText(args, "id") ?? "");
    return shown(
      { kind: "run", icon: "terminal", verb: "Waited for", target: command || "background command" },
      `Waiting for ${command || "the background command"}`,
    );
  },
};

/** `commandOf` gives the command of a terminal that the thread shows, "" for any other. */
export function presentToolCall(
  tool: string,
  args: Args,
  commandOf: (terminal: string) => string,
): ShownCall {
  // The own-property check keeps a tool called "constructor" from finding what every object
  // inherits. Special tools come before MCP names, and those before the general rules.
  const special = Object.hasOwn(SPECIAL_TOOLS, tool) && SPECIAL_TOOLS[tool];
  if (special) return special(args, commandOf);
  const mcp = parseMcpToolName(tool);
  if (mcp) {
    const verb = getMcpBrand(mcp.server).label;
    const target = getMcpToolTitle(tool) ?? humanizeToolName(mcp.tool);
    return shown({ kind: "other", icon: "", verb, target, mcp: mcp.server }, `${verb} · ${target}`);
  }
  const { kind, verb, icon } = classifyToolName(tool);
  const path = pathOfArgs(args);
  // A path is attached only if it looks like a file, so listing "src" gives a row with a target
  // but no `path`.
  const namesFile = ["create", "edit", "explore"].includes(kind) && hasExtension(path);
  return shown(
    {
      kind,
      verb,
      icon,
      target: toolCallTarget(args),
      note: toolCallNote(args),
      symbol: symbolOfArgs(args),
      ...(namesFile && { path }),
    },
    liveActionLabel(verb, kind, args),
  );
}
