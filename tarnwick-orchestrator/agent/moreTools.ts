/** Models' servers take so many tools and no more, and each costs tokens in every request. */
import { z } from "zod";
import { textTokens } from "../../src/lib/modelChat/textTokens.ts";
import type { ToolDefinition } from "../model/conversation.ts";
import { defineTool, definitionsOf, type Tool, ToolError, toolName } from "./tool.ts";

/** With the agent's own tools this stays below the usual limit of 128. */
const MOST = 100;
const MOST_LISTED = 20;

/** What a request may hold: how many tools, and how many tokens of those that servers have. */
export interface ToolRoom {
  tools: number;
  tokens: number;
}
export const ANY_ROOM: ToolRoom = { tools: Number.POSITIVE_INFINITY, tokens: Number.POSITIVE_INFINITY };

const serverOf = ({ shownName = "" }: Tool): string => shownName.split("__")[0] ?? "";

const describe = ({ definition: { function: tool } }: Tool): string =>
  `${tool.name}: ${tool.description ?? ""}\n  arguments: ${JSON.stringify(tool.parameters ?? {})}`;

/** The tools that hold most of the searched words, the best first. What a name holds counts twice. */
function findTools(tools: readonly Tool[], search: string): Tool[] {
  const words = search.toLowerCase().match(/[\p{L}\d]+/gu) ?? [];
  return tools
    .map((tool) => {
      const texts = [toolName(tool), describe(tool)].map((text) => text.toLowerCase());
      return { tool, hits: words.flatMap((word) => texts.filter((text) => text.includes(word))).length };
    })
    .filter(({ hits }) => hits > 0 || words.length === 0)
    .sort((a, b) => b.hits - a.hits)
    .map(({ tool }) => tool);
}

/** Describes as many tools as fit, but always one. */
function describeWithin(tools: readonly Tool[], tokens: number): string[] {
  const texts = tools.map(describe);
  let taken = 0;
  const end = texts.findIndex((text, index) => {
    taken += textTokens(text);
    return taken > tokens && index > 0;
  });
  return end < 0 ? texts : texts.slice(0, end);
}

const FINDER = "more_tools";

function finder(tools: readonly Tool[], tokens: number): Tool {
  const servers = Map.groupBy(tools, serverOf);
  const names = [...servers].map(([server, { length }]) => `${server} (${length})`).join(", ");
  return defineTool({
    name: FINDER,
    access: "run",
    goesOn: true,
    description: `Finds and uses the tools of these MCP servers, which are too many to be listed: ${names}. First search for what you need, then call again with the tool's name and its arguments.`,
    parameters: z.object({
      search: z.string().optional().describe("Words that tell what the tool should do"),
      tool: z.string().optional().describe("The tool to use, as a search has named it"),
      arguments: z.record(z.string(), z.unknown()).optional().describe("That tool's own arguments"),
    }),
    standsFor({ tool: name, arguments: args = {} }) {
      const tool = tools.find((candidate) => toolName(candidate) === name || candidate.shownName === name);
      return tool ? { tool, args } : null;
    },
    async run({ search = "", tool: name }) {
      if (name)
        throw new ToolError(
          `There is no tool named ${name} here. If your own list of tools has it, call it there; else search for it first.`,
        );
      const found = findTools(tools, search);
      if (found.length === 0) return "No tool fits. Try other words.";
      const texts = describeWithin(found.slice(0, MOST_LISTED), tokens);
      const more = found.length - texts.length;
      const listed = texts.join("\n");
      return more > 0 ? `${listed}\n(${more} more: search more closely)` : listed;
    },
  });
}

const isServers = (name: string): boolean => name.includes("__");

export const serversTokens = (definitions: readonly ToolDefinition[]): number =>
  textTokens(JSON.stringify(definitions.filter((tool) => isServers(tool.function.name))));

/**
 * All of them, or in place of the largest servers' one with which they are found. `told`: names that the request holds
 * already. Servers come late, and then none may go that the model has just read of.
 */
export function withinLimit(
  tools: readonly Tool[],
  told: ReadonlySet<string> = new Set(),
  room: ToolRoom = ANY_ROOM,
): readonly Tool[] {
  const isTold = (tool: Tool) => told.has(toolName(tool));
  const others = tools.filter((tool) => !isTold(tool));
  let places = Math.min(MOST, room.tools) - [...told].filter(isServers).length;
  let { tokens } = room;
  if (others.length <= places && serversTokens(definitionsOf(others)) <= tokens)
    return told.has(FINDER) ? [...tools, finder(tools, tokens)] : tools;
  places -= 1;
  const servers = [...Map.groupBy(others, serverOf)]
    .map(([server, own]) => ({ server, count: own.length, size: serversTokens(definitionsOf(own)) }))
    .sort((a, b) => a.size - b.size);
  const listed = new Set<string>();
  for (const { server, count, size } of servers) {
    if (count > places || size > tokens) break;
    places -= count;
    tokens -= size;
    listed.add(server);
  }
  const isListed = (tool: Tool) => isTold(tool) || listed.has(serverOf(tool));
  const found = tools.filter((tool) => !isListed(tool));
  return [
    ...tools.filter(isListed),
    finder(found, room.tokens),
    ...found.map((tool) => ({ ...tool, isUntold: true })),
  ];
}

/** As many of all tools as fit, for a model or its server that takes less than usual. */
export function withinRoom(usable: readonly Tool[], { tools, tokens }: ToolRoom): readonly Tool[] {
  const own = usable.filter((tool) => !tool.shownName && toolName(tool) !== FINDER);
  const servers = usable.flatMap(({ isUntold: _, ...tool }) => (tool.shownName ? [tool] : []));
  return [...own, ...withinLimit(servers, new Set(), { tools: tools - own.length, tokens })];
}
